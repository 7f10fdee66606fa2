import type { Element } from '@xmldom/xmldom';
import { watchControls } from './controls.ts';
import { findEditedStretch } from './edited-stretch.ts';
import { mergeText, restoreObjects } from './merge-paragraph.ts';
import { drawingId, objectsIn, Originals, shapeNumber } from './originals.ts';
import { followParagraphs } from './moved-paragraphs.ts';
import { isMark, isObject, isPageBreak, isPageSign, removeMark, removeObject } from './paragraph-atoms.ts';
import { changeProperties } from './property-order.ts';
import { closeRowGap, countRowGap } from './row-gaps.ts';
import { watchText } from './same-text.ts';
import { idsIn, isSameElement, paragraphId, Version, type Versions } from './versions.ts';
import {
  childNamed,
  closest,
  copyOf,
  descendants,
  elementsOf,
  insertAfter,
  remove,
  writeXml
} from '../xml-tree.ts';

/**
 * Brings the user's edits into a part of a Word file: the difference between what the editor wrote before any edit
 * (`opened`) and what it writes now (`edited`). Everything else stays as it stands in the original.
 */
export function mergePart(versions: Versions<string>): string {
  const stretch = findEditedStretch(versions);
  if (stretch) {
    try {
      return stretch.complete(merge(stretch.versions, { isWhole: false }));
    } catch {
      // A format or picture from elsewhere: only the whole part tells what it was.
    }
  }
  return merge(versions, { isWhole: true });
}

function merge(texts: Versions<string>, { isWhole }: { isWhole: boolean }) {
  const [original, opened, edited] = [texts.original, texts.opened, texts.edited].map(
    (xml) => new Version(xml)
  ) as [Version, Version, Version];
  const originals = new Originals(original, opened, isWhole);
  const requireSameText = watchText({ original, opened, edited });
  followParagraphs({ original, opened, edited }, originals);
  const settleControls = watchControls(original.root);
  const part = new PartMerge(original, opened, originals);
  part.blocks({ original: original.root, opened: opened.root, edited: edited.root });
  part.leaveMarks();
  part.leaveBoxes(edited.root);
  endCells(original.root);
  settleControls();
  requireSameText();
  return writeXml(original.document);
}

class PartMerge {
  readonly #original: Version;
  readonly #opened: Version;
  readonly #originals: Originals;
  readonly #added: Element[] = [];
  readonly #present: Set<Element>;

  constructor(original: Version, opened: Version, originals: Originals) {
    this.#present = new Set(objectsIn(original.root));
    this.#original = original;
    this.#opened = opened;
    this.#originals = originals;
  }

