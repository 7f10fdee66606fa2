import { overlap, plain, rightOf, type Cell, type Sheet } from '../invoices/sheet.ts';
import { labelAfter, labelBefore, type Meaning } from './labels.ts';
import { leftOf, sentenceAt, wordsBetween, type Paper, type PaperWord, type Passage } from './paper.ts';
import { isPlainlySaid, mostUnproven, type Said } from './sureness.ts';
import { hasWord, wording } from './wording.ts';

/** A date or a sum of the paper, what the words around it make of it, and how surely. */
export type Fact<Value> = {
  value: Value;
  meaning?: Meaning;
  trust: number;
  words: PaperWord[];
  before: string;
  after: string;
  said: Said;
  /** It stands near the top and has no words beside it. */
  isAlone: boolean;
};

export type Found<Value> = { value: Value; from: number; to: number };
/** `label` stands apart from the sentence of the value; `isWhole` takes in all that stands before it. */
export type Told = { meaning?: Meaning; trust: number; label?: string; isWhole?: boolean };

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
  isMoney: boolean;
  /** What an annex changes where it doesn't say so. */
  changes: Meaning;
};

/** A title such as "Aneks ugovora o zakupu". */
export const annexTitle = wording(`
  aneks*, anex*, annex*, izmen* (i dopun* )?ugovora, amendment*, addendum, supplement* agreement, (deed|memorandum|agreement) of (variation|extension|amendment), (lease|tenancy) (extension|renewal)( agreement)?, extension agreement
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
    // "Dosadašnji uslovi" above it, and beside it "Novi uslovi"
    if (isChange && isInColumnOf(paper, passage, oldColumns)) return [];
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
    const words = wordsBetween(passage, from, to);
    const { meaning, label = '' } = told;
    const next = found[index + 1];
    const hasNext = next !== undefined && next.from < end;
    const said: Said = {
      label,
      before: told.isWhole ? '' : withoutValues(passage, found.slice(0, index), begin, from),
      after: endsRow(passage, to) ? '' : passage.key.slice(to, hasNext ? next.from : end),
      names: namesIn(passage, begin, from),
      hasNext,
      around: aroundCell(paper, passage)
    };
    const isDoubtful =
      told.trust > mostUnproven &&
      meaning !== 'other' &&
      !isPlainlySaid(said, speech.labels, speech.asides, speech.isMoney);
    const trust = isDoubtful ? mostUnproven : told.trust;
    return [
      { value, meaning, trust, words, before: own.slice(-80), after: after.slice(0, 60), said, isAlone }
    ];
  });
}

const withoutValues = ({ key }: Passage, values: Found<unknown>[], begin: number, end: number) =>
  values
    .filter(({ from }) => from >= begin)
    .reduceRight(
      (text, { from, to }) => `${text.slice(0, from - begin)} ${text.slice(to - begin)}`,
      key.slice(begin, end)
    );

const namesIn = ({ words, key }: Passage, begin: number, end: number) =>
  /\b(?:der|die|das|des|dem|den|und|am)\b/.test(key.slice(begin, end))
    ? []
    : words.flatMap(({ text, at }) =>
        at > begin && at < end && /^["„“(]?\p{Lu}/u.test(text) ? (plain(text).match(/[a-z]{2,}/g) ?? []) : []
      );

/** Short lines below each other can look like one text: a new one begins with a capital. */
const endsRow = ({ cells, words }: Passage, to: number) => {
  const next = words.find(({ at }) => at >= to);
  const cell = cells.findIndex(({ words: [first] }) => first!.x === next?.x && first!.y === next.y);
  return cell > 0 && cells[cell - 1]!.text.length < 45 && /^\p{Lu}/u.test(next!.text);
};

/** The heading below which a value stands, the head of its column, and a remark to its right. */
function aroundCell({ sheet }: Paper, { cells: [cell] }: Passage) {
  const heading = sheet.lines
    .slice(Math.max(0, cell!.line - 12), cell!.line)
    .findLast(({ cells: [first, ...more] }) => more.length === 0 && isHeading(first!));
  const head =
    leftOf(sheet, cell!) && headOf(sheet, cell!, (above) => (isHeading(above) ? above.key : undefined));
  const remark = rightOf(sheet, cell!);
  return [heading?.cells[0]!.key, head, remark && !/[\d:]/.test(remark.key) && remark.key]
    .filter(Boolean)
    .join('; ');
}

const isHeading = ({ text, key }: Cell) => !/[\d:]|[.,;]$/.test(text) && key.split(' ').length < 7;

const oldColumns =
  /^(dosadasnj|trenutn|prethodn|ranij|star[aeio]\b|bilo|previous|current|existing|old\b|from\b|bisher|derzeit|alt(e|er|es)?\b|dosedanj|prej)/;

const isInColumnOf = ({ sheet }: Paper, { cells, key }: Passage, heads: RegExp) =>
  key.length < 60 && headOf(sheet, cells[0]!, (head) => heads.test(head.key) || undefined) === true;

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
    if (found)
      return {
        meaning: found.meaning,
        trust: found.between > 3 ? trust * 0.85 : trust,
        label: label.key
      };
    const bare = speech.byBareWord(key);
    return bare && { meaning: bare.meaning, trust: bare.trust * trust, label: label.key };
  };
  const left = labelLeftOf(sheet, cell);
  const told =
    read(left, 0.97) ??
    read(left && wholeLabel(sheet, left), 0.93) ??
    headOf(sheet, cell, (head) => read(head, 0.93));
  if (told || (left && /[a-z]{3}/.test(left.key))) return told;
  const caption = read(captionOf(paper, cell), 0.85);
  return caption?.meaning === 'other' ? undefined : caption;
}

/** The nearest words to the left: between them and a value others can lie, as "520 EUR" before "560 EUR". */
const labelLeftOf = ({ lines }: Sheet, cell: Cell) => {
  const before = lines[cell.line]!.cells.slice(0, lines[cell.line]!.cells.indexOf(cell));
  return (
    before.findLast(({ key }) => /[a-z]{4}/.test(key)) ?? before.findLast(({ key }) => /[a-z\d]/.test(key))
  );
};

/** A narrow column breaks its labels: "Recommended date for next" and, below it, "inspection". */
function wholeLabel({ lines }: Sheet, label: Cell): Cell | undefined {
  const [next, ...beside] = lines[label.line + 1]?.cells ?? [];
  const goesOn =
    next?.page === label.page &&
    beside.length === 0 &&
    Math.abs(next.x - label.x) < label.h * 0.6 &&
    next.y - label.y < label.h * 1.9 &&
    !/[:.]$/.test(label.text) &&
    !/\d/.test(next.key);
  return goesOn
    ? { ...label, key: `${label.key} ${next.key}`, text: `${label.text} ${next.text}` }
    : undefined;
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
