import { cyrillicToLatin } from './transliteration.ts';

const plainLetters = new Map<string, string>();

/**
 * People type "cacak" or "чачак" for "Čačak", and "djuric" or "duric" for "Đurić". Letter by letter, because
 * a whole list is folded at the first key press, and normalising every text of it takes twice as long.
 */
export function foldLetters(text: string) {
  return text
    .toLowerCase()
    .replace(/[^\0-\x7f]/g, (letter) => plainLetters.get(letter) ?? learn(letter))
    .replaceAll('dj', 'd');
}

function learn(letter: string) {
  const plain = cyrillicToLatin(letter).replace('đ', 'd').normalize('NFD').replace(/\p{M}/gu, '');
  plainLetters.set(letter, plain);
  return plain;
}

/** A text as stored searches compare it: blanks count once, as do zeros, where the database stops reading. */
export function foldText(text: string) {
  return foldLetters(text)
    .replace(/[\s\0]+/g, ' ')
    .trim();
}
