import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { collectContextFiles, contextLimits, type ContextFileRead } from './context-files.ts';
import { emptyTemporaryFolder, temporaryFolder } from './folders.ts';

vi.mock('electron', () => import('./electron.double.ts'));

const folder = join(dirname(temporaryFolder), 'handed-over');
beforeEach(() => {
  emptyTemporaryFolder();
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(join(folder, 'b'), { recursive: true });
});

async function collect(limits: Partial<typeof contextLimits> = {}) {
  const usual = { ...contextLimits };
  Object.assign(contextLimits, limits);
  const read: ContextFileRead = { results: [], skipped: [], totalBytes: 0 };
  await collectContextFiles(folder, read).finally(() => Object.assign(contextLimits, usual));
  return {
    read: read.results.map(({ name }) => name),
    skipped: Object.fromEntries(read.skipped.map(({ name, reason }) => [name, reason]))
  };
}

const write = (name: string, text: string) => writeFileSync(join(folder, name), text);

test('a folder is read with all below it; what is left out has its reason', async () => {
  write('a.PDF', 'text');
  write('b/c.docx', 'text');
  write('document', '%PDF-1.7');
  write('note', 'a long text');
  write('tiny', '%PD');
  write('program.exe', 'text');
  write('empty.pdf', '');
  symlinkSync(join(folder, 'a.PDF'), join(folder, 'link.pdf'));
  expect(await collect()).toEqual({
    read: ['a.PDF', 'c.docx', 'document'],
    skipped: {
      note: 'UNSUPPORTED',
      tiny: 'UNSUPPORTED',
      'program.exe': 'UNSUPPORTED',
      'empty.pdf': 'EMPTY',
      'link.pdf': 'SYMLINK'
    }
  });
});

test('a file that would pass the total is left out, smaller later ones still fit', async () => {
  write('1.txt', '1234');
  write('2.txt', '12345678');
  write('3.txt', '123456');
  write('4.txt', '1');
  expect(await collect({ maxFileBytes: 6, maxTotalBytes: 7 })).toEqual({
    read: ['1.txt', '4.txt'],
    skipped: { '2.txt': 'TOO_LARGE', '3.txt': 'TOTAL_LIMIT' }
  });
});

test('depth and number of files are bounded, and what lies beyond is named', async () => {
  write('a.txt', 'a');
  write('b/b.txt', 'b');
  write('c.txt', 'c');
  expect(await collect({ maxDepth: 1 })).toEqual({
    read: ['a.txt', 'c.txt'],
    skipped: { 'b.txt': 'UNREADABLE' }
  });
  expect(await collect({ maxFiles: 2 })).toEqual({
    read: ['a.txt', 'b.txt'],
    skipped: { 'c.txt': 'TOTAL_LIMIT' }
  });
});
