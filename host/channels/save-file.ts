import { writeFile } from 'node:fs/promises';
import { extname } from 'node:path';
import { dialog } from '../electron.ts';
import { mainWindow } from '../main-window.ts';
import { serve, serveCall } from '../serve.ts';
import { byteCaps, toBoundedBuffer, validateFileName } from '../validation.ts';

let lastPlace = '';

export const saveFile = serve(
  'save-file',
  { onInvalid: 'failed', failureText: 'Error saving file:' },
  async (payload) => {
    const buffer = toBoundedBuffer(payload.buffer, 'buffer', { maxBytes: byteCaps.pdf });
    const fileName = validateFileName(payload.fileName, 'fileName');

    const target = await askWhereToSave(fileName);
    if (!target) return 'cancelled';
    await writeFile(target, buffer);
    lastPlace = target;
    return 'success';
  }
);

export const savedPlace = serveCall('saved-place', async () => lastPlace);

async function askWhereToSave(fileName: string) {
  const extension = extname(fileName).slice(1);
  const filters = extension ? [{ name: extension.toUpperCase(), extensions: [extension] }] : [];
  const { canceled, filePath } = await dialog.showSaveDialog(mainWindow()!, {
    buttonLabel: 'Save File',
    defaultPath: fileName,
    filters
  });
  return canceled ? undefined : filePath;
}
