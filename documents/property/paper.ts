import { layOut, plain, type Cell, type Sheet } from '../invoices/sheet.ts';
import type { DocumentText } from '../reading/read-document.ts';
import type { Word } from '../reading/lines.ts';

/** What was read of a file. Without pages, as for office files, only the text tells where something stands. */
export type ReadPaper = Pick<DocumentText, 'text' | 'pages'> & Partial<Pick<DocumentText, 'format'>>;

export type PaperWord = Word & { page: number; at: number };

/** Words that belong together, as far as their lines are broken: a paragraph, or a cell of a table. */
export type Passage = {
  words: PaperWord[];
  /** The text in plain spelling; `at` of a word is its place here. */
  key: string;
  cells: Cell[];
};

export type Paper = {
  sheet: Sheet;
  passages: Passage[];
  passageOf: Map<Cell, Passage>;
  /** Width and height of each page; none where the places are made up. */
  sizes: Map<number, { width: number; height: number }>;
};

/** Books aren't papers about property, and the rules take longer with every page. */
const mostPages = 60;
const longestText = 200_000;
/** Rules look at a whole passage for each of its values. */
const longestPassage = 4000;

export function layOutPaper({ text, pages, format = 'text' }: ReadPaper): Paper {
  const hasPlaces = pages.some(({ words }) => words.length > 0);
  const sheet = layOut(hasPlaces ? pages.slice(0, mostPages) : typedPages(text.slice(0, longestText)));
  const passages: Passage[] = [];
  const passageOf = new Map<Cell, Passage>();
  // An office file has a paragraph in one line, however long it is.
  const isWrapped =
    hasPlaces || (format === 'text' && sheet.lines.every(({ cells }) => cells[0]!.text.length < 160));
  const edges = isWrapped ? rightEdges(sheet) : undefined;
  for (const { cells } of sheet.lines) {
    for (const [index, cell] of cells.entries()) {
      const left = cells[index - 1];
      // Beside a label a new row begins, beside a column of text it goes on.
      const beginsRow = left
        ? left.text.length < 40 && passageOf.get(left)!.cells.length === 1
        : cells.length > 2;
      const above = beginsRow || !edges ? undefined : findAbove(passages, cell, edges);
      const passage = above ?? { words: [], key: '', cells: [] };
      if (!above) passages.push(passage);
      append(passage, cell);
      passageOf.set(cell, passage);
    }
  }
  return {
    sheet,
    passages,
    passageOf,
    sizes: new Map(hasPlaces ? pages.map((one) => [one.number, one]) : [])
  };
}

function append(passage: Passage, cell: Cell) {
  for (const [index, word] of cell.words.entries()) {
    const last = passage.words.at(-1);
    // "Zakup-" and "nina" of the next line are one word.
    const isBroken = index === 0 && last && /\p{Ll}-$/u.test(last.text) && /^\p{Ll}{2}/u.test(word.text);
    if (isBroken) passage.key = passage.key.slice(0, -1);
    else if (passage.key) passage.key += ' ';
    passage.words.push({ ...word, page: cell.page, at: passage.key.length });
    passage.key += plain(word.text);
  }
  passage.cells.push(cell);
}

/** How far to the right the lines reach that begin at the same place. */
function rightEdges(sheet: Sheet) {
  const edges = new Map<string, number>();
  const column = ({ page, x }: Cell) => `${page} ${Math.round(x / 8)}`;
  for (const cell of sheet.cells) {
    edges.set(column(cell), Math.max(edges.get(column(cell)) ?? 0, cell.x + cell.w));
  }
  return (cell: Cell) => edges.get(column(cell))!;
}

