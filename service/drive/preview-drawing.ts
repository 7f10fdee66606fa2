import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import decodeHeic from 'heic-decode';
import sharp, { type Sharp } from 'sharp';
import type { Language } from '#contract/shapes.ts';
import { ConversionFailure } from '#documents/conversion/conversion-failure.ts';
import { convertWithOffice } from '#documents/conversion/libre-office.ts';
import { runProgram } from '#documents/conversion/run-program.ts';
import { drawPages } from '#documents/reading/draw-pages.ts';

/** A small file can claim any number of pixels. */
const limitInputPixels = 200_000_000;
/** A tile's preview on a sharp screen. */
const [photoWidth, photoHeight] = [480, 256];
const pageSide = 400;

/** The middle of a picture. */
export const toTile = (picture: Sharp) =>
  picture
    .rotate()
    .resize({ width: photoWidth, height: photoHeight, fit: 'cover' })
    .flatten({ background: 'white' })
    .webp({ quality: 78 })
    .toBuffer();

/** Nothing when it can't be read. */
export async function drawPicture(bytes: Uint8Array): Promise<Uint8Array | undefined> {
  try {
    const isSvg = /^[\s\ufeff]*</.test(Buffer.from(bytes.subarray(0, 100)).toString());
    return await (isSvg ? drawSvg(bytes) : toTile(await openPicture(bytes)));
  } catch {
    return undefined;
  }
}

/** SVGs of strangers are drawn only where that can be ended. */
const drawSvg = (bytes: Uint8Array) =>
  runProgram(process.execPath, [join(import.meta.dirname, 'svg-preview.ts')], {
    input: bytes,
    timeoutMs: 10_000
  });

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

type OfficePage = { input: string; output: string; language?: Language };

/** The same of an office file, whose pages LibreOffice writes into `output` first. */
export async function drawOfficePage({ input, output, language }: OfficePage) {
  try {
    await convertWithOffice(input, output, { language });
  } catch (error) {
    if (error instanceof ConversionFailure) return undefined;
    throw error;
  }
  return drawFirstPage(await readFile(output));
}
