import data from '#domain/towns.json' with { type: 'json' };
import { cyrillicToLatin } from '#domain/transliteration.ts';
import { plain } from '../invoices/sheet.ts';

/** "u Šumadijskoj 14" is "Šumadijska 14", and "na Trgu Republike 3" is "Trg Republike 3". */
export const inNominative = (line: string) =>
  cyrillicToLatin(line)
    .replace(/^(Bulevar|Trg|Kej)u(?= )/, '$1')
    .replace(/(?<=\p{L}{3})oj(?=,? (?:\d|bb|b\.b))/u, 'a');

/** Countries whose languages decline towns. Of two that share a stem the larger one counts. */
const countries = ['RS', 'SI', 'BA', 'HR', 'ME'] as const;

/** "Šabac" and "Šapcu", "Palanka" and "Palanci", "Koper" and "Kopru" are the same to it. */
const stemOf = (town: string) =>
  plain(town)
    .split(/\s+/)
    .map((word) =>
      word
        // "Doboj" ends so by itself.
        .replace(/(?<=..)(?:[ai]ma|[ai]h|[eio]m|(?<!b)oj|[aeiou]+)$/, '')
        .replace(/(?<=.[^aeiou])[ae](?=(?:c|k|r|nj)$)/, '')
        .replace(/pc$/, 'bc')
        .replace(/c$/, 'k')
        .replace(/z$/, 'g')
    )
    .join(' ');
const towns = new Map<string, string>();
for (const country of countries)
  for (const entry of data.towns[country].split(';')) {
    const name = entry.split(',', 1)[0]!;
    const stem = stemOf(name);
    if (!towns.has(stem)) towns.set(stem, name);
  }

/** "u Kragujevcu" is in Kragujevac. A town that nobody knows stays as it is written. */
export const townInNominative = (town: string) => towns.get(stemOf(town)) ?? cyrillicToLatin(town);

const known = new Set(
  Object.values(data.towns).flatMap((list) => list.split(';').map((entry) => plain(entry.split(',', 1)[0]!)))
);
export const isTown = (text: string) => known.has(plain(text));
