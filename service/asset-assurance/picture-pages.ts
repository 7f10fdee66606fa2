import { PDFDocument } from '@cantoo/pdf-lib';
import sharp from 'sharp';

const limitInputPixels = 100_000_000;

/** Made for a worker thread. A photo as the one page of a PDF, upright and as large as its points. */
export async function asPdf({ picture }: { picture: Uint8Array }) {
  const upright = await sharp(picture, { limitInputPixels })
    .rotate()
    .flatten({ background: '#ffffff' })
    .jpeg({ quality: 88 })
    .toBuffer({ resolveWithObject: true });
  const pdf = await PDFDocument.create();
  const { width, height } = upright.info;
  const page = pdf.addPage([width, height]);
  page.drawImage(await pdf.embedJpg(upright.data), { x: 0, y: 0, width, height });
  return pdf.save();
}
