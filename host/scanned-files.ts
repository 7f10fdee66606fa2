import { mkdir, readdir, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { temporaryFolder } from './folders.ts';
import { compressPng } from './png-compression.ts';

const scanFolder = join(temporaryFolder, 'velmora');

/** Keeps a scanned page and answers its path. */
export async function storeScannedImage(image: Uint8Array): Promise<string> {
  await mkdir(scanFolder, { recursive: true });
  const path = await writeUnderFreeNumber(image);
  try {
    await writeFile(`${path}.new`, await compressPng(image));
    await rename(`${path}.new`, path);
  } catch (error) {
    console.error('Failed to compress image:', error);
  }
  return path;
}

/** Deleted pages leave gaps, so a count alone could name a page that is still there. */
async function writeUnderFreeNumber(image: Uint8Array) {
  for (let number = (await readdir(scanFolder)).length + 1; ; number += 1) {
    const path = join(scanFolder, `scan-${number}.png`);
    try {
      await writeFile(path, image, { flag: 'wx' });
      return path;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
}

export async function buildScannedPdf(images: Uint8Array[]): Promise<string> {
  const { PDFDocument } = await import('@cantoo/pdf-lib');
  const document = await PDFDocument.create();
  for (const image of images) {
    const page = document.addPage();
    page.drawImage(await document.embedPng(image), { x: 0, y: 0, ...page.getSize() });
  }
  await mkdir(scanFolder, { recursive: true });
  const path = join(scanFolder, `scan-${Date.now()}.pdf`);
  await writeFile(path, await document.save(), { flag: 'wx' });
  console.log(`PDF created at ${path}`);
  return path;
}
