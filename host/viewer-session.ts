import { readFile, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import type { ContextFile } from '#contract/bridge.ts';
import { handOut } from './handed-out-paths.ts';
import { byteCaps, ValidationError } from './validation.ts';

const sessionLifetimeMs = 12 * 60 * 60 * 1000;

/** Reads a PDF for the page's viewer; the page may name its path to the host for as long as the session lasts. */
export async function openViewerSession(path: string): Promise<ContextFile> {
  if (!/\.pdf$/i.test(path)) {
    throw new ValidationError('filePath: only PDF files can be opened in viewer');
  }
  const facts = await stat(path);
  if (!facts.isFile()) throw new ValidationError('filePath: expected file');
  if (facts.size === 0 || facts.size > byteCaps.pdf) {
    throw new ValidationError('filePath: empty or too large');
  }

  const buffer = await readFile(path);
  return { name: basename(path), path: handOut(path, sessionLifetimeMs), buffer, size: buffer.length };
}
