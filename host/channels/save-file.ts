import { extname } from 'node:path';
import { dialog } from '../electron.ts';
import { FreshFile } from '../fresh-file.ts';
import { mainWindow } from '../main-window.ts';
import { serve, serveCall } from '../serve.ts';
import {
  byteCaps,
  toBoundedBuffer,
  validateFileName,
  validateString,
  ValidationError
} from '../validation.ts';

let lastPlace = '';

/** Large files of which more is to come, by the ids that the page gave them. */
const begun = new Map<string, { file: FreshFile; target: string }>();

const failures = { onInvalid: 'failed', failureText: 'Error saving file:' } as const;
const validateId = (id: unknown) => validateString(id, 'id', { maxLength: 64 });

export const saveFile = serve('save-file', failures, async (payload) => {
  const buffer = toBoundedBuffer(payload.buffer, 'buffer', { maxBytes: byteCaps.pdf, allowEmpty: true });
  const fileName = validateFileName(payload.fileName, 'fileName');
  const id = payload.continuedBy === undefined ? undefined : validateId(payload.continuedBy);

  const target = await askWhereToSave(fileName);
  if (!target) return 'cancelled';
  const file = await FreshFile.for(target);
  await file.write(buffer, { isLast: id === undefined });
  if (id === undefined) lastPlace = target;
  else begun.set(id, { file, target });
  return 'success';
});

export const saveFilePart = serve('save-file-part', failures, async (payload) => {
  const buffer = toBoundedBuffer(payload.buffer, 'buffer', { maxBytes: byteCaps.pdf });
  const id = validateId(payload.id);
  const isLast = payload.isLast === true;
  const saving = begun.get(id);
  if (!saving) throw new ValidationError('id: no such file');

  begun.delete(id);
  await saving.file.write(buffer, { isLast });
  if (isLast) lastPlace = saving.target;
  else begun.set(id, saving);
  return 'success';
});

export const savedPlace = serveCall('saved-place', async () => lastPlace);

export async function askWhereToSave(fileName: string) {
  const extension = extname(fileName).slice(1);
  const filters = extension ? [{ name: extension.toUpperCase(), extensions: [extension] }] : [];
  const { canceled, filePath } = await dialog.showSaveDialog(mainWindow()!, {
    buttonLabel: 'Save File',
    defaultPath: fileName,
    filters
  });
  return canceled ? undefined : filePath;
}
