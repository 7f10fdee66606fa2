import { foldLetters } from '#domain/search-text.ts';
import { linesOf, type Word } from '../reading/lines.ts';

/** Where something stands, in points from the upper left corner of its page. */
export type Place = { page: number; x: number; y: number; w: number; h: number };

/** A value, how sure it is from 0 to 1, and what else it could be. */
export type Reading<Value> = { value: Value; confidence: number; place?: Place; other?: Value };

/** Words with no more than a blank between them. */
export type Cell = Place & {
  line: number;
  words: Word[];
  text: string;
  /** The text in the one spelling in which all labels are written here. */
  key: string;
};
type Line = { page: number; cells: Cell[]; isTop: boolean };

/** The pages of a document as one list of lines, each a row of cells. */
export type Sheet = { lines: Line[]; cells: Cell[] };

/** Lower case, Latin letters without accents. */
export const plain = (text: string) => foldLetters(text).replaceAll('ß', 'ss').replaceAll('ł', 'l');

const joiner = /^[•●·|–]$/;

/** No invoice has more to read, and the rules take longer with every letter of a word or a cell. */
const longest = { word: 100, cell: 500, words: 60_000 };

export function layOut(pages: { number: number; height: number; words: Word[] }[]): Sheet {
  const lines: Line[] = [];
  let remaining = longest.words;
  for (const { number, words, height } of pages) {
    const read = words
      .slice(0, remaining)
      .map((word) =>
        word.text.length > longest.word ? { ...word, text: word.text.slice(0, longest.word) } : word
      );
    remaining -= read.length;
    for (const printed of linesOf(read.flatMap(splitLabel))) {
      const groups: Word[][] = isStretched(printed) ? [printed] : [];
      for (const word of groups.length ? [] : printed) {
        const group = groups.at(-1);
        const last = group?.at(-1);
        const reach = last && (joiner.test(last.text) || joiner.test(word.text)) ? 2 : 0.9;
        if (last && word.x - last.x - last.w < Math.max(last.h, word.h) * reach) group!.push(word);
        else groups.push([word]);
      }
      const line = lines.length;
      lines.push({
        page: number,
        cells: groups.map((group) => cellOf(group, { page: number, line })),
        isTop: printed[0]!.y < height / 3
      });
    }
  }
  return { lines, cells: lines.flatMap(({ cells }) => cells) };
}

/** A line that is set to the full width has equal gaps between words of any length, which columns never have. */
function isStretched(words: Word[]) {
  if (words.length < 4) return false;
  const [h, widths] = [words[0]!.h, words.map(({ w }) => w)];
  const gaps = words.slice(1).map(({ x }, at) => x - words[at]!.x - words[at]!.w);
  return (
    Math.max(...gaps) - Math.min(...gaps) < h * 0.1 &&
    Math.max(...widths) - Math.min(...widths) > h &&
    gaps[0]! > 0
  );
}

/** "Datum:05.03.2026" are two words. */
function splitLabel(word: Word): Word[] {
  const at = /^\D+?:(?=[^/\s])/.exec(word.text)?.[0].length;
  if (!at) return [word];
  const w = (word.w * at) / word.text.length;
  const gap = word.h * 0.2;
  return [
    { ...word, text: word.text.slice(0, at), w },
    { ...word, text: word.text.slice(at), x: word.x + w + gap, w: word.w - w - gap }
  ];
}

function cellOf(words: Word[], at: Pick<Cell, 'page' | 'line'>): Cell {
  // Titles are often set wide: "I N V O I C E".
  const isWide = words.length > 4 && words.every(({ text }) => /^(.|[NL]J|DŽ)$/i.test(text));
  const text = words
    .map((word) => word.text)
    .join(isWide ? '' : ' ')
    .slice(0, longest.cell);
  const x = words[0]!.x;
  return {
    ...at,
    words,
    text,
    key: plain(text),
    x,
    y: Math.min(...words.map((word) => word.y)),
    w: Math.max(...words.map((word) => word.x + word.w)) - x,
    h: Math.max(...words.map((word) => word.h))
  };
}

export const readingAt = <Value>(
  { page, x, y, w, h }: Place,
  value: Value,
  confidence: number
): Reading<Value> => ({
  value,
  confidence: Math.round(confidence * 100) / 100,
  place: { page, x, y, w, h }
});

export const overlap = (one: Pick<Place, 'x' | 'w'>, other: Pick<Place, 'x' | 'w'>) =>
  Math.min(one.x + one.w, other.x + other.w) - Math.max(one.x, other.x);

/** What remains of a cell after its label, which ends at this place of the key. */
export function restOf(cell: Cell, end: number): Cell | undefined {
  let length = 0;
  const index = cell.words.findIndex((word) => (length += plain(word.text).length + 1) > end + 1);
  if (index < 0) return;
  const words = cell.words.slice(length - 1 <= end ? index + 1 : index);
  return words.length > 0 ? cellOf(words, cell) : undefined;
}

export function rightOf({ lines }: Sheet, cell: Cell): Cell | undefined {
  const { cells } = lines[cell.line]!;
  return cells[cells.indexOf(cell) + 1];
}

/** The lines below a cell, as far as so many of its heights. */
export const linesBelow = ({ lines }: Sheet, cell: Cell, count: number, heights: number) =>
  lines
    .slice(cell.line + 1, cell.line + 1 + count)
    .filter(({ page, cells }) => page === cell.page && cells[0]!.y - cell.y <= cell.h * heights);

/** Where the value of a label can stand, the likeliest first: behind it, to its right, below it. */
function valuePlaces(sheet: Sheet, label: Cell, end: number) {
  const places: { cell: Cell; trust: number }[] = [];
  const rest = restOf(label, end);
  if (rest) places.push({ cell: rest, trust: 1 });
  const right = rightOf(sheet, label);
  if (right) places.push({ cell: right, trust: 0.95 });
  for (const { cells } of linesBelow(sheet, label, 3, 4.5)) {
    const under = cells.filter((cell) => overlap(label, cell) > 0);
    places.push(...under.map((cell) => ({ cell, trust: 0.85 })));
    // A label may go on there.
    if (under.some(({ text }) => /\d/.test(text))) break;
  }
  return places;
}

/** The best value to which labels lead, which are given in order of trust. A value must have the form that `read` knows. */
export function findLabelled<Value>(
  sheet: Sheet,
  labels: readonly RegExp[],
  read: (cell: Cell) => Value | undefined
): Reading<Value> | undefined {
  const readings: Reading<Value>[] = [];
  for (const [rank, label] of labels.entries()) {
    for (const cell of sheet.cells) {
      const match = label.exec(cell.key);
      if (!match) continue;
      for (const { cell: place, trust } of valuePlaces(sheet, cell, match.index + match[0].length)) {
        const value = read(place);
        if (value === undefined) continue;
        readings.push(readingAt(place, value, trust * Math.max(0.1, 0.97 - rank * 0.2)));
        break;
      }
    }
  }
  return bestOf(readings);
}

/** The surest reading, which names the next one as what it could be instead. */
export function bestOf<Value>(readings: Reading<Value>[]): Reading<Value> | undefined {
  const [best, ...others] = readings.toSorted((one, other) => other.confidence - one.confidence);
  const other = others.find(
    ({ value, confidence }) => value !== best!.value && confidence > best!.confidence - 0.1
  );
  return best && { ...best, ...(other && { other: other.value }) };
}
