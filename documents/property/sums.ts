/*
 * Finds the sums of money in a paper and tells which of them are the monthly rent, a deposit or
 * something else. Amounts with a currency, amounts spelled out in brackets and bare numbers in
 * tables become candidates, and findFacts gives them a meaning by the rules in sumSpeech. The
 * rents among them are then weighed by the words around them. A rent whose surroundings don't
 * plainly say that it is monthly stays below the trust at which a value counts without a person.
 */
import { currencyIn, readAmount, sumsIn, usualDecimalMark } from '../reading/amounts.ts';
import { findFacts, type Around, type Fact, type Found, type Speech, type Told } from './facts.ts';
import { labelAfter, rentLabels } from './labels.ts';
import { leftOf, type Paper, type Passage } from './paper.ts';
import { mostUnproven } from './sureness.ts';

export type Money = { amount: number; currency: string };

export function findSums(paper: Paper): Fact<Money>[] {
  const text = paper.sheet.cells.map(({ key }) => key).join('\n');
  // The decimal mark is settled once from the whole paper, so that each passage reads its numbers
  // in the same way.
  const mark = usualDecimalMark(text);
  // The first sum that names a currency lends it to those that name none; if no currency can be
  // had either way, the sum is dropped.
  const usual = currencyIn(Array.from(sumsIn(text, mark)).find(({ currency }) => currency)?.text ?? '');
  const facts = findFacts(paper, sumSpeech, (passage) => {
    const found = Array.from(sumsIn(passage.key, mark)).flatMap(({ value, currency = usual, index, text }) =>
      currency ? [{ value: { amount: value, currency }, from: index, to: index + text.trimEnd().length }] : []
    );
    found.push(...sumsWithWords(passage, mark));
    // Bare numbers are tried only where a passage has no other sum.
    return { found: found.length ? found : bareSum(paper, passage, mark, usual) };
  });
  // Weighing comes first, as it can turn a sum into a rent and lift it to 0.88; the cap then
  // brings that back to 0.85 if a yearly or weekly word stands nearby.
  return facts
    .map(weighRent)
    .map((fact) =>
      fact.meaning === 'rent' && !isEachMonth(fact)
        ? { ...fact, trust: Math.min(mostUnproven, fact.trust) }
        : fact
    );
}

/**
 * The first case that fits decides, so their order matters: "600 EUR monthly for the period …" is
 * held at 0.8 before the monthly case could raise it to 0.88.
 */
function weighRent(fact: Fact<Money>): Fact<Money> {
  if (fact.meaning === 'rent' && isOfOtherPeriod(fact)) return { ...fact, trust: Math.min(0.6, fact.trust) };
  // "4,20 EUR po m2, odnosno ukupno 3.360,00 EUR mesečno"
  if (fact.meaning === 'other' && areaAndTotal.test(fact.before) && perMonth.test(fact.after))
    return { ...fact, meaning: 'rent', trust: 0.85 };
  if (fact.meaning === 'rent' && forATime.test(fact.after))
    return { ...fact, trust: Math.min(0.8, fact.trust) };
  // "600 EUR mesečno za lokal 1, 850 EUR mesečno za lokal 2": neither is the rent.
  if (fact.meaning === 'rent' && perMonth.test(fact.after))
    return { ...fact, trust: Math.max(0.88, fact.trust) };
  // Only a sum without a meaning becomes a rent here; one already marked "other", such as the
  // factor in "2 x 450 EUR", stays so.
  return !fact.meaning && perMonth.test(fact.after) ? { ...fact, meaning: 'rent', trust: 0.85 } : fact;
}

/** Nobody reckons here: a rent is what is paid each month, and only a paper that says so is sure of it. */
const isEachMonth = ({ said: { label, before, after, around } }: Fact<Money>) => {
  // The semicolons keep a phrase from forming across two parts, such as "per" ending one and
  // "month" beginning the next.
  const text = [label, before, after, around].join('; ');
  return eachMonth.test(text) && !otherPeriod.test(text);
};

const areaAndTotal = /(?:m2|m²|qm|sqm|kvm)\b.*\b(?:ukupn\S*|total|gesamt|insgesamt|zusammen|skupaj)\W*$/;
const forATime =
  /^(?:[^a-z]*[a-z]+){0,3}[^a-z]*\b(?:for the period|u periodu|za period|privremeno|temporar\S*|fur (?:die|den) (?:zeit|zeitraum|dauer)|v obdobju|zacasno)\b/;

/** "£425 per week", "jährlich € 8.280": a rent is what is paid each month, and nobody reckons here. */
const isOfOtherPeriod = ({ before, after }: Fact<Money>) =>
  !perMonth.test(after) &&
  (otherPeriodBehind.test(after) || (otherPeriod.test(before) && !/mesec|month|monat/.test(before)));

