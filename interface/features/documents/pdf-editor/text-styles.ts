import {
  calculateRotatedRectAABB,
  getRectCenter,
  PdfAnnotationSubtype,
  rotatePointAround,
  type PdfAnnotationObject,
  type PdfFreeTextAnnoObject,
  type Size
} from '@embedpdf/models';
import type { TextStyle } from '#documents/pdf/draw-free-text.ts';
import { readFont, readRules } from './tools.ts';

const families = { sans: 'Roboto', serif: 'Merriweather', mono: 'Noto Sans Mono' };
const screenFonts = {
  sans: 'Arial, sans-serif',
  serif: 'Georgia, serif',
  mono: '"Courier New", monospace'
};

/** What a text begins with, and no program writes. */
export const noWords = '\u200B';
/** A box without words so far, which is nothing yet. */
export const isBegun = ({ type, contents }: PdfAnnotationObject) =>
  type === PdfAnnotationSubtype.FREETEXT && contents === noWords;

export function styleOf(text: PdfAnnotationObject): TextStyle {
  const { family, isBold, isItalic } = readFont((text as PdfFreeTextAnnoObject).fontFamily);
  return { family: families[family], isBold, isItalic, ...readRules(text) };
}

/** A change of a text, and the room that it needs then: one step takes back both. */
export const withRoom = (
  annotation: PdfAnnotationObject,
  patch: Partial<PdfAnnotationObject>,
  page: Size
): Partial<PdfAnnotationObject> => ({
  ...patch,
  ...placeOfText({ ...annotation, ...patch } as PdfAnnotationObject, page)
});

/** The place of a text that no longer fits into its box; nothing where it does. It grows the way that it is read. */
function placeOfText(
  annotation: PdfAnnotationObject,
  page: Size
): Pick<PdfAnnotationObject, 'rect' | 'unrotatedRect'> | undefined {
  if (annotation.type !== PdfAnnotationSubtype.FREETEXT) return;
  const {
    contents,
    fontSize,
    fontFamily,
    rotation = 0,
    rect,
    unrotatedRect
  } = annotation as PdfFreeTextAnnoObject;
  const box = (rotation && unrotatedRect) || rect;
  const { family, isBold } = readFont(fontFamily);
  const pen = new OffscreenCanvas(1, 1).getContext('2d')!;
  pen.font = `${isBold ? 'bold ' : ''}${fontSize}px ${screenFonts[family]}`;
  // The fonts of the file run a little wider than those of the screen.
  const lines = contents.split('\n').map((line) => pen.measureText(line).width * 1.08 + 6);
  const pageWidth = rotation % 180 === 0 ? page.width : page.height;
  const left = rotation ? 0 : box.origin.x;
  const room = Math.max(box.size.width, Math.min(pageWidth * 0.6, pageWidth - left));
  const width = Math.max(box.size.width, Math.min(room, Math.max(...lines)));
  const rows = lines.reduce((sum, line) => sum + Math.ceil(line / width), 0);
  const height = Math.max(box.size.height, rows * fontSize * 1.2 + 4);
  if (width <= box.size.width && height <= box.size.height) return;

  const size = { width, height };
  if (!rotation) return { rect: { origin: box.origin, size } };
  // A turned box turns about its middle, which moves while the first letter stays.
  const middle = rotatePointAround(getRectCenter({ origin: box.origin, size }), getRectCenter(box), rotation);
  const grown = { origin: { x: middle.x - width / 2, y: middle.y - height / 2 }, size };
  return { rect: calculateRotatedRectAABB(grown, rotation), unrotatedRect: grown };
}
