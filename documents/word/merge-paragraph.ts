import type { Element } from '@xmldom/xmldom';
import { findKept, findPieces, findPlaces, type Piece, type Places, type Rest } from './edited-pieces.ts';
import { formatsOf, type Format, type Originals } from './originals.ts';
import {
  dropAtoms,
  formatOf,
  isMark,
  isObject,
  readAtoms,
  removeMark,
  type Atom
} from './paragraph-atoms.ts';
import { partBefore, placeBehind, runOf } from './parting.ts';
import { changedFormat, setFormat } from './property-order.ts';
import { childNamed, copyOf, descendants, elementsOf, insertAfter, remove } from '../xml-tree.ts';
import type { Versions } from './versions.ts';

type KeyOf = (element: Element) => string;

/**
 * Brings edits into the original paragraph. What the user has deleted goes, what he has written comes in, and letters
 * that look different now get their new format. Everything else stays the original's, with all that the editor doesn't
 * know: comments, fields, form data.
 */
export function mergeText(
  { original, opened, edited }: Versions<Element>,
  keyOf: KeyOf,
  originals: Originals
) {
  const read = (paragraph: Element) => readAtoms(paragraph, keyOf).list;
  const atoms = { original: read(original), opened: read(opened), edited: read(edited) };
  const places = findPlaces(atoms.original, atoms.opened, originals.isSameObject);
  const kept = findKept(atoms.opened, atoms.edited);
  const pieces = findPieces(atoms, places, kept);
  const near = formatsOf(atoms.original, atoms.opened, places);

  changeFormats(atoms, places, kept, keyOf);
  // From the last one, so that the places of those before stay true.
  for (const piece of pieces.reverse()) mergePiece({ original, edited }, piece, near, keyOf, originals);
}

function changeFormats(
  { original, opened, edited }: Versions<Atom[]>,
  places: Places,
  kept: Rest[],
  keyOf: KeyOf
) {
  type Change = { from: number; to: number; before?: Element; after?: Element };
  const changes: Change[] = [];
  for (const { at, otherAt, length } of kept) {
    for (let next = 0; next < length; next++) {
      const place = places[at + next];
      const [before, after] = [formatOf(opened[at + next]!), formatOf(edited[otherAt + next]!)];
      if (place === undefined || (before && keyOf(before)) === (after && keyOf(after))) continue;
      const last = changes.at(-1);
      const isInSameRun =
        last?.to === place - 1 && original[last.to]!.node.parentNode === original[place]!.node.parentNode;
      if (isInSameRun && last.before === before && last.after === after) last.to = place;
      else changes.push({ from: place, to: place, before, after });
    }
  }
  for (const { from, to, before, after } of changes.reverse()) {
    if (original[from]!.node.parentNode?.localName !== 'r') continue;
    const own = formatOf(original[from]!);
    setFormat(runOf(original[from]!, original[to]!), changedFormat(own, before, after, keyOf));
  }
}

function mergePiece(
  { original, edited }: { original: Element; edited: Element },
  { edited: [from, to], gone, at }: Piece,
  near: Format[],
  keyOf: KeyOf,
  originals: Originals
) {
  const own = readAtoms(original, keyOf);
  // Of a field or content control nothing stays alone.
  const groups = new Set(gone.map((place) => own.list[place]!.group).filter(Boolean));
  const isGone = ({ group }: Atom, place: number) => gone.includes(place) || groups.has(group);
  const first = own.list.findIndex(isGone);

  const mark = original.ownerDocument!.createElement('new');
  if (first >= 0) original.insertBefore(mark, partBefore(original, own.list[first]!));
  else insertAfter(original, mark, placeBehind(original, own, at || startOfPage(own.list)));
  dropAtoms(readAtoms(original, keyOf), isGone);

  if (to > from) {
    const copy = copyOf(edited);
    const atoms = readAtoms(copy, keyOf);
    moveBesideComments(mark, commentsBefore(copy, atoms.list[from]!.node));
    dropAtoms(atoms, (_atom, place) => place < from || place >= to);
    descendants(copy).filter(isMark).forEach(removeMark);
    originals.restoreFormats(copy, near);
    restoreObjects(copy, originals);
    for (const child of elementsOf(copy).filter(({ localName }) => localName !== 'pPr'))
      original.insertBefore(original.ownerDocument!.importNode(child, true), mark);
  }
  remove(mark);
}

