import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { PDFDocument, rgb, type PDFFont, type PDFPage } from '@cantoo/pdf-lib';
import * as fontkit from 'fontkit';

/** What the visible signature shows. Lines stand in the order of their weight: a small box drops the last ones. */
export type SealContent = { lines: string[]; picturePath?: string };

const blue = rgb(0.12, 0.3, 0.48);
const ink = rgb(0.1, 0.12, 0.16);
const lineHeight = 1.25;
const largestText = 10;
const smallestText = 5;

/** Draws the visible signature as a page of its own, to be placed into the document that is signed. */
export async function drawSeal(
  { lines, picturePath }: SealContent,
  width: number,
  height: number
): Promise<PDFPage> {
  const seal = await PDFDocument.create();
  const page = seal.addPage([width, height]);
  page.drawRectangle({
    x: 0.5,
    y: 0.5,
    width: width - 1,
    height: height - 1,
    borderColor: blue,
    borderWidth: 1
  });

  const textStart = picturePath ? await drawPicture(page, picturePath) : marginOf(page);
  seal.registerFontkit(fontkit);
  const fonts = {
    bold: await seal.embedFont(await readFont('700Bold/Nunito_700Bold.ttf'), { subset: true }),
    regular: await seal.embedFont(await readFont('400Regular/Nunito_400Regular.ttf'), { subset: true })
  };
  drawLines(page, lines, fonts, textStart);
  // Fonts and pictures are written only now, and without them the page can't be placed elsewhere.
  await seal.flush();
  return page;
}

// A small box needs its room for the text.
const marginOf = (page: PDFPage) => Math.min(4, page.getHeight() / 10);

/** The picture takes at most the left two fifths; answers where the text may start. */
async function drawPicture(page: PDFPage, path: string) {
  const margin = marginOf(page);
  const bytes = await readFile(path);
  const isPng = bytes.subarray(1, 4).toString('latin1') === 'PNG';
  const picture = isPng ? await page.doc.embedPng(bytes) : await page.doc.embedJpg(bytes);
  const { width, height } = picture.scaleToFit(page.getWidth() * 0.4 - margin, page.getHeight() - 2 * margin);
  page.drawImage(picture, { x: margin, y: (page.getHeight() - height) / 2, width, height });
  return margin + width + margin;
}

function drawLines(
  page: PDFPage,
  allLines: string[],
  { bold, regular }: { bold: PDFFont; regular: PDFFont },
  x: number
) {
  const margin = marginOf(page);
  const room = { width: page.getWidth() - x - margin, height: page.getHeight() - 2 * margin };
  const lines = allLines
    .map((line) => line.replace(/\s+/g, ' ').trim())
    .filter(Boolean)
    .slice(0, Math.max(1, Math.floor(room.height / (smallestText * lineHeight))))
    .map((text, index) => ({ text, font: index === 0 ? bold : regular }));

  const widest = Math.max(...lines.map(({ text, font }) => font.widthOfTextAtSize(text, 1)));
  const fitting = Math.min(largestText, room.height / (lines.length * lineHeight), room.width / widest);
  const size = Math.max(fitting, Math.min(smallestText, room.height / lineHeight));

  const textHeight = lines.length * size * lineHeight;
  const top = page.getHeight() - (page.getHeight() - textHeight) / 2;
  lines.forEach(({ text, font }, index) => {
    const y = top - (index + 1) * size * lineHeight + size * 0.3;
    page.drawText(shorten(text, font, size, room.width), { x, y, size, font, color: ink });
  });
}

function shorten(line: string, font: PDFFont, size: number, width: number) {
  if (font.widthOfTextAtSize(line, size) <= width) return line;
  let [fitting, tooLong] = [0, line.length];
  while (tooLong - fitting > 1) {
    const middle = Math.floor((fitting + tooLong) / 2);
    if (font.widthOfTextAtSize(`${line.slice(0, middle)}…`, size) <= width) fitting = middle;
    else tooLong = middle;
  }
  return `${line.slice(0, fitting).trimEnd()}…`;
}

const readFont = (name: string) =>
  readFile(fileURLToPath(import.meta.resolve(`@expo-google-fonts/nunito/${name}`)));
