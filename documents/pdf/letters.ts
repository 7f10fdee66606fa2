import { type PDFDocument, type PDFFont, StandardFonts } from '@cantoo/pdf-lib';
import * as fontkit from 'fontkit';

/** "b" is bold, "i" italic. */
type Cut = '' | 'b' | 'i' | 'bi';
/** Read once it is needed: all together weigh more than most documents. */
type FontFile = () => Promise<Uint8Array>;
/** By family in lower case. Texts in other families take the first one. */
export type PdfFonts = Record<string, Partial<Record<Cut, FontFile>>>;

export type LetterStyle = { family?: string; isBold?: boolean; isItalic?: boolean };

/** The fonts that a document's texts are drawn with. What one lacks, another may have. */
export class Letters {
  /** Signs that none has. An empty box stands in their place. */
  readonly missing = new Set<string>();
  readonly #document: PDFDocument;
  readonly #fonts: PdfFonts;
  readonly #embedded = new Map<FontFile | StandardFonts, Promise<PDFFont>>();
  readonly #signs = new Map<PDFFont, Set<number>>();

  constructor(document: PDFDocument, fonts: PdfFonts) {
    document.registerFontkit(fontkit);
    this.#document = document;
    this.#fonts = fonts;
  }

  /** The font of the style first, then those that have what it lacks. */
  async fontsFor(text: string, style: LetterStyle): Promise<PDFFont[]> {
    const used: PDFFont[] = [];
    let lacking = signsOf(text);
    for await (const font of this.#candidates(style)) {
      const left = lacking.filter((sign) => !this.has(font, sign));
      if (!used.length || left.length < lacking.length) used.push(font);
      lacking = left;
      if (!lacking.length) break;
    }
    for (const sign of lacking) this.missing.add(sign);
    return used;
  }

  /** One font for a whole text: a field has no more. */
  async fontFor(text: string): Promise<PDFFont> {
    const signs = signsOf(text);
    let usual: PDFFont | undefined;
    for await (const font of this.#candidates({})) {
      if (signs.every((sign) => this.has(font, sign))) return font;
      usual ??= font;
    }
    for (const sign of signs) if (!this.has(usual!, sign)) this.missing.add(sign);
    return usual!;
  }

  has(font: PDFFont, sign: string) {
    const signs = this.#signs.get(font) ?? new Set(font.getCharacterSet());
    this.#signs.set(font, signs);
    return signs.has(sign.codePointAt(0)!);
  }

  /** Fixed-width fonts have no italics of their own. */
  hasItalics = ({ family }: LetterStyle) => this.#cutsOf(family).i !== undefined;

  async *#candidates(style: LetterStyle) {
    const cuts = this.#cutsOf(style.family);
    const weight = style.isBold ? 'b' : '';
    const chosen = cuts[style.isItalic ? (`${weight}i` as const) : weight] ?? cuts[weight] ?? cuts[''];
    if (!chosen) throw new Error('There is no font for the typed text');
    yield this.#embed(chosen);
    for (const others of Object.values(this.#fonts)) if (others['']) yield this.#embed(others['']);
    // Ticks, crosses and stars. Every program has it.
    yield this.#embed(StandardFonts.ZapfDingbats);
  }

  #cutsOf = (family = '') => this.#fonts[family.toLowerCase()] ?? Object.values(this.#fonts)[0] ?? {};

  #embed(file: FontFile | StandardFonts) {
    const font =
      this.#embedded.get(file) ??
      (typeof file === 'string'
        ? this.#document.embedFont(file)
        : file().then((bytes) => this.#document.embedFont(bytes, { subset: true })));
    this.#embedded.set(file, font);
    return font;
  }
}

const signsOf = (text: string) => [...new Set(text)].filter((sign) => !/\s/.test(sign));

/** Fonts draw boxes for signs that nobody sees, and for spaces of unusual width. */
export const drawableText = (text: string) =>
  text
    .normalize('NFC')
    .replace(/\r\n?|[\u2028\u2029]/g, '\n')
    .replace(/[\p{Cf}\ufe0e\ufe0f]/gu, '')
    .replaceAll('\u202f', '\u00a0')
    .replace(/[^\S\n\u00a0]/g, ' ');

export const lineHeight = 1.2;
/** Between a text and the edge of its box. */
export const margin = 2;

export function wrap(text: string, width: number, widthOf: (text: string) => number) {
  const widths = new Map<string, number>();
  const measure = (word: string) => {
    const known = widths.get(word) ?? widthOf(word);
    widths.set(word, known);
    return known;
  };
  return text.split('\n').flatMap((paragraph) => {
    const lines: string[] = [];
    let line = '';
    let used = 0;
    for (const word of paragraph.split(/(?<= )/)) {
      if (line && used + measure(word.trimEnd()) > width) {
        lines.push(line.trimEnd());
        line = '';
        used = 0;
      }
      line += word;
      used += measure(word);
    }
    return [...lines, line.trimEnd()];
  });
}
