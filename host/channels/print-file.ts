import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { temporaryFolder } from '../folders.ts';
import { printPdfInWindow } from '../printing.ts';
import { serveCall } from '../serve.ts';
import { byteCaps, toBoundedBuffer, validateFileName, ValidationError } from '../validation.ts';

export const printFile = serveCall('print-file', async (payload) => {
  const buffer = toBoundedBuffer(payload.buffer, 'buffer', { maxBytes: byteCaps.pdf });
  if (buffer.toString('latin1', 0, 5) !== '%PDF-') {
    throw new ValidationError('buffer: expected a PDF document');
  }
  validateFileName(payload.fileName, 'fileName');

  const folder = await mkdtemp(join(temporaryFolder, 'velmora-print-'));
  try {
    const path = join(folder, 'document.pdf');
    await writeFile(path, buffer, { flag: 'wx' });
    return await printPdfInWindow(path);
  } catch (error) {
    console.error('[print-file] failed:', error);
    throw error;
  } finally {
    await rm(folder, { recursive: true, force: true }).catch((error) =>
      console.warn(`[print-file] failed to clean temporary directory: ${error.message}`)
    );
  }
});
