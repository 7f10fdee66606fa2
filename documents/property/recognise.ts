import type { Cell } from '../invoices/sheet.ts';
import { aboutPapers, bareTitles, draftMarks, proofless } from './catalogue.ts';
import { annexTitle } from './facts.ts';
import type { Paper, Passage } from './paper.ts';
import { findSums } from './sums.ts';
import { introducesParties } from './tenant.ts';
import { kindOf, type PaperType } from './types.ts';
import { countWords, hasWord } from './wording.ts';

export type RecognisedType = { type: PaperType; confidence: number };

/** Titles stand here; what is named later is only spoken of. */
const firstLines = 60;

type Title = { type?: PaperType; score: number; isOwnName: boolean };

/**
 * What a paper is. Its title stands high, large or alone; a paper that is only spoken of stands in a sentence. Offers,
 * bills, requests and letters name other papers in their titles, and prove none.
 */
export function recogniseType(paper: Paper, types: readonly PaperType[]): RecognisedType | undefined {
  if (isDraft(paper)) return;
  const titles = findTitles(paper, types).sort((one, other) => other.score - one.score);
  const [best] = titles;
  if (!best || best.score < 1) return leaseWithoutTitle(paper, types);
  if (!best.type) return;
  const rival = titles.find(({ type }) => type !== best.type);
  const words = countWords(kindOf(best.type)?.speaks ?? /(?!)/g, textOf(paper));
  const support = kindOf(best.type) ? Math.min(words, 3) / 3 : best.isOwnName ? 1 : 0;
  const lead = Math.min(1, best.score - (rival?.score ?? 0));
  // A title alone can be that of a folder's cover.
  const confidence = 0.45 + 0.25 * support + 0.2 * Math.min(1, best.score - 1) + 0.1 * lead;
  return { type: best.type, confidence: Math.round(Math.min(0.98, confidence) * 100) / 100 };
}

/** "NACRT – verzija 3" above the title, or "ENTWURF" across the page. */
const isDraft = ({ sheet }: Paper) =>
  sheet.lines
    .slice(0, firstLines)
    .some(
      ({ cells: [cell, ...more] }, row) =>
        more.length === 0 &&
        cell!.key.search(draftMarks) === 0 &&
        cell!.key.length < (row < 12 ? 45 : 20) &&
        !/:|\d{4}/.test(cell!.key)
    );

/** "Ugovor br. 5", or a title that a scanner garbled. */
function leaseWithoutTitle(paper: Paper, types: readonly PaperType[]): RecognisedType | undefined {
  const lease = types.find(({ catalogueKey }) => catalogueKey === 'lease');
  const isLease =
    lease && introducesParties(paper) && findSums(paper).some(({ meaning }) => meaning === 'rent');
  return isLease ? { type: lease, confidence: 0.7 } : undefined;
}

const textOf = ({ passages }: Paper) =>
  passages
    .slice(0, 400)
    .map(({ key }) => key)
    .join('\n');

