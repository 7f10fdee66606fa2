import { zipSync } from 'fflate';
import decodeHeic from 'heic-decode';
import sharp from 'sharp';
import { Refusal } from '../core/refusal.ts';

/** More pixels than the largest plans have; a small file can claim any number. */
const limitInputPixels = 200_000_000;
const mostPages = 200;
/** As sharp as a screen can show. */
const largest = 3000;

/** One JPEG a page, for what phones and scanners write and browsers don't read. */
export async function redrawPicture({ bytes }: { bytes: Uint8Array }): Promise<Uint8Array> {
  try {
    const pages = await readPages(bytes);
    const files: Record<string, Uint8Array> = {};
    for (const [index, page] of pages.entries()) {
      const name = `${String(index + 1).padStart(4, '0')}.jpg`;
      files[name] = await page
        .rotate()
        .resize({ width: largest, height: largest, fit: 'inside', withoutEnlargement: true })
        .flatten({ background: 'white' })
        .jpeg({ quality: 85 })
        .toBuffer();
    }
    return zipSync(files, { level: 0 });
  } catch (error) {
    throw new Refusal(
      422,
      'UNREADABLE_PICTURE',
      `The picture could not be read: ${(error as Error).message}`
    );
  }
}

async function readPages(bytes: Uint8Array) {
  const isHeic = /^ftyp(heic|heix|hevc|hevx|mif1|msf1)/.test(
    Buffer.from(bytes.subarray(4, 12)).toString('latin1')
  );
  if (isHeic) {
    const { data, width, height } = await decodeHeic({ buffer: bytes });
    return [sharp(Buffer.from(data), { raw: { width, height, channels: 4 } })];
  }
  const { pages = 1 } = await sharp(bytes, { limitInputPixels }).metadata();
  return Array.from({ length: Math.min(pages, mostPages) }, (_, page) =>
    sharp(bytes, { page, limitInputPixels })
  );
}
