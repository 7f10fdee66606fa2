import { foldLetters } from '#domain/search-text.ts';

/** "Čačak", "cacak" and "Чачак" are one word. */
export const wordsOf = (text: string) => foldLetters(text.normalize('NFC')).match(/[\p{L}\p{N}]+/gu) ?? [];

/** Nobody's book has more. */
const mostWords = 50_000;

/** The text's different words. Each is looked at once, as a book in Cyrillic has a million letters to fold. */
export function vocabularyOf(text: string) {
  const seen = new Set<string>();
  const words = new Set<string>();
  for (const written of text.normalize('NFC').match(/[\p{L}\p{M}\p{N}]+/gu) ?? []) {
    if (seen.has(written)) continue;
    seen.add(written);
    for (const word of wordsOf(written)) words.add(word);
    if (words.size >= mostWords) break;
  }
  return [...words].join(' ');
}