function findTitles(paper: Paper, types: readonly PaperType[]): Title[] {
  const { sheet, passageOf } = paper;
  const heights = sheet.cells.map(({ h }) => h).sort((one, other) => one - other);
  const usual = heights[heights.length >> 1] ?? 1;
  const lines = sheet.lines.slice(0, firstLines);
  let wasBare = -9;
  let wasAnnex = -9;
  return lines.flatMap(({ cells }, row) => {
    // A title that is set wide falls into cells; else each column speaks for itself.
    const gap = cells.every(({ text }) => isUpper(text) || text.length < 3) ? ' ' : '\t';
    const line = { key: cells.map(({ key }) => key).join(gap) };
    if (line.key.search(bareTitles) === 0 && line.key.length < 40) wasBare = row;
    if (
      line.key
        .replace(/^(\d{1,2}\.?|[ivx]+\.?|prvi|drugi|first|second|erster|zweiter) /, '')
        .search(annexTitle) === 0 &&
      line.key.length < 80
    )
      wasAnnex = row;
    const next = lines[row + 1]?.cells;
    // A long name breaks: "Ugovor" and "o zakupu".
    const goesOn =
      next && line.key.length < 40 && next[0]!.h > cells[0]!.h * 0.6 && next[0]!.text.length < 60;
    const isDecided = row - wasBare < 8 && isGrant(passageOf.get(cells[0]!)!.key);
    const whole = `${line.key}${goesOn ? ` ${next.map(({ key }) => key).join('\t')}` : ''}`;
    // "Zapisnik broj 882/25 o kontroli …"
    const found =
      firstName(whole, types, isDecided) ?? firstName(whole.replace(ownNumber, ''), types, isDecided);
    if (!found || found.index > line.key.length) return [];
    const cell = cellAt(cells, found.index);
    const prominence =
      Math.min(1, Math.max(0, cell.h / usual - 1)) +
      (isUpper(cell.text) ? 0.5 : 0) +
      0.8 * (1 - row / firstLines) +
      0.4 * Math.min(1, found.length / line.key.length) +
      // "Bescheinigung über die Schlussabnahme"
      (found.index === 0 || cell.key.search(found.pattern) === 0 || cell.key.search(bareTitles) === 0
        ? 0.4
        : 0);
    const isSpokenOf = isInSentence(cell, passageOf.get(cell)!, found.index);
    // "Izdaje se upotrebna dozvola" below a "Rešenje".
    const isGranted = (isDecided && found.type?.catalogueKey?.endsWith('permit')) || row - wasAnnex < 3;
    if (isSpokenOf && !isGranted) return [{ ...found, score: 0.2 }];
    const isNamedBeside = spokenOf.test(line.key.slice(0, found.index)) && !hasWord(annexTitle, line.key);
    if (aboutPapers.test(line.key) || isNamedBeside)
      return [{ ...found, type: undefined, score: prominence }];
    return [{ ...found, score: isGranted ? Math.max(1.5, prominence) : prominence }];
  });
}

/** "Sporazum o otplati duga po ugovoru o zakupu" */
const spokenOf = /\b(po|prema|na osnovu|iz|under|pursuant to|gemass|laut|aus( dem)?|na podlagi)( [a-z]+)? $/;

/** "Izdaje se upotrebna dozvola", "wird die Baubewilligung erteilt" */
const isGrant = (sentence: string) =>
  /\b(izdaje se|odobrava se|dozvoljava se|daje se|se izda(je)?|izda se|se dovoli|dovoli se|is hereby (granted|issued)|hereby (grants?|issues?)|(wird|werden) .*(erteilt|bewilligt|genehmigt))\b/.test(
    sentence
  );

const ownNumber = / (broj|br|nr|no|st)\b\.? ?\S*\d\S*/;

const isUpper = (text: string) => {
  const letters = text.match(/\p{L}/gu) ?? [];
  return (
    letters.length > 3 && letters.filter((letter) => /\p{Lu}/u.test(letter)).length > letters.length * 0.75
  );
};

/** The name with which a title begins decides: "Zahtev za upotrebnu dozvolu" is a request. */
function firstName(key: string, types: readonly PaperType[], isDecided: boolean) {
  let first:
    { type?: PaperType; index: number; length: number; pattern: RegExp; isOwnName: boolean } | undefined;
  const consider = (pattern: RegExp | undefined, type: PaperType | undefined, isOwnName: boolean) => {
    const match = pattern && key.matchAll(pattern).next().value;
    if (!match) return;
    const found = { type, index: match.index, length: match[0].length, pattern, isOwnName };
    const isBetter =
      !first || found.index < first.index || (found.index === first.index && found.length > first.length);
    if (isBetter) first = found;
  };
  for (const type of types) consider(type.ownNames, type, true);
  // A decision also tells who has asked for it.
  if (!isDecided) consider(proofless, undefined, false);
  for (const type of types) consider(kindOf(type)?.names, type, false);
  return first;
}

function cellAt(cells: Cell[], index: number) {
  let end = 0;
  return cells.find(({ key }) => (end += key.length + 1) > index) ?? cells.at(-1)!;
}

function isInSentence(cell: Cell, { key, cells }: Passage, index: number) {
  if (isUpper(cell.text)) return false;
  if (/^([-•●▪–*]|\d{1,2}[.)]|\w\)) /.test(cell.text)) return true;
  const words = cell.text.split(' ');
  // A title can be followed at once by text that begins anew.
  const isHead = cells[0] === cell && words.length < 9 && !/^\p{Ll}/u.test(cells[1]?.text ?? '');
  // A line in the middle of running text, or a whole short sentence.
  return (
    (!isHead && key.length > 130) ||
    (words.length > 4 && /[.,;]$/.test(cell.text)) ||
    (index > 0 && /^\p{Ll}/u.test(cell.text))
  );
}
