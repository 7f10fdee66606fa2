import { plain } from '../invoices/sheet.ts';

/**
 * Phrases in plain spelling as one pattern, a line or a comma between them. "*" behind a word or a group stands for any ending,
 * "~" for words that are written together, apart or with a hyphen; all else is as in regular expressions.
 */
export function wording(phrases: string) {
  const patterns = phrases
    .split(/, |\n/)
    .map((phrase) => phrase.trim())
    .filter(Boolean)
    // Of two that begin at the same word, the longer one says more.
    .sort((one, other) => other.length - one.length)
    .map((phrase) => phrase.replace(/(?<=[a-z\d)]|[^z]\])\*/g, '[a-z]*').replaceAll('~', '[ -]?'));
  return whole(patterns);
}

const whole = (patterns: string[]) =>
  new RegExp(`(?<![a-z0-9])(?:${patterns.join('|') || '(?!)'})(?![a-z0-9])`, 'g');

const escape = (text: string) => text.replace(/[.*+?^${}()|[\]\\/]/g, '\\$&');

/** Names that people have typed, a line each, also with the endings of other cases. */
export const namesPattern = (lines: string) =>
  whole(
    linesIn(lines).map((name) =>
      name
        .split(/\s+/)
        .map((word) =>
          /^[a-z]{5,}$/.test(word) ? `${word.replace(/[aeiou]+$/, '')}[a-z]{0,3}` : escape(word)
        )
        .join('[ -]')
    )
  );

/** The lines in plain spelling, without the colon that people like to copy along. */
export const linesIn = (text: string) =>
  text
    .split('\n')
    .map((line) =>
      plain(line)
        .replace(/[\s:]+$/, '')
        .trim()
    )
    .filter(Boolean);

export const hasWord = (pattern: RegExp, text: string) => text.search(pattern) >= 0;

/** How many different words of a pattern a text has. */
export const countWords = (pattern: RegExp, text: string) =>
  new Set(Array.from(text.matchAll(pattern), ([word]) => word.slice(0, 6))).size;
