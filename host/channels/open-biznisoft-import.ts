import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { dialog } from '../electron.ts';
import { mainWindow } from '../main-window.ts';
import { serve } from '../serve.ts';
import { byteCaps, toBoundedBuffer, validateFileName, validatePath, ValidationError } from '../validation.ts';

/** The folder that the user has chosen last. The page gets the PDFs in it, and no other files. */
let chosenFolder: string | undefined;

export const openBiznisoftImport = serve(
  'open-biznisoft-import',
  { onInvalid: 'failed', failureText: 'Failed to read file:' },
  async () => {
    const { canceled, filePaths } = await dialog.showOpenDialog(mainWindow()!, {
      properties: ['openDirectory']
    });
    const [folderPath] = filePaths;
    if (canceled || !folderPath) return 'cancelled';
    chosenFolder = folderPath;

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

export const readBiznisoftDocument = serve(
  'read-biznisoft-document',
  { onInvalid: null },
  async ({ fileName }) => {
    const name = validateFileName(fileName, 'fileName');
    if (!chosenFolder || !/\.pdf$/i.test(name)) throw new ValidationError('fileName: no PDF of the export');
    const path = validatePath(join(chosenFolder, name), 'fileName', { root: chosenFolder });
    return toBoundedBuffer(await readFile(path), 'file', { maxBytes: byteCaps.pdf });
  }
);
