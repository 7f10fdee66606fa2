import type { Database } from '../core/database.ts';
import { vocabularyOf, wordsOf } from './vocabulary.ts';
import { companyNumberOf } from './workspaces.ts';

/** In the index each company has words of its own ("0007ugovor"): nobody pays for, or finds, what others have. */
const ownWords = (id: number, words: string) =>
  words.replace(/^(?=.)| /g, `$&${companyNumberOf(id).toString(36).padStart(4, '0')}`);

/** "UgovorZakup-0002345" is found by "zakup" and by "2345", too. */
function nameWords(name: string) {
  const apart = name
    .replace(/\p{Ll}(?=\p{Lu})|\p{L}(?=\d)|\d(?=\p{L})/gu, '$& ')
    .replace(/(?<!\d)0+(?=\d)/g, '');
  return [...new Set([name, apart])].flatMap(wordsOf);
}

type Indexed = { name: string; text: string | null; words: string | null };

/** The index keeps no text, so both columns are always written anew. Searches only ask whether a word is there. */
export function indexNode(db: Database, id: number) {
  const { name, text, words } = db.one<Indexed>(
    `SELECT name, words, iif(words IS NULL, text, NULL) AS text FROM drive_nodes
     LEFT JOIN drive_texts ON node_id = id WHERE id = :id`,
    { id }
  )!;
  const vocabulary = words ?? vocabularyOf(text ?? '');
  if (text) db.run('UPDATE drive_texts SET words = :vocabulary WHERE node_id = :id', { id, vocabulary });
  db.run('DELETE FROM drive_index WHERE rowid = :id', { id });
  db.run('INSERT INTO drive_index (rowid, name, text) VALUES (:id, :name, :text)', {
    id,
    name: ownWords(id, nameWords(name).join(' ')),
    text: ownWords(id, vocabulary)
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
      const [first = '', ...others] = [word, ...new Set(forms)].map(
        (form) => `"${ownWords(companyId, form)}"`
      );
      return `(${[word.length < 3 ? first : `${first}*`, ...others].join(' OR ')})`;
    })
    .join(' AND ');
}
