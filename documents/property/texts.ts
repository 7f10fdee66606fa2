import { linesBelow, overlap, plain, restOf, rightOf, type Cell } from '../invoices/sheet.ts';
import type { Word } from '../reading/lines.ts';
import { dateLabels, labelBefore } from './labels.ts';
import { leftOf, type Paper, type PaperWord } from './paper.ts';
import { wording } from './wording.ts';

/** Words behind a label, and how surely they are its value. */
export type Behind = { words: PaperWord[]; trust: number };

/** What stands behind, beside or below a label, the likeliest first. */
export function* behindLabel({ sheet }: Paper, cell: Cell, end: number): Generator<Behind> {
  const inPage = (words: Word[]) => words.map((word) => ({ ...word, page: cell.page, at: 0 }));
  const rest = restOf(cell, end);
  if (rest && /[\p{L}\d]/u.test(rest.text)) {
    // Without a colon the words may still belong to the label.
    const isMarked = /[:.]\s*$/.test(cell.key.slice(0, cell.key.length - rest.key.length));
    yield { words: inPage([...rest.words, ...goingOn(sheet.lines, cell)]), trust: isMarked ? 1 : 0.8 };
  }
  let right = rightOf(sheet, cell);
  while (right && !/[\p{L}\d]/u.test(right.text)) right = rightOf(sheet, right);
  if (right) yield { words: inPage([...right.words, ...goingOn(sheet.lines, right)]), trust: 0.97 };
  if (rest || (right && !isHeadRow(sheet.lines[cell.line]!.cells))) return;
  for (const { cells } of linesBelow(sheet, cell, 3, 4.5)) {
    const under = cells.find((one) => overlap(cell, one) > 0);
    if (!under) continue;
    const own = inColumn(sheet.lines[cell.line]!.cells, cell, under.words);
    const isWhole = own.length === under.words.length;
    yield { words: inPage([...own, ...(isWhole ? goingOn(sheet.lines, under) : [])]), trust: 0.93 };
    return;
  }
}

/** "Zakupodavac", "Zakupac" and "Stan" beside each other are no values of one another. */
const isHeadRow = (cells: Cell[]) => cells.length > 2 && cells.every(({ text }) => !/[\d:]/.test(text));

/** What stands closely beside each other below "Vermieter" and "Mieter" belongs to one each. */
function inColumn(heads: Cell[], head: Cell, words: Word[]) {
  const at = heads.indexOf(head);
  const [from, to] = [at > 0 ? head.x - head.h / 2 : -Infinity, (heads[at + 1]?.x ?? Infinity) - head.h / 2];
  const own = words.filter(({ x }) => x >= from && x < to);
  return own.length ? own : words;
}

/** A long text goes on below, where no new label stands beside it. */
function goingOn(lines: Paper['sheet']['lines'], cell: Cell): Word[] {
  const words: Word[] = [];
  let last = cell;
  for (const { page, cells } of lines.slice(cell.line + 1, cell.line + 5)) {
    const [next] = cells;
    const isSameColumn =
      Math.abs(next!.x - last.x) < next!.h * 0.6 && leftOf({ lines, cells: [] }, next!) === undefined;
    const isClose =
      page === cell.page && next!.y - last.y < last.h * 1.9 && Math.abs(next!.h - last.h) < last.h * 0.2;
    const isOpen = /[,;–-]$|\b(i|and|und|in|te|sa|of|od|von)$/.test(last.key) || /^\p{Ll}/u.test(next!.text);
    if (!isSameColumn || !isClose || !isOpen || last.text.length < 12 || next!.text.includes(':')) break;
    words.push(...next!.words);
    last = next!;
  }
  return words;
}

export const spacedText = (words: Word[]) => words.map(({ text }) => text).join(' ');

/** Labels of the next value, where two stand in one line: "12345 Datum: …". */
export function untilNextLabel(words: PaperWord[]) {
  const next = words.findIndex(({ text }, index) => index > 0 && /\p{L}:$/u.test(text));
  if (next < 0) return words;
  let from = next;
  while (from > 1 && /^\p{Ll}/u.test(words[from]!.text)) from--;
  return words.slice(0, from);
}

const numberMarks = wording(
  `broj predmeta, broj, br, no, nr, number, nummer, zahl, stevilka, st, num, oznaka, sifra, geschaftszahl, aktenzahl, bescheidzahl, gz, aktenzeichen, urbroj, az, reference, ref`
);
/** Numbers of people, accounts, plots and other papers. */
const otherNumbers = wording(`
  maticn*, pib, jmbg, telefon*, tel, fax*, racun*, ziro*, parcel*, kat*, zahtev*, kucni, postansk*, predmet*, licenc*, clan*, str, strana, listic*, primerak*, prilog*, objekt*, stan*, lokal*, prethodn*, id, pozivu, komada, spratova, zgrad*, fabr*, ser*, r, red*
  tax, vat, phone, account, plot, parcel, application, licen[cs]e, page, unit, flat, previous, floors, customer, client, agent, loan, company, registration, building
  steuer*, uid, telefon, konto, iban, grundstuck*, gst, antrag*, seite, kunden*, agentur*, vermittler*, vorherig*, top, wohnung*, firmenbuch*, befugnis*, hausnummer
  davcn*, emso, trr, vlog*, stran*, pooblastil*, stavb*, del*
`);

