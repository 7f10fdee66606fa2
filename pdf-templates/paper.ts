import { tabular } from './prepare-font.ts';

export type Letters = {
  size: number;
  bold?: boolean;
  /** Digits of one width, for numbers that stand below each other. */
  isFigure?: boolean;
};
export type Stroke = { color: string; width?: number };
export type Ground = { fill?: string; stroke?: Stroke; radius?: number };

/** Letters stand in the middle of their line by the height of their capitals, whatever the font. */
const capitalHeight = 0.71;

/** The pages of one document, in points from their upper left corner. */
export class Paper {
  readonly document: PDFKit.PDFDocument;
  /** Enlarges or shrinks all text. */
  readonly scale: number;

  constructor(document: PDFKit.PDFDocument, scale = 1) {
    this.document = document;
    this.scale = scale;
  }

  get width() {
    return this.document.page.width;
  }
  get height() {
    return this.document.page.height;
  }

  /**
   * Begins the next page. The last one stays open for its number; until then its thousands of strokes, which the
   * library keeps one by one, are one piece of memory.
   */
  turn() {
    const content = this.document.page.content as unknown as { buffer: Uint8Array[] };
    content.buffer = [joinBytes(content.buffer)];
    this.document.addPage();
  }

  #use({ size, bold }: Letters) {
    return this.document.font(bold ? 'MainFont-Bold' : 'MainFont').fontSize(size);
  }

  widthOf(text: string, letters: Letters) {
    return this.#use(letters).widthOfString(text, { features: letters.isFigure ? tabular : undefined });
  }

  /** Breaks a text between its words, and a word only where it is longer than the line. */
  wrap(text: string, width: number, letters: Letters, maxLines = Infinity): string[] {
    const lines = text
      .trim()
      .split(/\r\n|[\n\r]/)
      .flatMap((paragraph) => this.#wrapParagraph(paragraph, width, letters));
    if (lines.length <= maxLines) return lines;
    return [...lines.slice(0, maxLines - 1), this.#cut(lines[maxLines - 1]!, width, letters)];
  }

  #wrapParagraph(paragraph: string, width: number, letters: Letters) {
    const lines: string[] = [];
    let line = '';
    let used = 0;
    const room = width + 0.01;
    for (let word of paragraph.split(/[ \t]+/)) {
      let wordWidth = this.widthOf(word, letters);
      const withBlank = line ? this.widthOf(' ', letters) : 0;
      if (used + withBlank + wordWidth <= room) {
        line += line ? ` ${word}` : word;
        used += withBlank + wordWidth;
        continue;
      }
      if (line) lines.push(line);
      while (wordWidth > room) {
        const fitting = Math.max(1, this.#fittingSigns(word, room, letters));
        // Numbers of documents break best behind their hyphens.
        const signs = /^.+[-/]/.exec(word.slice(0, fitting))?.[0].length ?? fitting;
        lines.push(word.slice(0, signs));
        word = word.slice(signs);
        wordWidth = this.widthOf(word, letters);
      }
      line = word;
      used = wordWidth;
    }
    return [...lines, line];
  }

  #fittingSigns(word: string, width: number, letters: Letters) {
    let signs = 0;
    for (let used = 0; signs < word.length; signs += 1) {
      used += this.widthOf(word[signs]!, letters);
      if (used > width) break;
    }
    return signs;
  }

  #cut(line: string, width: number, letters: Letters) {
    let shown = line;
    while (shown && this.widthOf(`${shown}…`, letters) > width) shown = shown.slice(0, -1);
    return `${shown.trimEnd()}…`;
  }

  /** Writes one line; `y` is the upper edge of its room, which is `lineHeight` high. */
  write(
    text: string,
    x: number,
    y: number,
    { lineHeight, color, ...letters }: Letters & { lineHeight: number; color: string }
  ) {
    if (!text) return;
    const baseline = y + (lineHeight + letters.size * capitalHeight) / 2;
    this.#use(letters)
      .fillColor(color)
      .text(text, x, baseline, {
        lineBreak: false,
        baseline: 'alphabetic',
        features: letters.isFigure ? tabular : undefined
      });
  }

  ground(x: number, y: number, width: number, height: number, { fill, stroke, radius = 0 }: Ground) {
    if (!fill && !stroke) return;
    if (radius) this.document.roundedRect(x, y, width, height, radius);
    else this.document.rect(x, y, width, height);
    if (stroke) this.document.lineWidth(stroke.width ?? 0.75);
    if (fill && stroke) this.document.fillAndStroke(fill, stroke.color);
    else if (fill) this.document.fill(fill);
    else this.document.stroke(stroke!.color);
  }

  line(fromX: number, fromY: number, toX: number, toY: number, { color, width = 0.5 }: Stroke) {
    this.document.moveTo(fromX, fromY).lineTo(toX, toY).lineWidth(width).stroke(color);
  }
}

export function joinBytes(chunks: Uint8Array[]) {
  const bytes = new Uint8Array(chunks.reduce((size, chunk) => size + chunk.length, 0));
  let offset = 0;
  for (const chunk of chunks) {
    bytes.set(chunk, offset);
    offset += chunk.length;
  }
  return bytes;
}
