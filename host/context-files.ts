import { randomUUID } from 'node:crypto';
import { lstat, open, readdir, readFile } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import type { ContextFiles, ContextFileSkipReason, HandedOverItem } from '#contract/bridge.ts';
import { handOut } from './handed-out-paths.ts';

const MiB = 1024 * 1024;
export const contextLimits = {
  maxInputItems: 5000,
  maxFiles: 500,
  maxDepth: 8,
  maxFileBytes: 100 * MiB,
  // One message carries them all, and as text it must stay below half a gigabyte.
  maxTotalBytes: 300 * MiB
};

const supportedExtensions = new Set(
  (
    '.pdf .doc .docx .odt .rtf .txt .xls .xlsx .ods .csv .ppt .pptx .odp .xml .json .eml .msg .zip ' +
    '.p7m .p7s .asice .jpg .jpeg .png .gif .bmp .webp .tif .tiff .heic'
  ).split(' ')
);

/** What a read has met so far. */
export type ContextFileRead = ContextFiles & { totalBytes: number };

const pathsById = new Map<string, string>();

/** The page names handed-over files by these ids, so it can't ask for any others. */
export function toHandedOverItem(path: string): HandedOverItem {
  const id = randomUUID();
  pathsById.set(id, path);
  return { id, name: basename(path) };
}

export async function readContextFiles(ids: string[]): Promise<ContextFiles> {
  const read: ContextFileRead = { results: [], skipped: [], totalBytes: 0 };
  for (const id of ids) {
    const path = pathsById.get(id);
    try {
      if (!path) throw new Error('unknown item');
      await collectContextFiles(path, read);
    } catch (error) {
      console.warn(`[read-context-files] skipped: ${(error as Error).message}`);
      if (path) skip(read, path, 'UNREADABLE');
    }
  }
  return { results: read.results, skipped: read.skipped };
}

export async function collectContextFiles(path: string, read: ContextFileRead, depth = 0): Promise<void> {
  const { maxFiles, maxDepth, maxFileBytes, maxTotalBytes } = contextLimits;
  // Nothing is left out in silence: the user would take it for filed.
  if (read.results.length >= maxFiles) return skip(read, path, 'TOTAL_LIMIT');
  if (depth > maxDepth) return skip(read, path, 'UNREADABLE');

  const facts = await lstat(path);
  if (facts.isSymbolicLink()) return skip(read, path, 'SYMLINK');
  if (facts.isDirectory()) {
    for (const entry of await readdir(path)) {
      const inside = join(path, entry);
      await collectContextFiles(inside, read, depth + 1).catch(() => skip(read, inside, 'UNREADABLE'));
    }
    return;
  }
  if (!facts.isFile()) return;

  const unsupported = await findUnsupported(path, facts.size);
  if (unsupported) return skip(read, path, unsupported);
  if (facts.size === 0) return skip(read, path, 'EMPTY');
  if (facts.size > maxFileBytes) return skip(read, path, 'TOO_LARGE');
  if (read.totalBytes + facts.size > maxTotalBytes) return skip(read, path, 'TOTAL_LIMIT');

  const buffer = await readFile(path);
  read.totalBytes += buffer.length;
  read.results.push({
    name: basename(path),
    path: handOut(path),
    buffer,
    size: buffer.length,
    modified: Math.round(facts.mtimeMs)
  });
}

async function findUnsupported(path: string, size: number): Promise<ContextFileSkipReason | undefined> {
  const extension = extname(path).toLowerCase();
  if (supportedExtensions.has(extension)) return;
  if (extension || size < 5) return 'UNSUPPORTED';
  try {
    return (await readStart(path)) === '%PDF-' ? undefined : 'UNSUPPORTED';
  } catch {
    return 'UNREADABLE';
  }
}

async function readStart(path: string) {
  const file = await open(path);
  try {
    const { buffer } = await file.read(Buffer.alloc(5), 0, 5, 0);
    return buffer.toString('latin1');
  } finally {
    await file.close();
  }
}

function skip(read: ContextFileRead, path: string, reason: ContextFileSkipReason) {
  read.skipped.push({ name: basename(path), path, reason });
}
