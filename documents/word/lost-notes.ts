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
  const [now, was] = [editedText(parts), editedText(before)];
  for (const [kind, part] of kinds) {
    if (!parts[part]) continue;
    const left = referencesIn(now, kind);
    const lost = referencesIn(was, kind).filter((id) => !left.includes(id));
    if (lost.length === 0) continue;
    const whole = new RegExp(`<w:${kind}\\b[^>]*\\bw:id="([^"]*)"[^>]*>[\\s\\S]*?</w:${kind}>`, 'g');
    const text = strFromU8(parts[part]).replace(whole, (note, id: string) =>
      lost.includes(id) ? note.replace(/(<w:t\b[^>]*>)[^<]*(?=<\/w:t>)/g, '$1') : note
    );
    parts[part] = strToU8(text);
  }
}

const editedText = (parts: Parts) =>
  Object.entries(parts)
    .filter(([name]) => editedParts.test(name))
    .map(([, part]) => strFromU8(part))
    .join('');

const referencesIn = (text: string, kind: string) =>
  Array.from(text.matchAll(new RegExp(`<w:${kind}Reference\\b[^>]*\\bw:id="([^"]*)"`, 'g')), ([, id]) => id!);
