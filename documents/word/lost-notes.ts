import { strFromU8, strToU8 } from 'fflate';
import type { Parts } from '../package-relations.ts';
import { editedParts } from './paragraph-ids.ts';

const kinds = [
  ['comment', 'word/comments.xml'],
  ['footnote', 'word/footnotes.xml'],
  ['endnote', 'word/endnotes.xml']
] as const;

/**
 * With the text to which a comment or a note belonged, its own words go, too: nobody would see them there, but find
 * them in the file. Other programs want the empty ones to stay.
 */
export function emptyLostNotes(parts: Parts, before: Parts) {
  for (const [kind, part] of kinds) {
    if (!parts[part]) continue;
    const left = referencesIn(parts, kind);
    const lost = referencesIn(before, kind).filter((id) => !left.includes(id));
    if (lost.length === 0) continue;
    const whole = new RegExp(`<w:${kind}\\b[^>]*\\bw:id="([^"]*)"[^>]*>[\\s\\S]*?</w:${kind}>`, 'g');
    const text = strFromU8(parts[part]).replace(whole, (note, id: string) =>
      lost.includes(id) ? note.replace(/(<w:t\b[^>]*>)[^<]*(?=<\/w:t>)/g, '$1') : note
    );
    parts[part] = strToU8(text);
  }
}

const referencesIn = (parts: Parts, kind: string) =>
  Object.keys(parts)
    .filter((name) => editedParts.test(name))
    .flatMap((name) =>
      Array.from(
        strFromU8(parts[name]!).matchAll(new RegExp(`<w:${kind}Reference\\b[^>]*\\bw:id="([^"]*)"`, 'g')),
        ([, id]) => id!
      )
    );
