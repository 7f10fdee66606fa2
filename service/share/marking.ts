import { degrees, PDFDocument, rgb, StandardFonts } from '@cantoo/pdf-lib';
import { fileURLToPath } from 'node:url';
import sharp from 'sharp';
import { cyrillicToLatin } from '#domain/transliteration.ts';
import { Refusal } from '../core/refusal.ts';

const font = fileURLToPath(
  new URL('../../node_modules/@expo-google-fonts/inter/700Bold/Inter_700Bold.ttf', import.meta.url)
);

/** Writes a text across every page or over the whole picture. Made for a worker thread. */
export function mark({ bytes, type, text }: { bytes: Uint8Array; type: string; text: string }) {
  return type === 'application/pdf' ? markPdf(bytes, text) : markPicture(bytes, text);
}

async function markPdf(bytes: Uint8Array, text: string) {
  // Nothing goes out unmarked: a file that can't be changed can't be shared so.
  const document = await PDFDocument.load(bytes).catch(() => {
    throw new Refusal(409, 'WATERMARK_UNSUPPORTED', 'This PDF is protected and can not be marked');
  });
  const letters = await document.embedFont(StandardFonts.HelveticaBold);
  // The font that every viewer has lacks our letters.
  const plain = cyrillicToLatin(text)
    .replace(/đ/g, 'dj')
    .replace(/Đ/g, 'Dj')
    .normalize('NFD')
    .replace(/[^\x20-\x7e]/g, '');
  for (const page of document.getPages()) {
    const { width, height } = page.getSize();
    const size = Math.min(width, height) / 22;
    for (let y = height * 0.1; y < height; y += height / 4) {
      for (let x = width * 0.05; x < width; x += letters.widthOfTextAtSize(plain, size) + size * 3) {
        page.drawText(plain, {
          x,
          y,
          size,
          font: letters,
          color: rgb(0.35, 0.4, 0.5),
          opacity: 0.22,
          rotate: degrees(28)
        });
      }
    }
  }
  return document.save();
}

async function markPicture(bytes: Uint8Array, text: string) {
  const picture = sharp(bytes, { limitInputPixels: 100_000_000 }).autoOrient();
  const { width, height } = (await picture.metadata()).autoOrient;
  const size = Math.max(12, Math.round(Math.min(width, height) / 20));
  const line = await sharp({
    text: {
      text: `<span foreground="#ffffff90">${text.replace(/[<>&]/g, ' ')}</span>`,
      fontfile: font,
      font: `Inter Bold ${size}`,
      rgba: true
    }
  })
    .png()
    .toBuffer();
  const tile = await sharp(line)
    .extend({ top: size * 2, bottom: size * 2, left: size, right: size, background: '#00000000' })
    .rotate(-24, { background: '#00000000' })
    .resize({ width, height, fit: 'inside', withoutEnlargement: true })
    .png()
    .toBuffer();
  return picture.composite([{ input: tile, tile: true }]).toBuffer();
}
