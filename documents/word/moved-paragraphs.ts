import type { Element } from '@xmldom/xmldom';
import { findKept, findPlaces, isWholeAt, placeOf, shownFrom, type Rest } from './edited-pieces.ts';
import type { Originals } from './originals.ts';
import { dropAtoms, readAtoms, removeObject, type Atom, type Atoms } from './paragraph-atoms.ts';
import { placeBehind } from './parting.ts';
import { paragraphId, type Version, type Versions } from './versions.ts';
import { childNamed, copyOf, elementsOf, insertAfter, remove } from '../xml-tree.ts';

/**
 * Where the user has parted or joined paragraphs, the original's are parted and joined first. So what the editor doesn't
 * know, such as comments and form data, moves along with its text.
 */
export function followParagraphs(versions: Versions<Version>, originals: Originals) {
  const { original, opened } = versions;
  const atomsOf = (...paragraphs: Element[]) =>
    paragraphs.flatMap((paragraph) => readAtoms(paragraph, opened.keyOf).list);

  for (const [id, shown] of [...opened.paragraphs]) {
    const [own, edited] = [original.paragraphs.get(id), versions.edited.paragraphs.get(id)];
    if (!own || !edited) continue;
    const [gone, added] = [missingBehind(shown, versions.edited), missingBehind(edited, opened)];
    if (gone.length + added.length === 0) continue;
    const text = atomsOf(edited, ...added);

    const joined = findKept(atomsOf(shown, ...gone), text);
    let from = atomsOf(shown).length;
    for (const one of gone) {
      const { length } = atomsOf(one);
      const twin = original.paragraphs.get(paragraphId(one));
      // What the editor shows nothing of can't have been deleted.
      const isKept = length === 0 || keptIn(joined, 'at', from, length);
      if (twin?.parentNode === own.parentNode && isKept) {
        originals.keepLook(twin, one, edited);
        const atoms = readAtoms(twin, opened.keyOf);
        const start = shownFrom(atoms.list, findPlaces(atoms.list, atomsOf(one), originals.isSameObject));
        dropAtoms(atoms, (_atom, at) => at < start);
        join(own, twin);
        join(shown, one);
        for (const { paragraphs } of [original, opened]) paragraphs.delete(paragraphId(one));
      }
      from += length;
    }

    if (added.length > 0) putBreaksBehind(own, atomsOf(own), atomsOf(shown), originals);
    const parted = findKept(atomsOf(shown), text);
    let to = text.length;
    for (const one of added.reverse()) {
      const { length } = atomsOf(one);
      to -= length;
      const rest = keptIn(parted, 'otherAt', to, length);
      if (!rest) continue;
      const [ownAtoms, atoms] = [own, shown].map((paragraph) => readAtoms(paragraph, opened.keyOf)) as [
        Atoms,
        Atoms
      ];
      const at = rest.at + Math.max(0, to - rest.otherAt);
      const places = findPlaces(ownAtoms.list, atoms.list, originals.isSameObject);
      const place = placeOf(ownAtoms.list, places, at);
      if (!isWholeAt(ownAtoms.list, place) || !isWholeAt(atoms.list, at)) continue;
      const [second, shownSecond] = [
        part(own, placeBehind(own, ownAtoms, place), one),
        part(shown, placeBehind(shown, atoms, at), one)
      ];
      originals.keepLook(second, shownSecond, one);
      original.paragraphs.set(paragraphId(one), second);
      opened.paragraphs.set(paragraphId(one), shownSecond);
    }
  }
}

/** The paragraphs right behind this one that the other version lacks. */
function missingBehind(paragraph: Element, other: Version) {
  const missing: Element[] = [];
  for (let at = paragraph.nextSibling as Element | null; at; at = at.nextSibling as Element | null) {
    if (at.localName !== 'p' || !paragraphId(at) || other.paragraphs.has(paragraphId(at))) break;
    missing.push(at);
  }
  return missing;
}

/** The editor shows a page break within text behind all of it. Whoever parts that text sees it there. */
function putBreaksBehind(own: Element, atoms: Atom[], shown: Atom[], originals: Originals) {
  const places = findPlaces(atoms, shown, originals.isSameObject);
  for (const [at, place] of places.entries()) {
    if (shown[at]!.value !== 'br page' || !places.slice(0, at).some((one) => one! > place!)) continue;
    const { node } = atoms[place!]!;
    const run = own.ownerDocument!.createElementNS(own.namespaceURI, 'w:r');
    run.appendChild(copyOf(node));
    removeObject(node);
    own.appendChild(run);
  }
}

/** The first text of a paragraph that both versions have. */
const keptIn = (rests: Rest[], side: 'at' | 'otherAt', from: number, length: number) =>
  rests.find((rest) => rest.length > 0 && rest[side] < from + length && rest[side] + rest.length > from);

/** Gives what stands behind a place a paragraph of its own, for which the user has made `edited`. */
function part(paragraph: Element, last: Element | undefined, edited: Element) {
  const second = paragraph.cloneNode(false) as Element;
  second.setAttribute('w14:paraId', paragraphId(edited));
  const children = elementsOf(paragraph);
  for (const child of children.slice(last ? children.indexOf(last) + 1 : 0)) second.appendChild(child);
  const properties = childNamed(paragraph, 'pPr');
  if (properties) insertAfter(second, copyOf(properties), undefined);
  insertAfter(paragraph.parentNode!, second, paragraph);
  return second;
}

function join(first: Element, second: Element) {
  for (const child of elementsOf(second)) if (child.localName !== 'pPr') first.appendChild(child);
  remove(second);
}
