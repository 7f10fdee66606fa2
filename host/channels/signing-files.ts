import { randomUUID } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { readFile, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { setTimeout as wait } from 'node:timers/promises';
import { temporaryFolder } from '../folders.ts';
import { handOut, validateHandedOutPath, whileUsed } from '../handed-out-paths.ts';
import { serve } from '../serve.ts';
import { byteCaps, toBoundedBuffer, validatePath, validateString } from '../validation.ts';

export const saveForSigning = serve(
  'save-for-signing',
  { onInvalid: 'failed', failureText: 'Error saving file:' },
  async (payload) => {
    const buffer = toBoundedBuffer(payload.fileBuffer, 'fileBuffer', { maxBytes: byteCaps.pdf });

    const path = join(temporaryFolder, `${randomUUID()}.pdf`);
    await writeFile(path, buffer, { flag: 'wx' });
    console.log('File saved at:', path);
    return handOut(path);
  }
);

export const duplicateForSigning = serve(
  'duplicate-for-signing',
  { onInvalid: 'failed', failureText: 'Error copying file:' },
  async (payload) => {
    const source = validateHandedOutPath(payload.fileName, 'fileName');

    console.log('Starting file duplication...');
    const copy = join(temporaryFolder, `${randomUUID()}.pdf`);
    await whileUsed([source], () =>
      pipeline(createReadStream(source), createWriteStream(copy, { flags: 'wx' }))
    );
    console.log('File duplicated at:', copy);

    const path = join(temporaryFolder, `${randomUUID()}-final.pdf`);
    await rename(copy, path);
    console.log('File renamed to:', path);
    // Virus scanners hold a new file for a moment, and the signer needs it free.
    await wait(1000);
    return handOut(path);
  }
);

export const writeTempImage = serve(
  'write-temp-image',
  {
    onInvalid: { Success: false, Message: 'invalid input' },
    onFailure: ({ message }) => ({ Success: false, Message: message })
  },
  async (payload) => {
    const buffer = toBoundedBuffer(payload.buffer, 'buffer', { maxBytes: byteCaps.signature });
    const extension = validateString(payload.extension || 'png', 'extension', {
      pattern: /^\.?[a-z\d]{1,8}$/i
    }).replace('.', '');

    const random = Math.random().toString(36).slice(2, 8).padEnd(6, '0');
    const path = join(temporaryFolder, `velmora-img-${Date.now()}-${random}.${extension}`);
    await writeFile(path, buffer, { flag: 'wx' });
    return { Success: true, Path: handOut(path) };
  }
);

export const readSignedFile = serve('read-signed-file', { onInvalid: null }, async (payload) => {
  const path = validatePath(payload.path, 'path', { root: temporaryFolder });

  try {
    return await whileUsed([path], () => readFile(path));
  } catch (error) {
    console.error(`[read-signed-file] read failed: ${(error as Error).message}`);
    return null;
  }
});
