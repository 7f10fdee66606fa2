import { plain } from '../invoices/sheet.ts';

/** A word as places are compared: without case, endings and what a street is called beside its name. */
export type Token = { key: string; isShort: boolean; word: number };

/** They are left out, dropped or shortened at will. */
const fillers = new Set(
  'ulica ulici ulice ulicom ul street str strasse broj br no nr number bulevar bulevaru bulevara bul blvd boulevard'.split(
    ' '
  )
);
const ordinals: Record<string, string> = {
  prvi: 'i',
  prvog: 'i',
  drugi: 'ii',
  drugog: 'ii',
  trec: 'iii',
  treceg: 'iii',
  cetvrtog: 'iv'
};
const english: Record<string, string> = { rd: 'road', ave: 'avenue', ln: 'lane' };
const shortened: [RegExp, string][] = [
  [/^(dr|drv)$/, 'drive'],
  [/^sq$/, 'square'],
  [/^c$/, 'cesta'],
  [/^pl$/, 'platz']
];

/** "Müllerstr." and "Muellerstraße", "Ružina" and "u Ružinoj", "centar" and "centra" become one. */
export function stemOf(word: string, isShort = false) {
  if (ordinals[word]) return ordinals[word];
  if (word.length < 4 || /\d/.test(word)) return word;
  const joined = word
    .replace(/([aou])e/g, '$1')
    .replace(/(?<=.{3})(strasse|stras|str)$/, '')
    .replace(isShort ? /(?<=.{4})g$/ : /(?!)/, 'gasse');
  const bare = joined.replace(
    /(?<=.{3})(ijoj|ovima|skoj|skog|skom|nog|noj|nom|[aeio]j|og|om|em|im|ih|[aeiou]+)$/,
    (ending) => (/^(sk|n)/.test(ending) ? ending.replace(/o.$/, '') : '')
  );
  return bare.replace(/([^aeiou])a([rcnkl])$/, '$1$2');
}

/** The words of a text that tell a place. `word` is the place of each in the list. */
export function tokensOf(words: readonly string[], seen = new Map<string, Omit<Token, 'word'>[]>()): Token[] {
  return words.flatMap((text, word) => {
    const known = seen.get(text) ?? partsOf(text);
    seen.set(text, known);
    return known.map((part) => ({ ...part, word }));
  });
}

function partsOf(text: string): Omit<Token, 'word'>[] {
  const isShort = /^\p{L}+\.,?$/u.test(text);
  const parts = plain(text)
    .replace(/^[^a-z\d]+|[^a-z\d]+$/g, '')
    .split(/(?<=[a-z])[-.](?=[a-z])|(?<=\d)[–](?=\d)/);
  // "b.b." is a house without a number.
  if (parts.length === 2 && parts.every((part) => part === 'b')) return [{ key: 'bb', isShort: false }];
  return parts.flatMap((part) => {
    const long =
      english[part] ?? (isShort ? (shortened.find(([short]) => short.test(part))?.[1] ?? part) : part);
    if (!long || fillers.has(long) || long === 'st') return [];
    return [{ key: stemOf(long, isShort), isShort: isShort && part.length < 5 }];
  });
}

/** A street without its number, and the number: "12", "12a", "bb". */
export function readAddress(line: string) {
  const tokens = tokensOf(line.split(/[\s,]+/).filter(Boolean)).map(({ key }) => key);
  const isNumber = (key: string) => /^\d+[a-z]?([/-]\d*[a-z]?)*$/.test(key) || key === 'bb';
  const at = tokens.findLastIndex((key, index) => index > 0 && isNumber(key));
  // "18 Mill Lane"
  if (at < 0 && isNumber(tokens[0] ?? '')) return { street: tokens.slice(1), number: tokens[0]! };
  if (at < 0) return { street: tokens, number: '' };
  const letter = /^[a-z]$/.test(tokens[at + 1] ?? '') ? tokens[at + 1]! : '';
  return { street: tokens.slice(0, at), number: tokens[at]! + letter };
}

/** How towns are called in the neighbours' languages. */
const otherNames: Record<string, string[]> = {
  beograd: ['belgrade', 'belgrad'],
  'novi sad': ['neusatz', 'n. sad'],
  wien: ['vienna', 'bec', 'dunaj'],
  graz: ['gradec'],
  ljubljana: ['laibach'],
  maribor: ['marburg'],
  zagreb: ['agram'],
  munchen: ['munich', 'minhen']
};

/** A town as it can stand among the tokens of a text. */
export function townKeys(city: string) {
  const names = [city, ...(otherNames[plain(city).trim()] ?? [])];
  return names.map((name) =>
    tokensOf(name.split(/\s+/))
      .map(({ key }) => key)
      .join(' ')
  );
}