/** "430 (četiristo trideset) evra" */
const sumsWithWords = ({ key }: Passage, mark?: string): Found<Money>[] =>
  Array.from(key.matchAll(/(?<![\d.,/-])(\d[\d.,]*) \([a-z -]+\) ([a-z€$£]+)/g)).flatMap(
    ({ index, 0: text, 1: number, 2: unit }) => {
      // "430 (cetiristo trideset) evra" gives 430 and the currency of "evra". A zero, an unknown
      // unit or a number with two decimals, as "430,00", gives nothing.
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
  // The label's own currency goes before the paper's usual one. Without a label to the left, a
  // bare number is no sum, even where the usual currency is known.
  const currency = label && (currencyIn(label.text) ?? usual);
  const value = readAmount(key.replace(/,[-–]+$/, ''), mark);
  return currency && value ? [{ value: { amount: value, currency }, from: 0, to: key.length }] : [];
}

/** "Without VAT" and "three monthly rents" say nothing about the sum that follows them. */
const asides = new RegExp(
  [
    String.raw`\(?(?:bez|brez|ohne|exkl\S*|excl\S*|exclusive of|plus|zzgl\S*|zuzuglich|uvecan\S* za|net of|without|before|inkl\S*|incl\S*|including|sa|z|mit|und) (?:[a-z]+ ){0,2}(?:pdv\S*|ddv\S*|vat|ust\S*|mwst\S*|umsatzsteuer|mehrwertsteuer|tax|betriebskosten|troskov\S*|depozit\S*)\)?`,
    String.raw`(?:jedn|dv|tri|cetiri|one|two|three|four|six|ein|zwei|drei|vier|en|dveh|treh|stirih|(?<![\d.,])\d)[a-z]* ?(?:\(\w+\) )?(?:prosecn\S* |bruto |brutto|netto)?(?:monat\S* |mesec\S* |months?\S* |mjesecn\S* )?(?:zakupnin|najemnin|najamnin|kirij|rent|bruttomonatsmiet|nettomonatsmiet|monatsmiet|kaltmiet|miet)[a-z]*`
  ].join('|'),
  'g'
);

/** "Increased from 1,150 to 1,290" */
const changedFrom = /\b(?:from|sa?|von|z|iz)\W*(?:eur|iznosa|€)?\W*$/;
const changedTo =
  /^[^a-z\d]*(?:eur\S*|din\S*|rsd|evr\S*)?\W*(?:(?:se )?(?:poveca\S*|uveca\S*|smanj\S*|menja|zvis\S*|zniz\S*) )?(?:na|auf|to)\b/;

/** "600 EUR mesečno", where nothing says what else it is. */
const perMonth =
  /^[^a-z\d]*(?:(?:neto|netto|net|bruto|brutto)\W+)?(?:mesecn\S*|mjesecn\S*|na mesec|monatlich|(?:pro|im|je) monat|monthly|per (?:calendar )?month|p\.? ?c\.? ?m\b|a month)/;

/**
 * The outer group must stay, since both patterns below put a prefix before it that has to hold for
 * each alternative.
 */
const otherPeriods = String.raw`(?:godisnj\S*|polugodisnj\S*|kvartal\S*|tromesecn\S*|nedeljn\S*|dnevn\S*|annual\S*|yearly|quarterly|weekly|daily|per (?:year|annum|quarter|week|day|night)|p\.? ?[aw]\b|(?:viertel|halb)?jahrlich\S*|jahres\S*|wochentlich\S*|taglich\S*|(?:pro|im|je) (?:jahr|quartal|woche|tag)|letn[aeio]\b|na leto|cetrtletn\S*|tedensk\S*|dnevno)`;
/** By law, an Austrian "Hauptmietzins" is that of a month. */
const eachMonth =
  /\b(?:mj?esecn\S*|(?:na|po|svak\S*|u|v|vsak\S*) mesec\S*|monthly|(?:per|an?|each|every|the)(?: calendar)? month|p\.? ?c\.? ?m|monatlich\S*|(?:pro|im|je|jeden|jedes|eines) monate?s?|monats(?:miet|zins)\S*|hauptmietzins\S*)\b/;
const otherPeriod = new RegExp(`\\b${otherPeriods}`);
const otherPeriodBehind = new RegExp(`^[^a-z\\d]*${otherPeriods}`);

const sumSpeech: Speech = {
  labels: rentLabels,
  asides,
  // "450 EUR na ime depozita"
  byPhrase: ({ own, after }: Around): Told | undefined => {
    // "2 x 450 EUR = 900 EUR"
    if (/\d ?(?:[x×*]|puta|mal|times|krat)\W*(?:eur|€|£|rsd)?\W*$/.test(own))
      return { meaning: 'other', trust: 1 };
    const next = labelAfter(rentLabels, after);
    // "450 EUR na ime depozita" has "na ime" between sum and label. Without such a link, the
    // deposit named behind may belong to the next sum.
    const isPaidAs =
      next?.meaning === 'deposit' && /\b(na ime|kao|as|als|kot|za|fur|for)\b/.test(after.slice(0, next.from));
    return isPaidAs ? { meaning: 'deposit', trust: 0.93 } : undefined;
  },
  byBareWord: () => undefined,
  // Both sides must agree: in "from 1,150 to 1,290" the first sum has "from" before it and "to"
  // behind it, so 1,150 is the replaced one.
  isReplaced: (before, after) => changedFrom.test(before) && changedTo.test(after),
  isMoney: true,
  changes: 'rent'
};
