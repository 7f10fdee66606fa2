import { overlap, rightOf, type Cell, type Sheet } from '../invoices/sheet.ts';
import { labelAfter, labelBefore, type Meaning } from './labels.ts';
import { leftOf, sentenceAt, wordsBetween, type Paper, type PaperWord, type Passage } from './paper.ts';
import { hasWord, wording } from './wording.ts';

/** A date or a sum of the paper, what the words around it make of it, and how surely. */
export type Fact<Value> = {
  value: Value;
  meaning?: Meaning;
  trust: number;
  words: PaperWord[];
  after: string;
  /** It stands near the top and has no words beside it. */
  isAlone: boolean;
};

export type Found<Value> = { value: Value; from: number; to: number };
export type Told = { meaning?: Meaning; trust: number };

/** The words around a value: those of its sentence before it, those since the value before it, and those behind it. */
export type Around = { sentence: string; own: string; after: string };

/** How papers speak of one sort of values. */
export type Speech = {
  labels: [Meaning, RegExp][];
  /** Words that say nothing about the value that follows them. */
  asides: RegExp;
  /** What a phrase around a value makes of it, however near another label is. */
  byPhrase: (around: Around) => Told | undefined;
  /** Words that are a label only where they stand alone. */
  byBareWord: (text: string) => Told | undefined;
  /** A value that no longer holds, which an annex quotes beside the new one. */
  isReplaced?: (before: string, after: string) => boolean;
  /** What an annex changes where it doesn't say so. */
  changes: Meaning;
};

/** A title such as "Aneks ugovora o zakupu". */
export const annexTitle = wording(`
  aneks*, anex*, annex*, izmen* (i dopun* )?ugovora, amendment*, addendum, supplement* agreement, deed of variation, lease (extension|renewal)( agreement)?
  nachtrag*, zusatzvereinbarung*, [a-z]*anderungsvereinbarung*, [a-z]*verlangerung*, dodatek*
`);

export const isAnnex = ({ sheet }: Paper) =>
  sheet.lines
    .slice(0, 12)
    .some(({ cells }) => hasWord(annexTitle, cells[0]!.key.slice(0, 40)) && cells[0]!.key.length < 90);

/** What `find` sees in each passage, with what the paper says about it. */
export function findFacts<Value>(
  paper: Paper,
  speech: Speech,
  find: (passage: Passage) => { found: Found<Value>[]; told?: (index: number) => Told | undefined }
): Fact<Value>[] {
  const changes = isAnnex(paper);
  const facts = paper.passages.flatMap((passage) => {
    const { found, told } = find(passage);
    return found.length ? explain(paper, passage, speech, found, changes, told) : [];
  });
  if (!changes) return facts;
  // An annex first tells what was agreed so far.
  return facts.map((fact, at) =>
    facts.slice(at + 1).some(({ meaning }) => meaning && meaning === fact.meaning)
      ? { ...fact, trust: fact.trust * 0.8 }
      : fact
  );
}

/** What follows a value that no longer holds; an annex quotes it beside the new one. */
const replacedAfter =
  /^[^a-z]*(?:godine[^a-z]*)?(?:(?:se )?(?:zamenjuje|menja|brise|nadomesti|spremeni|zamenja)\b|(?:is|are|shall be) (?:hereby )?(?:replaced|changed|amended|deleted|increased|reduced|extended)|wird (?:\S+ ){0,3}(?:ersetzt|geandert|durch|auf))/;
const replacedBefore =
  /\b(?:umesto|dosadasnj\S*|trenutn\S*|prethodn\S*|ranij\S*|instead of|in place of|currently|previous(?:ly)?|formerly|original(?:ly)?|existing|anstelle|anstatt|statt|bisher\S*|derzeit\S*|namesto|dosedanj\S*|prej\S*)(?: [a-z]+){0,4}\W*$/;
/** What stands between an old value and the new one. */
const replacing =
  /^[^a-z]*(?:godine[^a-z]*)?(?:(?:se )?(?:zamenjuje|menja|nadomesti|spremeni|zamenja|povecava|smanjuje|produzava)\b|(?:is|are|shall be) (?:hereby )?(?:replaced|changed|amended|increased|reduced|extended)|wird (?:durch|auf)|(?:na|auf|to|v|u)\b)[^\d]*$/;

/** Of the clauses of a printed form only those count that are ticked. */
const isBoxEmpty = (before: string) => /(\[ ?\]|☐|□|❏|❑)[^\][☐☑☒□❏❑]*$/.test(before);

