import { readFile, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import type { ContextFile } from '#contract/bridge.ts';
import { handOut } from './handed-out-paths.ts';
import { byteCaps, toBoundedBuffer, ValidationError } from './validation.ts';

const sessionLifetimeMs = 12 * 60 * 60 * 1000;

/** Reads a PDF for the page's viewer; the page may name its path to the host for as long as the session lasts. */
export async function openViewerSession(path: string): Promise<ContextFile> {
  if (!/\.pdf$/i.test(path)) {
    throw new ValidationError('filePath: only PDF files can be opened in viewer');
  }
  if (!(await stat(path)).isFile()) throw new ValidationError('filePath: expected file');

  const buffer = toBoundedBuffer(await readFile(path), 'filePath', { maxBytes: byteCaps.pdf });
  return { name: basename(path), path: handOut(path, sessionLifetimeMs), buffer, size: buffer.length };
}
