import type { Element } from '@xmldom/xmldom';
import type { Originals } from './originals.ts';
import {
  dropAtoms,
  isObject,
  keepBlanks,
  readAtoms,
  removeMarks,
  type Atom,
  type Atoms
} from './paragraph-atoms.ts';
import { copyOf, descendants, elementsOf, insertAfter, remove } from '../xml-tree.ts';
import type { Version } from './versions.ts';

type Paragraphs = { original: Element; base: Element; next: Element };

/**
 * Brings an edit into the original paragraph. What stands before and behind the edited piece stays the original's,
 * with everything that the editor doesn't know: comments, fields, form data.
 */
export function mergeText({ original, base, next }: Paragraphs, version: Version, originals: Originals) {
  const copy = copyOf(next);
  const [own, shown, edited] = [original, base, copy].map((paragraph) =>
    readAtoms(paragraph, version.keyOf)
  ) as [Atoms, Atoms, Atoms];
  const start = commonStart(own.list, shown.list, edited.list);
  const end = commonEnd(own.list, shown.list, edited.list, start);

  const isGone = goneFrom(
    own.list.slice(start.own, end.own),
    shown.list.slice(start.shared, shown.list.length - end.shared),
    originals
  );
  dropAtoms(own, (atom, at) => at >= start.own && at < end.own && isGone(atom));

  const editedEnd = edited.list.length - end.shared;
  if (start.shared === editedEnd) return;
  dropAtoms(edited, (_atom, at) => at < start.shared || at >= editedEnd, { emptyFields: true });
  removeMarks(copy);
  restoreObjects(copy, originals);
  originals.restoreFormats(copy);

  let last = placeOf(original, readAtoms(original, version.keyOf).list, start.own);
  for (const child of elementsOf(copy).filter(({ localName }) => localName !== 'pPr')) {
    const added = original.ownerDocument!.importNode(child, true);
    insertAfter(original, added, last);
    last = added;
  }
}

/** Which atoms went with the edited piece: those that the editor showed there. What it doesn't show stays. */
function goneFrom(own: Atom[], shown: Atom[], originals: Originals) {
  const isObjectAtom = ({ value }: Atom) => value === 'object';
  const shownObjects = shown.filter(isObjectAtom).map(({ node }) => originals.objectFor(node));
  const areSame = own.filter(isObjectAtom).length === shownObjects.length;
  const gone = new Set(
    own.filter((atom) => isObjectAtom(atom) && (areSame || shownObjects.includes(atom.node)))
  );
  let at = 0;
  for (const atom of shown.filter((one) => !isObjectAtom(one))) {
    const twin = own.findIndex((other, index) => index >= at && isTwin(other, atom));
    if (twin < 0) continue;
    gone.add(own[twin]!);
    at = twin + 1;
  }
  return (atom: Atom) => gone.has(atom);
}

const isTwin = (one: Atom, other: Atom) => one.value === other.value && one.isDeleted === other.isDeleted;

/** Pictures, charts, text boxes and notes come back as the original had them. */
export function restoreObjects(element: Element, originals: Originals) {
  for (const object of descendants(element).filter(isObject)) {
    const own = originals.objectFor(object);
    if (own && object.parentNode) {
      object.parentNode.replaceChild(object.ownerDocument!.importNode(own, true), object);
    }
  }
}

/** How many atoms from the start are untouched, and where they end in the original. */
function commonStart(own: Atom[], shown: Atom[], edited: Atom[]) {
  const ends = [0];
  for (let at = 0; at < Math.min(shown.length, edited.length) && shown[at]!.key === edited[at]!.key; at++) {
    const found = findNext(own, ends[at]!, shown[at]!, 1);
    if (found === undefined) break;
    ends.push(found + 1);
  }
  let shared = ends.length - 1;
  const cuts = (atoms: Atom[], at: number) =>
    at > 0 && atoms[at - 1]!.group && atoms[at - 1]!.group === atoms[at]?.group;
  while (shared > 0 && (cuts(own, ends[shared]!) || cuts(shown, shared) || cuts(edited, shared))) shared--;
  return { shared, own: ends[shared]! };
}

