import { currencyIn, readAmount, sumsIn, usualDecimalMark } from '../reading/amounts.ts';
import { findFacts, type Around, type Fact, type Found, type Speech, type Told } from './facts.ts';
import { labelAfter, rentLabels } from './labels.ts';
import { leftOf, type Paper, type Passage } from './paper.ts';

export type Money = { amount: number; currency: string };

export function findSums(paper: Paper): Fact<Money>[] {
  const text = paper.sheet.cells.map(({ key }) => key).join('\n');
  const mark = usualDecimalMark(text);
  const usual = currencyIn(Array.from(sumsIn(text, mark)).find(({ currency }) => currency)?.text ?? '');
  return findFacts(paper, sumSpeech, (passage) => {
    const found = Array.from(sumsIn(passage.key, mark)).flatMap(({ value, currency = usual, index, text }) =>
      currency ? [{ value: { amount: value, currency }, from: index, to: index + text.trimEnd().length }] : []
    );
    found.push(...sumsWithWords(passage, mark));
    return { found: found.length ? found : bareSum(paper, passage, mark, usual) };
  });
}

/** "430 (četiristo trideset) evra" */
const sumsWithWords = ({ key }: Passage, mark?: string): Found<Money>[] =>
  Array.from(key.matchAll(/(?<![\d.,/-])(\d[\d.,]*) \([a-z -]+\) ([a-z€$£]+)/g)).flatMap(
    ({ index, 0: text, 1: number, 2: unit }) => {
      const [amount, currency] = [readAmount(number!, mark), currencyIn(unit!)];
      return amount && currency && !/[.,]\d\d$/.test(number!)
        ? [{ value: { amount, currency }, from: index, to: index + text.length }]
        : [];
    }
  );

/** In a table the currency can stand in the label: "Rent (EUR)", "1480". */
function bareSum({ sheet }: Paper, { key, cells }: Passage, mark?: string, usual?: string): Found<Money>[] {
  if (!/^\d[\d.,' ]*(,[-–]+)?$/.test(key)) return [];
  const label = leftOf(sheet, cells[0]!);
  const currency = label && (currencyIn(label.text) ?? usual);
  const value = readAmount(key.replace(/,[-–]+$/, ''), mark);
  return currency && value ? [{ value: { amount: value, currency }, from: 0, to: key.length }] : [];
}

/** "Without VAT" and "three monthly rents" say nothing about the sum that follows them. */
const asides = new RegExp(
  [
    String.raw`\(?(?:bez|brez|ohne|exkl\S*|excl\S*|exclusive of|plus|zzgl\S*|zuzuglich|uvecan\S* za|net of|without|before|inkl\S*|incl\S*|including|sa|z|mit|und) (?:[a-z]+ ){0,2}(?:pdv\S*|ddv\S*|vat|ust\S*|mwst\S*|umsatzsteuer|mehrwertsteuer|tax|betriebskosten|troskov\S*|depozit\S*)\)?`,
    String.raw`(?:jedn|dv|tri|cetiri|one|two|three|four|six|ein|zwei|drei|vier|en|dveh|treh|stirih|\d)[a-z]* ?(?:\(\w+\) )?(?:prosecn\S* |bruto |brutto|netto)?(?:monat\S* |mesec\S* |months?\S* |mjesecn\S* )?(?:zakupnin|najemnin|najamnin|kirij|rent|bruttomonatsmiet|nettomonatsmiet|monatsmiet|kaltmiet|miet)[a-z]*`
  ].join('|'),
  'g'
);

/** "Increased from 1,150 to 1,290" */
const changedFrom = /\b(?:from|sa?|von|z|iz)\W*(?:eur|iznosa|€)?\W*$/;
const changedTo = /^[^a-z\d]*(?:eur\S*|din\S*|rsd|evr\S*)?\W*(?:na|auf|to)\b/;

const sumSpeech: Speech = {
  labels: rentLabels,
  asides,
  // "450 EUR na ime depozita"
  byPhrase: ({ after }: Around): Told | undefined => {
    const next = labelAfter(rentLabels, after);
    const isPaidAs =
      next?.meaning === 'deposit' && /\b(na ime|kao|as|als|kot|za|fur|for)\b/.test(after.slice(0, next.from));
    return isPaidAs ? { meaning: 'deposit', trust: 0.93 } : undefined;
  },
  byBareWord: () => undefined,
  isReplaced: (before, after) => changedFrom.test(before) && changedTo.test(after),
  changes: 'rent'
};
