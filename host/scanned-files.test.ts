import { existsSync, readFileSync, rmSync } from 'node:fs';
import { basename } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { emptyTemporaryFolder } from './folders.ts';
import { buildScannedPdf, storeScannedImage } from './scanned-files.ts';

vi.mock('electron', () => import('./electron.double.ts'));

// One grey pixel.
const png = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAAAAAA6fptVAAAACklEQVR4nGNoAAAAggCBd81ytgAAAABJRU5ErkJggg==',
  'base64'
);

beforeEach(emptyTemporaryFolder);

test('a new page never takes the place of one that is there', async () => {
  const [first, second] = [await storeScannedImage(png), await storeScannedImage(png)];
  expect([first, second].map((path) => basename(path))).toEqual(['scan-1.png', 'scan-2.png']);
  rmSync(first);
  const [third, fourth] = await Promise.all([storeScannedImage(png), storeScannedImage(png)]);
  expect(new Set([second, third, fourth]).size).toBe(3);
});

test('pages become a PDF, also after they were packed tighter', async () => {
  const page = readFileSync(await storeScannedImage(png));
  const path = await buildScannedPdf([page, png]);
  expect(readFileSync(path, 'latin1')).toMatch(/^%PDF-/);
  expect(existsSync(path)).toBe(true);
});

test('a picture that is no PNG is kept as it is', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const path = await storeScannedImage(Buffer.from('scan'));
  expect(readFileSync(path, 'utf8')).toBe('scan');
  expect(log).toHaveBeenCalledWith('Failed to compress image:', expect.any(Error));
});
