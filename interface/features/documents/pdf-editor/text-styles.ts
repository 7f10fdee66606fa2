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

/** How the texts that were typed or changed here are written; those of other programs keep their own drawing. */
export class TextStyles {
  readonly styles: Record<string, TextStyle> = {};
  readonly #contents = new Map<string, string>();
  /** Each as it was before anybody changed it. */
  readonly #originals = new Map<string, string>();

  /** Whoever leaves a text without a change says its words once more. */
  isKnown(id: string, patch: Partial<PdfAnnotationObject>) {
    const { contents, author: _author, ...others } = patch;
    if (contents === undefined) return false;
    const isSame = this.#contents.get(id) === contents;
    this.#contents.set(id, contents);
    return isSame && Object.keys(others).length === 0;
  }

  isNew = (id: string) => this.#originals.get(id) === '';

  /** `before` is missing for new ones. What was undone counts as never changed. */
  follow(annotation: PdfAnnotationObject, before?: PdfAnnotationObject) {
    if (annotation.type !== PdfAnnotationSubtype.FREETEXT) return;
    const { id, fontFamily } = annotation as PdfFreeTextAnnoObject;
    if (!this.#originals.has(id)) this.#originals.set(id, JSON.stringify(before) ?? '');
    if (this.#originals.get(id) === JSON.stringify(annotation)) {
      delete this.styles[id];
      return;
    }
    const { family, isBold, isItalic } = readFont(fontFamily);
    this.styles[id] = { family: families[family], isBold, isItalic, ...readRules(annotation) };
  }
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