function commonEnd(own: Atom[], shown: Atom[], edited: Atom[], start: { shared: number; own: number }) {
  const starts = [own.length];
  const most = Math.min(shown.length, edited.length) - start.shared;
  for (let count = 0; count < most && shown.at(-1 - count)!.key === edited.at(-1 - count)!.key; count++) {
    const found = findNext(own, starts[count]! - 1, shown.at(-1 - count)!, -1);
    if (found === undefined || found < start.own) break;
    starts.push(found);
  }
  let shared = starts.length - 1;
  const cuts = (atoms: Atom[], at: number) =>
    at > start.shared && at < atoms.length && atoms[at]!.group && atoms[at]!.group === atoms[at - 1]!.group;
  while (
    shared > 0 &&
    (cuts(own, starts[shared]!) || cuts(shown, shown.length - shared) || cuts(edited, edited.length - shared))
  ) {
    shared--;
  }
  return { shared, own: starts[shared]! };
}

/** The editor doesn't show all breaks, objects and deleted words, but every letter that stands. */
function findNext(own: Atom[], from: number, sought: Atom, step: 1 | -1) {
  for (let at = from; own[at]; at += step) {
    const atom = own[at]!;
    if (isTwin(atom, sought)) return at;
    if (isLetter(atom) && !atom.isDeleted) return;
  }
}

const isLetter = ({ value }: Atom) => value.length === 1;

/** The child behind which the edited piece goes; what stood around that place is parted where necessary. */
function placeOf(paragraph: Element, atoms: Atom[], at: number): Element | undefined {
  const [before, after] = [atoms[at - 1], atoms[at]];
  if (!before) return elementsOf(paragraph).find(({ localName }) => localName === 'pPr');
  const child = childAround(paragraph, before.node);
  if (after && childAround(paragraph, after.node) === child) return part(paragraph, after);
  return endOfField(paragraph, child);
}

function childAround(paragraph: Element, node: Element) {
  let child = node;
  while (child.parentNode !== paragraph) child = child.parentNode as Element;
  return child;
}

/** Text typed behind a field must not become part of it. */
function endOfField(paragraph: Element, place: Element) {
  let depth = 0;
  let isBehind = false;
  for (const child of elementsOf(paragraph)) {
    for (const element of descendants(child)) {
      const kind = element.localName === 'fldChar' && element.getAttribute('w:fldCharType');
      if (kind === 'begin') depth++;
      if (kind === 'end') depth--;
    }
    isBehind ||= child === place;
    if (isBehind && depth <= 0) return child;
  }
  return place;
}

/** Parts a run, and the link or the tracked change around it, before an atom; answers the first half. */
function part(paragraph: Element, atom: Atom): Element {
  let second = atom.node;
  if (atom.offset > 0) {
    const text = atom.node.textContent ?? '';
    second = copyOf(atom.node);
    second.textContent = text.slice(atom.offset);
    atom.node.textContent = text.slice(0, atom.offset);
    keepBlanks(second);
    keepBlanks(atom.node);
    insertAfter(atom.node.parentNode!, second, atom.node);
  }
  while (second.parentNode !== paragraph) {
    const parent = second.parentNode as Element;
    const half = parent.cloneNode(false) as Element;
    const properties = elementsOf(parent).find(({ localName }) => localName?.endsWith('Pr'));
    for (let node = second.nextSibling; node; node = second.nextSibling) {
      remove(node);
      half.appendChild(node);
    }
    remove(second);
    half.insertBefore(second, half.firstChild);
    if (properties) half.insertBefore(copyOf(properties), half.firstChild);
    insertAfter(parent.parentNode!, half, parent);
    second = half;
  }
  return elementsOf(paragraph)[elementsOf(paragraph).indexOf(second) - 1]!;
}