  /** Compares the blocks of a container in both versions, and changes the original's accordingly. */
  blocks({ original: container, opened, edited }: Versions<Element>) {
    const openedBlocks = elementsOf(opened).filter(isBlock);
    const editedBlocks = elementsOf(edited).filter(isBlock);
    const twins = findTwins(openedBlocks, editedBlocks);
    const places = findPlaces(container, openedBlocks);
    const originalOf = (block: Element) => this.#originalOf(block, container) ?? places.get(block);
    let last: Element | undefined;
    let lastTwin: Element | undefined;
    let furthest = -1;
    const closeGap = (cell: Element) => closeRowGap(container, cell === openedBlocks[0] ? 'Before' : 'After');

    for (const block of editedBlocks) {
      const twin = twins.get(block);
      const own = twin && originalOf(twin);
      if (own) {
        if (!isSameElement(twin, block)) this.#change(own, twin, block);
        const place = openedBlocks.indexOf(twin);
        if (place < furthest) insertAfter(last!.parentNode!, own, last);
        furthest = Math.max(furthest, place);
        last = own;
        lastTwin = twin;
      } else if (!twin) {
        last = this.#add(block, container, last, lastTwin);
      } else if (isSameElement(twin, block)) {
        if (!isPageBreak(block) || idBefore(twin) === idBefore(block)) continue;
        // It was part of the paragraph before it, and now something else stands there.
        this.#removePageBreak(twin);
        last = this.#add(block, container, last, lastTwin);
      } else if (block.localName === 'tc') {
        closeGap(twin);
        last = this.#add(block, container, last, lastTwin);
      } else if (/^(p|sectPr)$/.test(block.localName!) && !descendants(block).some(isObject)) {
        // The editor shows what a document should have, such as a line behind a table at its end.
        last = this.#add(block, container, last, lastTwin);
      } else {
        throw new Error(`An edited ${block.localName} has no place in the file`);
      }
    }
    const kept = new Set(twins.values());
    for (const block of openedBlocks.filter((one) => !kept.has(one))) {
      const own = originalOf(block);
      if (block.localName === 'tc' && !own) closeGap(block);
      if (own) remove(own);
      else if (isPageBreak(block)) this.#removePageBreak(block);
      else for (const object of this.#objectsOf(block)) removeObject(object);
    }
    this.#returnBoxes(editedBlocks, last ?? container);
  }

  #change(own: Element, twin: Element, block: Element) {
    if (block.localName === 'sectPr') return changeProperties(own, twin, block, this.#opened.keyOf);
    const kinds = [...elementsOf(twin), ...elementsOf(block)].filter(isProperties);
    for (const name of new Set(kinds.map(({ localName }) => localName!))) {
      const [before, properties] = [childNamed(twin, name), childNamed(block, name)];
      if (before && properties && isSameElement(before, properties)) continue;
      const present = childNamed(own, name) ?? (properties && this.#emptyProperties(own, properties));
      if (present) changeProperties(present, before, properties, this.#opened.keyOf);
    }
    if (block.localName === 'p') {
      mergeText({ original: own, opened: twin, edited: block }, this.#opened.keyOf, this.#originals);
    } else {
      const inside = (element: Element) => childNamed(element, 'sdtContent') ?? element;
      this.blocks({ original: inside(own), opened: inside(twin), edited: inside(block) });
    }
  }

  #emptyProperties(own: Element, properties: Element) {
    const empty = own.ownerDocument!.importNode(properties, false);
    insertAfter(own, empty, undefined);
    return empty;
  }

  /** `before` is the last paragraph in front of it that the editor showed from the beginning. */
  #add(block: Element, container: Element, last: Element | undefined, before: Element | undefined): Element {
    const copy = copyOf(block);
    this.#originals.restoreFormats(copy, this.#originals.formatsFor(block, before));
    restoreObjects(copy, this.#originals);
    const added = this.#original.document.importNode(copy, true);
    // A copied paragraph brings the id of its source along.
    for (const element of [added, ...descendants(added)]) element.removeAttribute?.('w14:paraId');
    this.#added.push(added);

    const place = last ?? elementsOf(container).filter(isProperties).at(-1);
    let outer = place;
    while (outer && outer.parentNode !== container && isLastOfControl(outer))
      outer = closest(outer.parentNode, 'sdt');
    insertAfter(outer?.parentNode ?? container, added, outer);
    return added;
  }

  /** What is copied leaves its comments and bookmarks behind, unless it was cut out there. */
  leaveMarks() {
    const copied = new Set(this.#added.flatMap((block) => descendants(block)).filter(isMark));
    if (copied.size === 0) return;
    this.#originals.requireWhole();
    const nameOf = (mark: Element) => `${mark.localName} ${mark.getAttribute('w:id')}`;
    const others = descendants(this.#original.root).filter((one) => isMark(one) && !copied.has(one));
    const present = new Set(others.map(nameOf));
    for (const mark of copied) {
      if (present.has(nameOf(mark))) removeMark(mark);
      else present.add(nameOf(mark));
    }
  }

  /** The editor writes a text box into the line behind it, whichever that is now. One that is still in its place stays alone. */
  leaveBoxes(edited: Element) {
    const shown = Map.groupBy(objectsIn(edited), shapeNumber);
    for (const [number, boxes] of Map.groupBy(objectsIn(this.#original.root), drawingId)) {
      const count = (number && shown.get(number)?.length) || boxes.length;
      const copies = boxes.filter((box) => !this.#present.has(box));
      copies.slice(0, boxes.length - count).forEach(removeObject);
    }
  }

  /** A page break within text is shown behind its paragraph. */
  #removePageBreak(block: Element) {
    let before = block.previousSibling as Element | null;
    let count = 1;
    for (; before && isPageBreak(before); before = before.previousSibling as Element | null) count += 1;
    const own = before && this.#original.paragraphs.get(paragraphId(before));
    const breaks = own ? descendants(own).filter(isPageSign) : [];
    const sign = breaks.at(-1);
    if (sign && breaks.length >= count) removeObject(sign);
  }

  /** A text box that the editor sets apart stays when the paragraph that held it is deleted. */
  #returnBoxes(edited: Element[], place: Element) {
    for (const block of edited.filter((one) => one.localName === 'p' && !paragraphId(one))) {
      for (const object of this.#objectsOf(block)) {
        if (closest(object, 'document') || !this.#isShownApart(block)) continue;
        const run = this.#original.document.createElementNS(place.namespaceURI, 'w:r');
        run.appendChild(object);
        if (place.localName === 'p') place.appendChild(run);
      }
    }
  }

  #isShownApart(block: Element) {
    return elementsOf(this.#opened.root).some((one) => !paragraphId(one) && isSameElement(one, block));
  }

  #objectsOf(block: Element) {
    return descendants(block)
      .filter(isObject)
      .flatMap((object) => this.#originals.objectFor(object) ?? []);
  }

  /** Where a block that the editor shows stands in the original: around the same paragraphs. */
  #originalOf(block: Element, container: Element): Element | undefined {
    const name = block.localName!;
    if (name === 'sectPr') return childNamed(container, name);
    let inner: Element | undefined;
    for (const id of idsIn(block)) {
      let shown = closest(this.#opened.paragraphs.get(id) ?? null, name);
      let own = closest(this.#original.paragraphs.get(id) ?? null, name);
      if (own && shown === block) return own;
      // All its paragraphs may lie in a further one of its kind.
      while (own && shown && shown !== block) {
        shown = closest(shown.parentNode, name);
        own = closest(own.parentNode, name);
      }
      if (own && shown && isWithin(own, container)) inner ??= own;
    }
    return inner;
  }
}

/** Blocks of both versions that belong together: they hold the same paragraphs. */
function findTwins(shown: Element[], edited: Element[]) {
  const byId = new Map(shown.flatMap((block) => [...idsIn(block)].map((id) => [id, block] as const)));
  const twins = new Map<Element, Element>();
  const taken = new Set<Element>();
  for (const [at, block] of edited.entries()) {
    const twin =
      block.localName === 'sectPr'
        ? shown.find(({ localName }) => localName === 'sectPr')
        : ([...idsIn(block)].map((id) => byId.get(id)).find(Boolean) ??
          // Without ids only the place tells, or that nothing has changed.
          (block.localName === 'tc' && shown.length === edited.length ? shown[at] : undefined) ??
          alikeWithoutId(shown, block, taken));
    // A copied block has the ids of its source; the first one is the source.
    if (!twin || taken.has(twin) || twin.localName !== block.localName) continue;
    taken.add(twin);
    twins.set(block, twin);
  }
  return twins;
}

/** Page breaks are all alike: the one that stood beside the same paragraph is meant. */
function alikeWithoutId(shown: Element[], block: Element, taken: Set<Element>) {
  const alike = shown.filter(
    (one) => !idsIn(one).next().value && !taken.has(one) && isSameElement(one, block)
  );
  if (!isPageBreak(block)) return alike[0];
  return alike.find((one) =>
    (['previousSibling', 'nextSibling'] as const).some((side) => {
      const [was, is] = [one[side], block[side]] as (Element | null)[];
      return was && is && paragraphId(was) && paragraphId(was) === paragraphId(is);
    })
  );
}

/**
 * Where the rows, cells and lines of a table stand in the original. Cells that go on from the row above have no text of
 * their own by which to know them, and some rows have no others.
 */
function findPlaces(container: Element, shown: Element[]) {
  const own = /^(tbl|tr|tc)$/.test(container.localName!) ? blocksIn(container) : [];
  const before = countRowGap(container, 'Before');
  const isWhole = own.length + before + countRowGap(container, 'After') === shown.length;
  const pairs = own.map((block, at) => [shown[at + before]!, block] as const);
  const isAlike = isWhole && pairs.every(([block, twin]) => block.localName === twin.localName);
  return new Map(isAlike ? pairs : []);
}

const blocksIn = (container: Element): Element[] =>
  elementsOf(container).flatMap((element) =>
    /^sdt(Content)?$/.test(element.localName!) ? blocksIn(element) : isBlock(element) ? [element] : []
  );

function isWithin(block: Element, container: Element) {
  let around = block.parentNode;
  while (around && around !== container) around = around.parentNode;
  return around === container;
}

const isProperties = ({ localName }: Element) => /Pr$|^tblGrid$/.test(localName!) && localName !== 'sectPr';
const isBlock = (element: Element) =>
  /^(p|tbl|tr|tc|sdt|sectPr|footnote|endnote|comment)$/.test(element.localName!);

function isLastOfControl(block: Element) {
  const { parentNode } = block;
  return parentNode?.localName === 'sdtContent' && elementsOf(parentNode).at(-1) === block;
}

/** Word refuses a file in which a cell ends with a table, as pasted ones do. */
function endCells(root: Element) {
  for (const cell of descendants(root)) {
    if (cell.localName === 'tc' && elementsOf(cell).at(-1)?.localName === 'tbl')
      cell.appendChild(root.ownerDocument!.createElementNS(root.namespaceURI, 'w:p'));
  }
}

const idBefore = ({ previousSibling }: Element) => previousSibling && paragraphId(previousSibling as Element);