/** The number of a paper: behind its own label, beside its title, or behind a bare "Broj" near the top. */
export function findNumber(
  paper: Paper,
  own: string[],
  special: RegExp | undefined,
  names: (RegExp | undefined)[]
) {
  const found: Behind[] = [];
  const labels = own.filter((label) => !/^(broj|br|number|zahl|stevilka|nummer|nr|no)$/.test(label));
  const ownPattern = labels.length
    ? wording(labels.map((label) => label.replace(/[^a-z0-9 ]/g, '.')).join('\n'))
    : undefined;
  for (const cell of paper.sheet.cells.slice(0, 250)) {
    const look = (pattern: RegExp | undefined, trust: number) => {
      if (!pattern) return;
      for (const { index, 0: label } of cell.key.matchAll(pattern)) {
        const rest = /^(?:\W*(?:broj|br|no|nr|number|nummer|st|stevilka)\b)*[\s.:]*/.exec(
          cell.key.slice(index + label.length)
        )![0];
        for (const behind of behindLabel(paper, cell, index + label.length + rest.length)) {
          const words = numberIn(behind.words);
          if (!words) continue;
          found.push({ words, trust: trust * Math.max(0.95, behind.trust) });
          return;
        }
      }
    };
    look(special, 0.95);
    look(ownPattern, 0.95);
    for (const name of names) if (cell.line < 40) look(name, 0.9);
    const [bare] = cell.key.matchAll(numberMarks);
    const before = cell.key.slice(0, bare?.index);
    if (bare && before.length < 24 && before.search(otherNumbers) < 0)
      look(numberMarks, 0.92 - Math.min(0.35, cell.line / 60) - (/[a-z]{3}/.test(before) ? 0.2 : 0));
  }
  const [best, ...others] = found.sort((one, other) => other.trust - one.trust);
  if (!best) return bareNumber(paper);
  const rival = others.find(({ words }) => spacedText(words) !== spacedText(best.words));
  return rival && rival.trust > best.trust - 0.1 ? { ...best, trust: best.trust - 0.2 } : best;
}

/** Authorities often print the number of a file without a word: "350-1120/2016-II". */
function bareNumber({ sheet }: Paper): Behind | undefined {
  const cell = sheet.cells.find(
    ({ text, line, words }) =>
      line < 12 &&
      words.length === 1 &&
      /^\p{L}{0,4}-?\d+[-/]\d+[-/][\p{L}\d/-]+$/u.test(text) &&
      !/^\d+([-/])\d\d?\1\d+$/.test(text)
  );
  return cell && { words: cell.words.map((word) => ({ ...word, page: cell.page, at: 0 })), trust: 0.8 };
}

/** "POL-7719034-05", "40-118-772", "BG 1234/2025" */
function numberIn(words: PaperWord[]) {
  const first = words.findIndex(({ text }) => /[\p{L}\d]/u.test(text));
  const begin = words[first];
  if (!begin) return;
  const isPrefix = /^\p{Lu}{1,6}[.-]?$/u.test(begin.text) && /^\d/.test(words[first + 1]?.text ?? '');
  const number = words.slice(first, first + (isPrefix ? 2 : 1));
  const text = spacedText(number);
  const isNumber =
    /\d/.test(text) &&
    !/^\d{1,2}\.\d{1,2}\.(\d{4})?\.?$/.test(text) &&
    /^[\p{L}\d][\p{L}\d./ _-]*[,.;:)]?$/u.test(text);
  return isNumber ? number : undefined;
}

/** The head of the next column */
function isLabel(text: string) {
  const found = labelBefore(dateLabels, text);
  return found?.from === 0 && found.to === text.length;
}

/** The text behind one of the labels with which a cell begins. */
export function findText(paper: Paper, labels: RegExp): Behind | undefined {
  const found: Behind[] = [];
  for (const cell of paper.sheet.cells) {
    const match = cell.key.matchAll(labels).next().value;
    if (match?.index !== 0) continue;
    // "Rizici koji su pokriveni: požar"
    const [marks] = /^(?: [a-z]+){0,5}:\s*|^[\s:.?–-]*/.exec(cell.key.slice(match[0].length))!;
    const behind = behindLabel(paper, cell, match[0].length + marks.length).find(
      ({ words: others }) => !isLabel(plain(spacedText(others)))
    );
    const words = behind && untilNextLabel(behind.words);
    // Running text that begins with the word speaks of something else.
    const isTold = words?.length && (behind!.trust > 0.9 || cell.key.length < 60);
    if (isTold) found.push({ words, trust: behind!.trust });
  }
  const [best, ...others] = found.sort((one, other) => other.trust - one.trust);
  const isDoubtful = others.some(
    ({ words, trust }) =>
      plain(spacedText(words)) !== plain(spacedText(best!.words)) && trust > best!.trust - 0.1
  );
  return best && { ...best, trust: isDoubtful ? best.trust - 0.2 : best.trust };
}

export const coverageLabels = wording(`
  ((osiguravajuce|osigurano|ugovoreno) )?pokri[cv]*( (rizici|opasnosti|osiguranja))?, (osigurani|pokriveni|ugovoreni|obuhvaceni) (rizici|rizik), osigurane opasnosti, predmet osiguranja i rizici, (obim|obuhvat|opseg|sirina) (pokrica|osiguranja), vrsta osiguranja, rizici, osigurava se od, sta je (osigurano|pokriveno)
  coverage( type| description|s)?, cover( type|age)?, (insured|covered) (perils|risks|events), perils( insured| covered)?, risks (insured|covered), scope of cover, type of (insurance|cover|coverage), insured against, what is (covered|insured)
  deckung(sumfang)?, versicherte (gefahren|risiken|sparten), versicherungsumfang, gedeckte gefahren, umfang (der versicherung|des versicherungsschutzes), versicherungssparte*, versicherungsschutz, was ist versichert
  kritj*, (obseg|vrsta) (kritja|zavarovanja), zavarovan* (nevarnosti|rizik[ia]), krite nevarnosti, nevarnosti
`);
