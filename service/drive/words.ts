import { foldLetters } from '#domain/search-text.ts';
import type { Database } from '../core/database.ts';
import { companyNumberOf } from './workspaces.ts';

/** "Čačak", "cacak" and "Чачак" are one word. */
export const wordsOf = (text: string) => foldLetters(text.normalize('NFC')).match(/[\p{L}\p{N}]+/gu) ?? [];

/** In the index each company has words of its own ("0007ugovor"): nobody pays for, or finds, what others have. */
const ownWords = (id: number, words: string[]) => {
  const company = companyNumberOf(id).toString(36).padStart(4, '0');
  return words.map((word) => company + word);
};

/** "UgovorZakup-0002345" is found by "zakup" and by "2345", too. */
function nameWords(name: string) {
  const apart = name
    .replace(/\p{Ll}(?=\p{Lu})|\p{L}(?=\d)|\d(?=\p{L})/gu, '$& ')
    .replace(/(?<!\d)0+(?=\d)/g, '');
  return [...new Set([name, apart])].flatMap(wordsOf);
}

/** Nobody's book has more; a stranger's file of as many random words would hold everybody up. */
const mostWords = 50_000;

/** The text's different words. Each is looked at once, as a book in Cyrillic has a million letters to fold. */
function vocabularyOf(text: string) {
  const seen = new Set<string>();
  const words = new Set<string>();
  for (const written of text.normalize('NFC').match(/[\p{L}\p{M}\p{N}]+/gu) ?? []) {
    if (seen.has(written)) continue;
    seen.add(written);
    for (const word of wordsOf(written)) words.add(word);
    if (words.size >= mostWords) break;
  }
  return [...words];
}

/** The index keeps no text, so both columns are always written anew. Searches only ask whether a word is there. */
export function indexNode(db: Database, id: number, name: string, text = '') {
  db.run('DELETE FROM drive_index WHERE rowid = :id', { id });
  db.run('INSERT INTO drive_index (rowid, name, text) VALUES (:id, :name, :text)', {
    id,
    name: ownWords(id, nameWords(name)).join(' '),
    text: ownWords(id, vocabularyOf(text)).join(' ')
  });
}

const endings = ['ama', 'ima', 'om', 'em', 'og', 'ih', 'im', 'a', 'e', 'i', 'o', 'u', ''];
const swapped: Record<string, string> = { k: 'c', g: 'z', h: 's', c: 'k', z: 'g', s: 'h' };

/** "ugovorima" is a form of "ugovor", "nalozi" one of "nalog". */
const withoutEnding = (word: string) => {
  const ending = endings.find((end) => word.endsWith(end) && word.length > end.length + 2) ?? '';
  return word.slice(0, word.length - ending.length);
};
const isInflected = (word: string) => word.length > 2 && !/\d/.test(word);

export function stemsOf(word: string): [string, string] {
  const stem = isInflected(word) ? withoutEnding(word) : word;
  return [stem, stem.replace(/[kghczs]$/, (letter) => swapped[letter] ?? letter)];
}

/** The beginning of a word, or its other forms. Below three letters only the whole word. */
export function matchOf(companyId: number, words: string[]) {
  return words
    .map((word) => {
      const forms = isInflected(word)
        ? stemsOf(word).flatMap((stem) => endings.map((end) => stem + end))
        : [];
      const [first = '', ...others] = ownWords(companyId, [word, ...new Set(forms)]).map(
        (form) => `"${form}"`
      );
      return `(${[word.length < 3 ? first : `${first}*`, ...others].join(' OR ')})`;
    })
    .join(' AND ');
}