/** The paragraph that a line goes on with: the line above was full, and nothing new begins here. */
function findAbove(passages: Passage[], cell: Cell, edgeOf: (cell: Cell) => number) {
  for (let index = passages.length - 1; index >= Math.max(0, passages.length - 8); index--) {
    const passage = passages[index]!;
    const last = passage.cells.at(-1)!;
    if (passage.key.length > longestPassage) return;
    if (last.page !== cell.page || last.line >= cell.line || cell.y - last.y > cell.h * 2.2) continue;
    if (Math.abs(last.x - cell.x) > cell.h * 3.5) continue;
    // A title stands by itself, however full the line above it is.
    if (Math.abs(last.h - cell.h) > Math.min(last.h, cell.h) * 0.25) return;
    const first = cell.words[0]!;
    const isItem = /^(\d{1,2}[.)]|[a-z]\)|[•●▪–-]|\[|[☐☑☒□])$/.test(first.text);
    const beginsNew = isItem && /^\p{Lu}|^$/u.test(cell.words[1]?.text ?? '');
    const isLabelled =
      /^\p{Lu}[^:.,]{1,30}:/u.test(cell.text) || clauseHead.test(cell.key) || signedAt.test(cell.text);
    if (beginsNew || isLabelled || last.text.length < 28 || /^[^(]*:$/.test(last.text)) return;
    // German writes its nouns with capitals, so only an unfinished sentence tells.
    const isUnfinished =
      last.text.length > 45 && !/[.;!?]["”“)]?$/.test(last.text) && last.w > (edgeOf(last) - last.x) * 0.7;
    const goesOn = isUnfinished || /^\p{Ll}/u.test(first.text);
    const isFull = last.x + last.w + first.w + first.h * 0.5 > edgeOf(last) - first.h;
    return goesOn || isFull ? passage : undefined;
  }
}

/** "Beograd, 1. 3. 2026." closes a paper. */
const signedAt =
  /^(?:V |U )?\p{Lu}[\p{L} ]{2,25},? (?:dana |dne |am |den )?\d{1,2}\. ?(?:\d{1,2}\.|\p{L}+) ?\d{4}/u;
const clauseHead = /^(§ ?\d|(clan|clen|article|artikel|section|clause|abschnitt) [\divx]+|\d{1,2}\. clen)/;

/** A text as if it were typed: its lines below each other, its columns side by side. */
function typedPages(text: string) {
  const lines = text.split(/\r?\n|\f/).flatMap((line) => inPieces(line.split('\t')));
  const widest = Math.min(500, Math.max(...lines.flat().map(({ length }) => length)));
  const words = lines.flatMap((cells, row) => {
    let x = 0;
    return cells.flatMap((cell, column) => {
      x = Math.max(x + 20, column * (widest + 10) * 5);
      return cell
        .split(/\s+/)
        .filter(Boolean)
        .map((word): Word => {
          const place = { text: word, x, y: row * 14, w: word.length * 5, h: 10 };
          x += place.w + 4;
          return place;
        });
    });
  });
  return [{ number: 0, height: lines.length * 14, words }];
}

/** Some programs write a whole text into one line. */
const inPieces = (cells: string[]) =>
  cells.every(({ length }) => length < longestPassage)
    ? [cells]
    : cells
        .flatMap(
          (cell) => cell.match(new RegExp(`.{1,${longestPassage}}(?:\\s|$)|.{${longestPassage}}`, 'g')) ?? []
        )
        .map((piece) => [piece]);

/** "Miete inkl. USt" */
const shortened = /^\(?(in[ck]l|ex[ck]l|zzgl|abzgl|bzgl|odn|resp|approx)\.$/i;

/** Where the sentence begins and ends in which something stands. */
export function sentenceAt({ words, key }: Passage, from: number, to: number) {
  let [begin, end] = [0, key.length];
  for (const [index, { text, at }] of words.entries()) {
    const next = words[index + 1];
    // The value itself can be the last word.
    if (at < to && at + text.length >= to && /[.;]$/.test(text) && /^\p{Lu}\p{Ll}/u.test(next?.text ?? '')) {
      end = next!.at;
      break;
    }
    if (
      !next ||
      shortened.test(text) ||
      !/(\p{L}{4,}|\d{4}|[)"”“€]|\b(?:EUR|RSD|GBP|USD|CHF|DDV|PDV|VAT|USt))[.;]["”“)]?$/u.test(text) ||
      !/^["„“(]?[\p{Lu}\d]/u.test(next.text)
    )
      continue;
    if (next.at <= from) begin = next.at;
    else if (at >= to) {
      end = next.at;
      break;
    }
  }
  return { begin, end };
}

export const wordsBetween = ({ words }: Passage, from: number, to: number) =>
  words.filter(({ at, text }, index) => at < to && (words[index + 1]?.at ?? at + text.length + 1) > from + 1);

export function leftOf({ lines }: Sheet, cell: Cell): Cell | undefined {
  const { cells } = lines[cell.line]!;
  // What a scanner saw as a dot is no label.
  return cells.slice(0, cells.indexOf(cell)).findLast(({ key }) => /[a-z\d]/.test(key));
}
