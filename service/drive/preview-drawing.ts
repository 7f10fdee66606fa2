import decodeHeic from 'heic-decode';
import sharp from 'sharp';
import { drawPages } from '#documents/reading/draw-pages.ts';

/** A small file can claim any number of pixels. */
const limitInputPixels = 200_000_000;
/** A tile's preview on a sharp screen. */
const [photoWidth, photoHeight] = [480, 256];
const pageSide = 400;

/** The middle of a picture. Nothing when it can't be read. */
export async function drawPicture(bytes: Uint8Array): Promise<Uint8Array | undefined> {
  try {
    const picture = await openPicture(bytes);
    return await picture
      .rotate()
      .resize({ width: photoWidth, height: photoHeight, fit: 'cover' })
      .flatten({ background: 'white' })
      .webp({ quality: 78 })
      .toBuffer();
  } catch {
    return undefined;
  }
}

async function openPicture(bytes: Uint8Array) {
  const head = Buffer.from(bytes.subarray(4, 12)).toString('latin1');
  if (!/^ftyp(heic|heix|hevc|hevx|mif1|msf1)/.test(head)) return sharp(bytes, { limitInputPixels });
  const { data, width, height } = await decodeHeic({ buffer: bytes });
  return sharp(Buffer.from(data), { raw: { width, height, channels: 4 }, limitInputPixels });
}

/** The first page of a PDF. Nothing when it has a password or is broken. */
export async function drawFirstPage(bytes: Uint8Array): Promise<Uint8Array | undefined> {
  try {
    // Drawn twice as large, since small letters would be lost otherwise.
    for await (const { data, width, height } of drawPages(bytes, {
      largestSide: 2 * pageSide,
      mostPages: 1
    })) {
      return await sharp(data, { raw: { width, height, channels: 4 } })
        .resize({ width: pageSide, height: pageSide, fit: 'inside' })
        .removeAlpha()
        .webp({ quality: 78 })
        .toBuffer();
    }
  } catch {
    return undefined;
  }
}
