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
  removeObject,
  type Atom
} from './paragraph-atoms.ts';
import { joinParts, partBefore, placeBehind, runOf } from './parting.ts';
import { changedFormat, setFormat } from './property-order.ts';
import { copyOf, descendants, elementsOf, insertAfter, remove } from '../xml-tree.ts';
import { commentsBeside, settleComments } from './comment-ranges.ts';
import { contentsOfControls } from './controls.ts';
import { isSameElement, type Versions } from './versions.ts';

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
  for (const content of contentsOfControls({ original, opened, edited }, keyOf)) {
    if (isSameElement(content.opened, content.edited)) continue;
    mergeText(content, keyOf, originals);
    // So they are the same here, and the control itself stays.
    content.opened.parentNode!.replaceChild(copyOf(content.edited), content.opened);
  }
  const isRestyled = originals.hasOtherStyle(opened, edited);
  originals.keepLook(original, opened, edited);
  const read = (paragraph: Element) => readAtoms(paragraph, keyOf).list;
  const atoms = { original: read(original), opened: read(opened), edited: read(edited) };
  const places = findPlaces(atoms.original, atoms.opened, originals.isSameObject);
  const kept = findKept(atoms.opened, atoms.edited);
  const pieces = findPieces(atoms, places, kept);
  const left = formatsOf(atoms.original, atoms.opened, places);
  const near = isRestyled ? [] : left.length > 0 ? left : originals.formatsIn(opened);
  const present = new Set(elementsOf(original));

  changeFormats(
    atoms,
    places,
    kept,
    (own, before, after) => {
      const format = changedFormat(own, before, after, keyOf);
      return isRestyled ? originals.withoutStyle(format, after, edited) : format;
    },
    keyOf
  );
  // A page break within the text before is shown behind it: it goes on its own.
  const apart = pieces.flatMap(({ gone, at }) => gone.filter((place) => place < at));
  const pageBreaks = apart.map((place) => atoms.original[place]!.node);
  for (const piece of pieces) piece.gone = piece.gone.filter((place) => place >= piece.at);
  // From the last one, so that the places of those before stay true.
  for (const piece of pieces.reverse())
    mergePiece({ original, opened, edited }, piece, near, keyOf, originals);
  pageBreaks.forEach(removeObject);
  joinParts(original, present);
}

function changeFormats(
  { original, opened, edited }: Versions<Atom[]>,
  places: Places,
  kept: Rest[],
  changed: (own?: Element, before?: Element, after?: Element) => Element | undefined,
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
    setFormat(runOf(original[from]!, original[to]!), changed(own, before, after));
  }
}

function mergePiece(
  { original, opened, edited }: Versions<Element>,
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
  else insertAfter(original, mark, placeBehind(original, own, at));
  dropAtoms(readAtoms(original, keyOf), isGone);

  if (to > from) {
    const copy = copyOf(edited);
    const atoms = readAtoms(copy, keyOf);
    const comments = commentsBeside(copy, atoms.list, from, to, opened);
    dropAtoms(atoms, (_atom, place) => place < from || place >= to);
    for (const mark of descendants(copy).filter(isMark)) {
      const isComment = mark.localName!.startsWith('comment');
      if (!isComment || !comments.moved.has(mark.getAttribute('w:id')!)) removeMark(mark);
    }
    originals.restoreFormats(copy, near);
    restoreObjects(copy, originals);
    const content = elementsOf(copy).filter(({ localName }) => localName !== 'pPr');
    const added = content.map((child) => original.ownerDocument!.importNode(child, true));
    for (const child of added) original.insertBefore(child, mark);
    settleComments(added, mark, comments);
  }
  remove(mark);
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
