import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { dialog } from '../electron.ts';
import { mainWindow } from '../main-window.ts';
import { serve } from '../serve.ts';

export const openBiznisoftImport = serve(
  'open-biznisoft-import',
  { onInvalid: 'failed', failureText: 'Failed to read file:' },
  async () => {
    const { canceled, filePaths } = await dialog.showOpenDialog(mainWindow()!, {
      properties: ['openDirectory']
    });
    const [folderPath] = filePaths;
    if (canceled || !folderPath) return 'cancelled';

    const text = await readFile(join(folderPath, 'PDFExportJSON.json'), 'utf8');
    try {
      // Trimming takes the byte-order mark too.
      return { data: JSON.parse(text.trim()), folderPath };
    } catch (error) {
      console.error('Greška pri parsiranju JSON-a:', error);
      return 'invalid-json';
    }
  }
);
