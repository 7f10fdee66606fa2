import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { packParts } from '../pack-parts.ts';
import { dropDeleted, type Parts } from '../package-relations.ts';
import { withoutBoxLines } from './box-lines.ts';
import { joinComments, partComments } from './comment-pieces.ts';
import { addLists, reserveEditorLists, type NewList } from './lists.ts';
import { emptyLostNotes } from './lost-notes.ts';
import { asShown, mergePart } from './merge-part.ts';
import { storeRelations, type NewRelation } from './new-relations.ts';
import { addIds, editedParts, nameAsUsual } from './paragraph-ids.ts';
import { Relations } from './relations.ts';
import { leaveOutNumbers } from './unnumbered.ts';
import { markHidden } from './shown-word.ts';

export type PreparedWord = {
  /** What `saveWord` needs later. */
  original: Uint8Array;
  /** What the editor opens. */
  shown: Uint8Array;
};

/** Prepares a Word file for the editor: what it can't show is marked, and every paragraph gets an id of its own. */
export function prepareWord(docx: Uint8Array): PreparedWord {
  const parts = unzipSync(docx);
  const names = nameAsUsual(parts);
  addIds(parts, names);
  reserveEditorLists(parts);
  const original = zipSync(parts, { level: 0 });
  for (const name of names) parts[name] = strToU8(markHidden(strFromU8(parts[name]!)));
  return { original, shown: zipSync(parts, { level: 0 }) };
}

/** What the editor wrote right after opening, and what it writes now; `original` is what `prepareWord` answered. */
type Edited = [
  original: Uint8Array,
  opened: Uint8Array,
  edited: Uint8Array,
  /** Those that came with pasted text. */
  lists?: NewList[],
  /** New pictures and links. */
  added?: NewRelation[],
  /** Paragraphs without the number of their style, right after opening and now. */
  unnumbered?: Record<'opened' | 'edited', string[]>
];

/**
 * The original with the user's edits. Parts without an edit stay as they are, byte for byte. Refuses to write anything other
 * than the editor shows.
 */
export const saveWord = (...document: Edited) => writeWord(mergePart, document);

/** What the editor shows, for a copy: it is never refused, but may lack what only the original knows. */
export const copyWord = (...document: Edited) =>
  writeWord((versions) => {
    try {
      return mergePart(versions);
    } catch {
      return asShown(versions);
    }
  }, document);

/** The editor misspells this attribute, and Word refuses documents with one that it doesn't know. */
const spellAsWord = (xml: string) => xml.replaceAll(/(<w:rFonts\b[^>]*? w:cs)Theme=/g, '$1theme=');

function writeWord(
  write: typeof mergePart,
  [original, opened, edited, lists = [], added = [], unnumbered]: Edited
): Uint8Array {
  const [own, before, after] = [original, opened, edited].map((file) => unzipSync(file)) as [
    Parts,
    Parts,
    Parts
  ];
  const saved = { ...own };
  const names = Object.keys(own).filter((part) => editedParts.test(part));
  storeRelations(after, names, added);
  leaveOutNumbers(before, names, unnumbered?.opened);
  leaveOutNumbers(after, names, unnumbered?.edited);
  const changed: string[] = [];
  for (const name of names) {
    if (!before[name] || !after[name]) continue;
    const relations = new Relations(name);
    const textOf = (parts: Parts) =>
      relations.nameByTarget(spellAsWord(withoutBoxLines(strFromU8(parts[name]!))), parts);
    const versions = { original: partComments(textOf(own)), opened: textOf(before), edited: textOf(after) };
    if (versions.opened === versions.edited) continue;
    const merged = joinComments(write(versions), versions);
    saved[name] = strToU8(relations.nameById(merged, saved));
    changed.push(name);
  }
  if (changed.length) {
    addIds(saved, changed);
    addLists(saved, lists);
    emptyLostNotes(saved, own);
    dropDeleted(saved, own, 'word/document.xml');
  }
  return packParts(saved);
}
