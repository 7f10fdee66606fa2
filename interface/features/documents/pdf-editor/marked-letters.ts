import { PdfAnnotationSubtype, type PdfDocumentObject, type PdfGlyphSlim, type Rect } from '@embedpdf/models';
import type { pdfEngine } from '#core/pdf-engine.ts';

export type Engine = Pick<
  ReturnType<typeof pdfEngine>,
  | 'openDocumentBuffer'
  | 'closeDocument'
  | 'saveAsCopy'
  | 'getPageAnnotations'
  | 'getPageGeometry'
  | 'getTextSlices'
  | 'renderPageRaw'
  | 'updatePageAnnotation'
  | 'applyAllRedactions'
>;

export type Letter = { sign: string; ink?: Edges };

/** All signs of a page in their order. Those that stand nowhere, such as most spaces, have no ink. */
export async function readLetters(engine: Engine, document: PdfDocumentObject, pageIndex: number) {
  const { runs } = await engine.getPageGeometry(document, document.pages[pageIndex]!).toPromise();
  const glyphs: PdfGlyphSlim[] = [];
  for (const run of runs) run.glyphs.forEach((glyph, at) => (glyphs[run.charStart + at] = glyph));
  // One by one: in longer pieces the engine leaves out hyphens, and the places no longer match.
  const places = Array.from(glyphs, (_, charIndex) => ({ pageIndex, charIndex, charCount: 1 }));
  const signs = await engine.getTextSlices(document, places).toPromise();
  return signs.map((sign, at): Letter => ({ sign, ink: inkOf(glyphs[at]) }));
}

function inkOf(glyph?: PdfGlyphSlim): Edges | undefined {
  if (!glyph?.width) return undefined;
  const { x, y, width, height } = glyph;
  const { tightX = x, tightY = y, tightWidth = width, tightHeight = height } = glyph;
  return edgesOf({ origin: { x: tightX, y: tightY }, size: { width: tightWidth, height: tightHeight } });
}

/** What the marks of a page will remove, each stretch of neighbouring words by itself, and what must stay. */
export async function readMarked(engine: Engine, document: PdfDocumentObject, pageIndex: number) {
  const page = document.pages[pageIndex]!;
  const letters = await readLetters(engine, document, pageIndex);
  const marks: Edges[] = [];
  for (const mark of await engine.getPageAnnotations(document, page).toPromise()) {
    if (mark.type !== PdfAnnotationSubtype.REDACT) continue;
    const segmentRects = mark.segmentRects.map((line) => narrow(line, letters));
    if (segmentRects.length)
      await engine.updatePageAnnotation(document, page, { ...mark, segmentRects }).toPromise();
    marks.push(...(segmentRects.length ? segmentRects : [mark.rect]).map(edgesOf));
  }
  const isCovered = ({ ink }: Letter) =>
    ink !== undefined && marks.some((mark) => touches(mark, ink, -1) || touches(mark, middleOf(ink), 0));
  const covered = new Set(letters.filter(isCovered));
  return {
    // Of a letter that is covered in part nothing stays, either.
    places: [...marks, ...Array.from(covered, ({ ink }) => ink!)],
    texts: stretchesOf(letters, covered),
    kept: letters.filter(({ ink }) => !ink || !marks.some((mark) => touches(mark, ink, 1))),
    possible: letters.filter((letter) => !covered.has(letter))
  };
}

export type Marked = Awaited<ReturnType<typeof readMarked>>;

/**
 * The engine removes each letter that a mark touches. A selected line is higher than its letters, and would take those
 * above and below along.
 */
function narrow(line: Rect, letters: Letter[]): Rect {
  const edges = edgesOf(line);
  const inks = letters.flatMap(({ ink }) => (ink && touches(edges, ink, 1) ? [ink] : []));
  const isMeant = (ink: Edges) => touches(edges, middleOf(ink), 0);
  const meant = inks.filter(isMeant);
  if (!meant.length) return line;
  const { left, top, right, bottom } = { ...edges };
  for (const ink of inks) {
    if (isMeant(ink)) continue;
    const { left: x, top: y } = middleOf(ink);
    if (y < top) edges.top = Math.max(edges.top, ink.bottom + 1);
    else if (y > bottom) edges.bottom = Math.min(edges.bottom, ink.top - 1);
    else if (x < left) edges.left = Math.max(edges.left, ink.right + 1);
    else if (x > right) edges.right = Math.min(edges.right, ink.left - 1);
  }
  // What is meant goes in any case, also where it touches others.
  edges.left = Math.min(edges.left, Math.min(...meant.map((ink) => ink.left)) + 1);
  edges.top = Math.min(edges.top, Math.min(...meant.map((ink) => ink.top)) + 1);
  edges.right = Math.max(edges.right, Math.max(...meant.map((ink) => ink.right)) - 1);
  edges.bottom = Math.max(edges.bottom, Math.max(...meant.map((ink) => ink.bottom)) - 1);
  return {
    origin: { x: edges.left, y: edges.top },
    size: { width: edges.right - edges.left, height: edges.bottom - edges.top }
  };
}

/** Words count as a whole: the rest of one would tell what is gone. Neighbouring ones belong together. */
function stretchesOf(letters: Letter[], covered: Set<Letter>) {
  const texts: string[] = [];
  let [word, isCovered, wasCovered] = ['', false, false];
  for (const letter of [...letters, { sign: ' ' }]) {
    if (!/^\s+$/.test(letter.sign)) {
      word += letter.sign;
      isCovered ||= covered.has(letter);
      continue;
    }
    if (!word) continue;
    if (isCovered) texts.push(wasCovered ? `${texts.pop()} ${word}` : word);
    [word, isCovered, wasCovered] = ['', false, isCovered];
  }
  return texts;
}

/** Each with the place that its letters take together. */
export function wordsOf(letters: Letter[]) {
  const words: (Edges & { signs: string[] })[] = [];
  let word: (typeof words)[number] | undefined;
  for (const { sign, ink } of letters) {
    if (!ink || /^\s*$/.test(sign)) word = undefined;
    else if (word) {
      word.signs.push(sign);
      word.left = Math.min(word.left, ink.left);
      word.top = Math.min(word.top, ink.top);
      word.right = Math.max(word.right, ink.right);
      word.bottom = Math.max(word.bottom, ink.bottom);
    } else words.push((word = { ...ink, signs: [sign] }));
  }
  return words;
}

export type Edges = { left: number; top: number; right: number; bottom: number };

export const edgesOf = ({ origin: { x, y }, size }: Rect): Edges => ({
  left: x,
  top: y,
  right: x + size.width,
  bottom: y + size.height
});

function middleOf({ left, top, right, bottom }: Edges): Edges {
  const [x, y] = [(left + right) / 2, (top + bottom) / 2];
  return { left: x, top: y, right: x, bottom: y };
}

/** The engine tells places in whole points: what comes as near as `slack` may touch or not. */
export const touches = (one: Edges, other: Edges, slack: number) =>
  one.left - slack < other.right &&
  other.left < one.right + slack &&
  one.top - slack < other.bottom &&
  other.top < one.bottom + slack;
