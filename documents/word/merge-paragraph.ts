import type { Element } from '@xmldom/xmldom';
import type { Originals } from './originals.ts';
import { findPieces, isTwin, type Piece } from './edited-pieces.ts';
import { dropAtoms, isObject, keepBlanks, readAtoms, removeMarks, type Atom } from './paragraph-atoms.ts';
import { changeProperties } from './property-order.ts';
import { childNamed, copyOf, descendants, elementsOf, insertAfter, parseXml, remove } from '../xml-tree.ts';
import type { Version } from './versions.ts';

type Paragraphs = { original: Element; base: Element; next: Element };

/**
 * Brings edits into the original paragraph. What stands around the edited pieces stays the original's, with everything
 * that the editor doesn't know: comments, fields, form data.
 */
export function mergeText(paragraphs: Paragraphs, version: Version, originals: Originals) {
  const { original, base, next } = paragraphs;
  const [own, shown, edited] = [original, base, next].map(
    (paragraph) => readAtoms(paragraph, version.keyOf).list
  ) as [Atom[], Atom[], Atom[]];
  // From the last one, so that the places of those before stay true.
  for (const piece of findPieces(own, shown, edited).reverse()) {
    mergePiece(paragraphs, piece, shown.slice(...piece.shown), version, originals);
  }
}

function mergePiece(
  { original, next }: Paragraphs,
  { own: [from, to], edited: [editedFrom, editedTo] }: Piece,
  shown: Atom[],
  version: Version,
  originals: Originals
) {
  const own = readAtoms(original, version.keyOf);
  const copy = copyOf(next);
  const edited = readAtoms(copy, version.keyOf);
  const keepFormats = formatsToKeep(
    [own.list.slice(from, to), shown, edited.list.slice(editedFrom, editedTo)],
    version
  );
  const isGone = goneFrom(own.list.slice(from, to), shown, originals);
  dropAtoms(own, (atom, at) => at >= from && at < to && isGone(atom));
  if (editedFrom === editedTo) return;

  dropAtoms(edited, (_atom, at) => at < editedFrom || at >= editedTo, { emptyFields: true });
  removeMarks(copy);
  restoreObjects(copy, originals);
  originals.restoreFormats(copy);
  keepFormats();

  const rest = readAtoms(original, version.keyOf).list;
  // The editor shows a paragraph that begins with such a break at the top of the next page, and so it is written there.
  const breaks = from === 0 ? rest.findIndex((atom) => !isPageBreak(atom)) : 0;
  let last = placeOf(original, rest, breaks < 0 ? rest.length : from + breaks);
  for (const child of elementsOf(copy).filter(({ localName }) => localName !== 'pPr')) {
    const added = original.ownerDocument!.importNode(child, true);
    insertAfter(original, added, last);
    last = added;
  }
}

const isPageBreak = ({ value, node }: Atom) => value === 'br' && node.getAttribute('w:type') === 'page';

/**
 * Letters that only look different now keep what else the original says of them, such as their language. Answers what
 * puts that into the edited runs.
 */
function formatsToKeep(versions: [own: Atom[], shown: Atom[], edited: Atom[]], { keyOf }: Version) {
  const letters = versions.map((atoms) =>
    atoms.filter(({ value, isDeleted }) => value.length === 1 && !isDeleted)
  );
  const [own, shown, edited] = letters as [Atom[], Atom[], Atom[]];
  const [text, ...others] = letters.map((atoms) => atoms.map(({ value }) => value).join(''));
  const formats = new Map<Element, Element>();
  if (others.every((other) => other === text)) {
    for (const [at, { node }] of edited.entries()) {
      const run = node.parentNode as Element;
      if (formats.has(run)) continue;
      const [ownFormat, before, after] = [own, shown, edited].map((atoms) =>
        childNamed(atoms[at]!.node.parentNode, 'rPr')
      );
      const format = run.ownerDocument!.importNode(ownFormat ?? parseXml(emptyFormat).documentElement!, true);
      changeProperties(format, before, after, keyOf);
      formats.set(run, format);
    }
  }
  return () => {
    for (const [run, format] of formats) {
      const present = childNamed(run, 'rPr');
      if (present) remove(present);
      if (elementsOf(format).length) insertAfter(run, format, undefined);
    }
  };
}

const emptyFormat = '<w:rPr xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"/>';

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

/** Pictures, charts, text boxes and notes come back as the original had them. */
export function restoreObjects(element: Element, originals: Originals) {
  for (const object of descendants(element).filter(isObject)) {
    const own = originals.objectFor(object);
    if (own && object.parentNode) {
      const returned = object.ownerDocument!.importNode(own, true);
      takeSize(returned, object);
      object.parentNode.replaceChild(returned, object);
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
