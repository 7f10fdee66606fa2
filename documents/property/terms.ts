import { otherMatters } from './dates.ts';
import type { Fact } from './facts.ts';
import { hasWord } from './wording.ts';

/** How numbers begin, from one on; "jedanaest" is eleven, and "jednu" one. */
const numbers = [
  /^(jed|en|one|ein)/,
  /^(dv|two|zwei)/,
  /^(tri|tre|three|drei)/,
  /^(cet|stir|four|vier)/,
  /^(pet|five|funf)/,
  /^(sest|six|sechs)/,
  /^(sed|seven|sieb)/,
  /^(osam|osem|eight|acht)/,
  /^(devet|nine|neun)/,
  /^(deset|ten$|zehn)/,
  /^(jedanaest|enajst|eleven|elf)/,
  /^(dvana|twelve|zwolf)/
];
const length = String.raw`(?<![a-z\d.,])(?:(?<count>\d{1,3}|[a-z]+)(?: \(\w+\))? )?(?:(?<years>godin[aeu]|years?|jahr(?:en?)?|let[oai]?|letih)|(?<months>mesec[a-z]*|months?|monate?n?))\b`;
/** "Twelve months beginning on and including", "godinu dana, počev od" */
const until = new RegExp(
  String.raw`${length}(?: dana)?\W+(?:(?:and|on|including|commencing|beginning|starting|with effect|pocev(?:si)?|pocinjuci|racunajuci|steto|beginnend|gerechnet|dem|dana|dne) )*(?:from|od|ab|vom|on|including|dem|dana|dne)(?: (?:and including|the|dem|dana|dne))?\W*$`
);
/** "Od 1. 2. 2026. na 12 meseci" */
const behind = new RegExp(
  String.raw`^[^a-z\d]*(?:godine\W+)?(?:na (?:period |rok |vreme )?(?:od )?|for (?:a (?:term|period) of )?|fur (?:die dauer von )?|auf (?:die dauer von )?|za (?:dobo |obdobje )?)${length}`
);

/** "Godinu dana" and "for a year" need no number. */
const isOne = /(?:godin[aeu]|year|jahr|let[oa]|mesec|month|monat)$/;

/**
 * A term that is told by its length and its first day: "12 months from 1 June 2026". A lease ends on the day before, a
 * policy as that day begins.
 */
export function findTerm(dates: Fact<string>[], isLease: boolean) {
  for (const { value: start, meaning, words, before, after } of dates) {
    const told = until.exec(before) ?? behind.exec(after);
    const isOther = meaning === 'other' || meaning === 'end' || hasWord(otherMatters, `${before} ${after}`);
    if (!told || isOther) continue;
    const { count = '', years, months } = told.groups!;
    const named = numbers.findLastIndex((number) => number.test(count)) + 1;
    const length = Number(count) || named || Number(isOne.test((years ?? months)!));
    if (length) return { start, end: dayLater(start, length * (years ? 12 : 1), isLease), words };
  }
}

function dayLater(day: string, months: number, isDayBefore: boolean) {
  const [year, month, date] = day.split('-').map(Number) as [number, number, number];
  const last = new Date(Date.UTC(year, month - 1 + months + 1, 0)).getUTCDate();
  const end = new Date(Date.UTC(year, month - 1 + months, Math.min(date - Number(isDayBefore), last)));
  return end.toISOString().slice(0, 10);
}