function explain<Value>(
  paper: Paper,
  passage: Passage,
  speech: Speech,
  found: Found<Value>[],
  isChange: boolean,
  known?: (index: number) => Told | undefined
): Fact<Value>[] {
  let old: { meaning?: Meaning; to: number } | undefined;
  return found.flatMap(({ value, from, to }, index) => {
    const { begin, end } = sentenceAt(passage, from, to);
    const [before, after] = [passage.key.slice(begin, from), passage.key.slice(to, end)];
    if (isBoxEmpty(before)) return [];
    const own = passage.key.slice(Math.max(begin, found[index - 1]?.to ?? 0), from);
    let told = known?.(index) ?? tell(paper, passage, from, speech, { sentence: before, own, after });
    const isReplaced =
      replacedAfter.test(after) || replacedBefore.test(before) || speech.isReplaced?.(before, after);
    if (found.length > 1 && isReplaced) {
      old = { meaning: told.meaning, to };
      return [];
    }
    if (old && replacing.test(passage.key.slice(old.to, from))) {
      const isTold = old.meaning && !['issued', 'other', 'start', 'signed'].includes(old.meaning);
      if (isTold) told = { meaning: old.meaning, trust: 0.9 };
      else if (isChange) told = { meaning: speech.changes, trust: 0.8 };
    }
    const isAlone = passage.cells[0]!.line < 15 && passage.key.length - (to - from) < 10;
    return [{ value, ...told, words: wordsBetween(passage, from, to), after: after.slice(0, 60), isAlone }];
  });
}

/** The words before a value in its sentence say what it is, else those to its left, above it or below it. */
function tell(paper: Paper, passage: Passage, from: number, speech: Speech, around: Around): Told {
  const { own } = around;
  const sentence = around.sentence.replace(speech.asides, ' ');
  const after = around.after.replace(speech.asides, ' ');
  const phrase = speech.byPhrase({ sentence, own, after });
  if (phrase) return phrase;
  const label = labelBefore(speech.labels, sentence.slice(-260));
  if (label) {
    // Two values behind one label: the first is meant.
    const isShared =
      own.length < around.sentence.length && !labelBefore(speech.labels, own.replace(speech.asides, ' '));
    const trust = label.between > 9 ? 0.55 : label.between > 4 ? 0.8 : label.between > 2 ? 0.9 : 0.97;
    return { meaning: label.meaning, trust: isShared ? trust * 0.6 : trust };
  }
  const bare = speech.byBareWord(sentence);
  if (bare) return bare;
  const next = labelAfter(speech.labels, after);
  if (next && next.meaning !== 'other' && /[a-z]/.test(own)) return { meaning: next.meaning, trust: 0.85 };
  const isInTable = passage.key.length < 120 && leftOf(paper.sheet, passage.cells[0]!);
  if (!isInTable && /[a-z]{3}/.test(own.replace(/\b(godine|dana|dne|the|eur|rsd|iznosi|in)\b/g, '')))
    return { trust: 0.5 };
  return tellByNeighbours(paper, passage, from, speech) ?? { trust: 0.6 };
}

function tellByNeighbours(paper: Paper, passage: Passage, from: number, speech: Speech) {
  const { sheet } = paper;
  const word = passage.words.find(({ at, text }) => at + text.length > from)!;
  const cell = passage.cells.find(({ words }) => words.some(({ x, y }) => x === word.x && y === word.y))!;
  const read = (label: Cell | undefined, trust: number): Told | undefined => {
    if (!label || !/[a-z]{2}/.test(label.key) || label.text.length > 90) return;
    const key = label.key.replace(speech.asides, ' ');
    const phrase = speech.byPhrase({ sentence: key, own: key, after: '' });
    if (phrase?.meaning === 'other') return { meaning: 'other', trust };
    const found = labelBefore(speech.labels, key);
    if (found) return { meaning: found.meaning, trust: found.between > 3 ? trust * 0.85 : trust };
    const bare = speech.byBareWord(key);
    return bare && { meaning: bare.meaning, trust: bare.trust * trust };
  };
  const left = leftOf(sheet, cell);
  const told = read(left, 0.97) ?? headOf(sheet, cell, (head) => read(head, 0.93));
  if (told || (left && /[a-z]{3}/.test(left.key))) return told;
  const caption = read(captionOf(paper, cell), 0.85);
  return caption?.meaning === 'other' ? undefined : caption;
}

/** The head of the column in which a value stands; other values can lie between. */
function headOf<Answer>(
  { lines }: Sheet,
  cell: Cell,
  read: (label: Cell) => Answer | undefined
): Answer | undefined {
  let last = cell;
  for (let line = cell.line - 1; line >= Math.max(0, cell.line - 40); line--) {
    const above = lines[line]!.cells.find((one) => one.page === cell.page && overlap(one, cell) > 0);
    if (!above) continue;
    if (last.y - above.y > cell.h * 6) return;
    last = above;
    if (!/[a-z]{2}/.test(above.key)) continue;
    const answer = read(above);
    if (answer || above.text.length > 40 || !/\d/.test(above.key)) return answer;
  }
}

/** What is printed below the line on which a value was typed. */
function captionOf({ sheet, passageOf }: Paper, cell: Cell): Cell | undefined {
  const under = (line: number, one: Cell) =>
    sheet.lines[line]?.cells.find((below) => below.page === one.page && overlap(below, one) > 0);
  const below = under(cell.line + 1, cell);
  if (!below || below.y - cell.y > cell.h * 2.5 || /\d/.test(below.key)) return;
  // Else it is the label of what follows.
  const hasOwnValue =
    /\d/.test(rightOf(sheet, below)?.key ?? '') || /^\D{0,4}\d/.test(under(cell.line + 2, below)?.key ?? '');
  return hasOwnValue || passageOf.get(below)!.cells.length > 1 ? undefined : below;
}
