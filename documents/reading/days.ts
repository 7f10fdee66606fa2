import { foldLetters } from '#domain/search-text.ts';

/** How the names of the months begin, in the languages of Europe that write Latin letters. */
const months = [
  /^(jan|gen|ene|sij)/,
  /^(feb|fev|velj)/,
  /^(mar|maa|mrz|ozu)/,
  /^(apr|avr|abr|tra)/,
  /^(maj|may|mai|mei|mag|svi)/,
  /^(jun|juin|giu|lip)/,
  /^(jul|juil|lug|srp)/,
  /^(avg|aug|ago|aou|kol)/,
  /^(sep|set|ruj)/,
  /^(okt|oct|ott|list)/,
  /^(nov|stu)/,
  /^(dec|dez|dic|pro)/
];

/** A day in figures, for rules that look for one among other words. */
export const dayInFigures = String.raw`(?<![\d.])(?<year>\d{4})(?<mark>[-./]) ?(?<month>\d{1,2})\k<mark> ?(?<day>\d{1,2})(?!\d)|(?<!\d)(?<first>\d{1,2}) ?(?<sign>[-./]) ?(?<second>\d{1,2}) ?\k<sign> ?(?<end>\d{4}(?!\d)|\d{2}\b)`;
const dayInWords = String.raw`\b(?:(?<date>\d{1,2})(?:st|nd|rd|th)?[.\s-]{1,3}(?:(?:day )?of )?(?<name>[a-z]{3,10})\.?|(?<nameFirst>[a-z]{3,10})\.?\s{1,3}(?<dateBehind>\d{1,2})(?:st|nd|rd|th)?)\s?[,.\s-]\s?(?<inYear>\d{4})\b`;
const inWords = new RegExp(dayInWords);
const inAnyForm = new RegExp(`${dayInFigures}|${dayInWords}`, 'g');

type WrittenDay = { day: string; index: number; text: string };

/**
 * The days that a text in plain spelling names, in their order. Dates with slashes put the month first in some
 * countries.
 */
export function* daysIn(text: string, isMonthFirst = false): Generator<WrittenDay> {
  for (const match of text.matchAll(inAnyForm)) {
    const day = readMatch(match, isMonthFirst);
    if (day) yield { day, index: match.index, text: match[0] };
  }
}

/** The first day of a text, however its letters are written; empty without one. */
export const readDay = (text: string, isMonthFirst = false) =>
  daysIn(foldLetters(text), isMonthFirst).next().value?.day ?? '';

/** Whether a text is a date and nothing else, or begins with one in words. */
export const isDay = (text: string) =>
  /^(\d{4}([-./])\d\d?\2\d\d?|\d\d?([./-])\d\d?\3\d{4})\.?$/.test(text) ||
  inWords.exec(foldLetters(text))?.index === 0;

/** One day above 12 tells in which order a paper with slashes has them. */
export function hasMonthFirst(texts: string[]) {
  const slashed = texts.flatMap((text) => [...text.matchAll(/\b(\d{1,2})\/(\d{1,2})\/\d{2}/g)]);
  return (
    slashed.some(([, , second]) => Number(second) > 12) && !slashed.some(([, first]) => Number(first) > 12)
  );
}

function readMatch({ groups = {} }: RegExpMatchArray, isMonthFirst: boolean) {
  const { year, month, day, first, sign, second, end, date, name, nameFirst, dateBehind, inYear } = groups;
  if (year) return dayOf(year, month, day);
  if (end) return isMonthFirst && sign === '/' ? dayOf(end, first, second) : dayOf(end, second, first);
  const named = months.findIndex((begin) => begin.test((name ?? nameFirst)!)) + 1;
  return dayOf(inYear, named, date ?? dateBehind);
}

function dayOf(...parts: (string | number | undefined)[]) {
  const [year, month, day] = parts.map(Number) as [number, number, number];
  const date = new Date(Date.UTC(year < 100 ? 2000 + year : year, month - 1, day));
  return month > 0 && date.getUTCMonth() === month - 1 ? date.toISOString().slice(0, 10) : undefined;
}
