import {
  PdfAnnotationSubtype,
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

  /** Whoever leaves a text without a change says its words once more. */
  isKnown(id: string, patch: Partial<PdfAnnotationObject>) {
    const { contents, ...others } = patch;
    if (contents === undefined || Object.keys(others).length > 0) return false;
    const isSame = this.#contents.get(id) === contents;
    this.#contents.set(id, contents);
    return isSame;
  }

  follow(annotation: PdfAnnotationObject) {
    if (annotation.type !== PdfAnnotationSubtype.FREETEXT) return;
    const { id, fontFamily } = annotation as PdfFreeTextAnnoObject;
    const { family, isBold, isItalic } = readFont(fontFamily);
    this.styles[id] = { family: families[family], isBold, isItalic, ...readRules(annotation) };
  }
}

/** What a text needs that no longer fits into its box; nothing where it does. */
export function sizeOfText(annotation: PdfAnnotationObject, page: Size): Size | undefined {
  if (annotation.type !== PdfAnnotationSubtype.FREETEXT) return;
  const { contents, fontSize, fontFamily, rect } = annotation as PdfFreeTextAnnoObject;
  const { family, isBold } = readFont(fontFamily);
  const pen = new OffscreenCanvas(1, 1).getContext('2d')!;
  pen.font = `${isBold ? 'bold ' : ''}${fontSize}px ${screenFonts[family]}`;
  // The fonts of the file run a little wider than those of the screen.
  const lines = contents.split('\n').map((line) => pen.measureText(line).width * 1.08 + 6);
  const room = Math.max(rect.size.width, Math.min(page.width * 0.6, page.width - rect.origin.x));
  const width = Math.max(rect.size.width, Math.min(room, Math.max(...lines)));
  const rows = lines.reduce((sum, line) => sum + Math.ceil(line / width), 0);
  const height = Math.max(rect.size.height, rows * fontSize * 1.2 + 4);
  return width > rect.size.width || height > rect.size.height ? { width, height } : undefined;
}