const commentId = (element: Element) => element.getAttribute('w:id')!;

/** The comments that end before a place. */
function commentsBefore(paragraph: Element, place: Element) {
  const elements = descendants(paragraph);
  const before = elements.slice(0, elements.indexOf(place));
  return new Set(before.filter(({ localName }) => localName === 'commentRangeEnd').map(commentId));
}

/** A comment stays at its words. New ones belong to it where no others are left, or where it goes on behind them. */
function moveBesideComments(mark: Element, ended: Set<string>) {
  const paragraph = mark.parentNode!;
  const siblings = elementsOf(paragraph);
  const [before, behind] = [
    siblings.slice(0, siblings.indexOf(mark)),
    siblings.slice(siblings.indexOf(mark) + 1)
  ];
  const isReference = (one: Element) => Boolean(childNamed(one, 'commentReference'));
  const end = behind.findIndex((one) => one.localName !== 'commentRangeEnd' && !isReference(one));
  const ends = behind.slice(0, end < 0 ? behind.length : end);
  const emptied = ends.filter(({ localName }) => localName === 'commentRangeEnd').map(commentId);

  const start = before.findLastIndex(
    (one) => one.localName !== 'commentRangeStart' || emptied.includes(commentId(one))
  );
  if (start < before.length - 1) paragraph.insertBefore(mark, before[start + 1]!);
  else {
    const last = ends.findLastIndex(
      (one) => one.localName === 'commentRangeEnd' && ended.has(commentId(one))
    );
    if (last >= 0)
      insertAfter(paragraph, mark, isReference(ends[last + 1] ?? mark) ? ends[last + 1] : ends[last]);
  }
}

/** The editor shows a paragraph that begins with a page break at the top of the next page, and so it is written there. */
function startOfPage(atoms: Atom[]) {
  const start = atoms.findIndex(
    ({ value, node }) => value !== 'br' || node.getAttribute('w:type') !== 'page'
  );
  return start < 0 ? atoms.length : start;
}

/** Pictures, charts, text boxes and notes come back as the original had them. */
export function restoreObjects(element: Element, originals: Originals) {
  for (const object of descendants(element).filter(isObject)) {
    const own = originals.objectFor(object);
    if (own && object.parentNode) {
      const returned = object.ownerDocument!.importNode(own, true);
      takeSize(returned, object);
      const run = object.parentNode as Element;
      run.replaceChild(returned, object);
      if (run.localName === 'r') setFormat(run, originals.formatOfObject(own));
    }
  }
}

/** The editor counts in pixels; only what is more than that was a change of the user. */
const pixel = 9525;

function takeSize(own: Element, shown: Element) {
  const [before, after] = [own, shown].map((object) =>
    descendants(object).find(({ localName }) => localName === 'extent')
  );
  if (!before || !after) return;
  const sizes = ['cx', 'cy'].map(
    (name) => [name, before.getAttribute(name), after.getAttribute(name)] as const
  );
  if (sizes.every(([, was, now]) => Math.abs(Number(was) - Number(now)) <= 2 * pixel)) return;
  const [[, width], [, height]] = sizes as [(typeof sizes)[0], (typeof sizes)[0]];
  for (const element of descendants(own)) {
    // Shapes say it a second time.
    const isSize = element.getAttribute('cx') === width && element.getAttribute('cy') === height;
    if (isSize) for (const [name, , now] of sizes) element.setAttribute(name, now!);
  }
}
