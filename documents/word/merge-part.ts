import type { Element } from '@xmldom/xmldom';
import { watchCells } from './cell-looks.ts';
import { watchControls } from './controls.ts';
import { findEditedStretch } from './edited-stretch.ts';
import { mergeText, restoreObjects } from './merge-paragraph.ts';
import { Originals } from './originals.ts';
import { followParagraphs } from './moved-paragraphs.ts';
import { settlePageBreaks } from './page-breaks.ts';
import { changeProperties } from './property-order.ts';
import { closeRowGap, countRowGap } from './row-gaps.ts';
import { OtherTextError, watchText } from './same-text.ts';
import { watchMarks } from './marks.ts';
import { watchHeaders } from './section-headers.ts';
import { setBoxesApart } from './text-boxes.ts';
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

/**
 * What the editor shows, where that can't be brought into the original: with its pictures, charts and text boxes, but
 * without what only the original knows of the text.
 */
export function asShown(texts: Versions<string>): string {
  const versions = readVersions(texts);
  const { original, opened, edited } = versions;
  const returnBoxes = setBoxesApart(versions);
  const originals = new Originals(original, opened, true);
  settlePageBreaks(versions);
  restoreObjects(edited.root, originals);

  const { root } = original;
  const section = childNamed(root, 'sectPr');
  for (const one of elementsOf(root)) if (one !== section) remove(one);
  const shown = elementsOf(edited.root).filter(({ localName }) => !section || localName !== 'sectPr');
  for (const one of shown) root.insertBefore(root.ownerDocument!.importNode(one, true), section ?? null);
  const paragraphs = descendants(root).filter(({ localName }) => localName === 'p');
  returnBoxes((id) => paragraphs.find((one) => paragraphId(one) === id) ?? paragraphs[0]);
  return writeXml(original.document);
}

const readVersions = ({ original, opened, edited }: Versions<string>): Versions<Version> => ({
  original: new Version(original),
  opened: new Version(opened),
  edited: new Version(edited)
});

function merge(texts: Versions<string>, { isWhole }: { isWhole: boolean }) {
  const versions = readVersions(texts);
  const { original, opened, edited } = versions;
  const returnBoxes = setBoxesApart(versions);
  const requireSameText = watchText(versions);
  const originals = new Originals(original, opened, isWhole);
  const settleHeaders = watchHeaders(original.root, () => originals.requireWhole());
  settlePageBreaks(versions);
  followParagraphs(versions, originals);
  const settleControls = watchControls(original.root);
  const settleCells = watchCells(versions);
  const settleMarks = watchMarks(original.root, originals);
  const part = new PartMerge(original, opened, originals);
  part.blocks({ original: original.root, opened: opened.root, edited: edited.root });
  settleMarks();
  settleHeaders();
  settleCells();
  endCells(original.root);
  settleControls();
  requireSameText();
  returnBoxes(part.paragraphOf);
  return writeXml(original.document);
}

class PartMerge {
  readonly #original: Version;
  readonly #opened: Version;
  readonly #originals: Originals;
  /** Where new and moved paragraphs stand now. */
  readonly #placed = new Map<string, Element>();

  constructor(original: Version, opened: Version, originals: Originals) {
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
      } else if (!twin || !isSameElement(twin, block)) {
        // The editor shows what a document should have, such as a line behind a table at its end.
        if (twin && !/^(p|tc|sectPr)$/.test(block.localName!)) throw new OtherTextError([...idsIn(block)][0]);
        if (twin && block.localName === 'tc') closeGap(twin);
        last = this.#add(block, container, last, lastTwin ?? openedBlocks[0]);
      }
    }
    const kept = new Set(twins.values());
    for (const block of openedBlocks.filter((one) => !kept.has(one))) {
      const own = originalOf(block);
      if (block.localName === 'tc' && !own) closeGap(block);
      if (own) remove(own);
    }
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

  /** `before` is the last paragraph in front of it that the editor showed from the beginning, or else the first. */
  #add(block: Element, container: Element, last: Element | undefined, before: Element | undefined): Element {
    const copy = copyOf(block);
    this.#originals.restoreFormats(copy, this.#originals.formatsFor(block, before));
    restoreObjects(copy, this.#originals);
    const added = this.#original.document.importNode(copy, true);
    // A copied paragraph brings the id of its source along.
    for (const element of [added, ...descendants(added)]) {
      if (element.localName === 'p') this.#placed.set(paragraphId(element), element);
      element.removeAttribute?.('w14:paraId');
    }

    const place = last ?? elementsOf(container).filter(isProperties).at(-1);
    let outer = place;
    while (outer && outer.parentNode !== container && isLastOfControl(outer))
      outer = closest(outer.parentNode, 'sdt');
    insertAfter(outer?.parentNode ?? container, added, outer);
    return added;
  }

  /** The paragraph of the file that has become one of the editor's. */
  readonly paragraphOf = (id: string) => this.#placed.get(id) ?? this.#original.paragraphs.get(id);

  /** Where a block that the editor shows stands in the original: around the same paragraphs. */
  #originalOf(block: Element, container: Element): Element | undefined {
    const name = block.localName!;
    if (name === 'sectPr') return childNamed(container, name);
    let inner: Element | undefined;
    for (const id of idsIn(block)) {
      const [shownText, ownText] = [this.#opened, this.#original].map(({ paragraphs }) => paragraphs.get(id));
      let shown = closest(outside(shownText, name), name);
      let own = closest(outside(ownText, name), name);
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
  const known = new Set(edited.flatMap((block) => [...idsIn(block)].map((id) => byId.get(id))));
  // Of rows and cells that were emptied.
  const isInPlace = (block: Element, at: number) =>
    /^t[rc]$/.test(block.localName!) && shown.length === edited.length && !known.has(shown[at]);
  const twins = new Map<Element, Element>();
  const taken = new Set<Element>();
  for (const [at, block] of edited.entries()) {
    const twin =
      block.localName === 'sectPr'
        ? shown.find(({ localName }) => localName === 'sectPr')
        : ([...idsIn(block)].map((id) => byId.get(id)).find(Boolean) ??
          // Without ids only the place tells, or that nothing has changed.
          (isInPlace(block, at) ? shown[at] : undefined) ??
          shown.find((one) => !idsIn(one).next().value && !taken.has(one) && isSameElement(one, block)));
    // A copied block has the ids of its source; the first one is the source.
    if (!twin || taken.has(twin) || twin.localName !== block.localName) continue;
    taken.add(twin);
    twins.set(block, twin);
  }
  return twins;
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

/** Of a table's content controls the editor shows none, so those that it shows lie around the whole table. */
function outside(paragraph: Element | undefined, name: string): Element | null {
  if (name !== 'sdt') return paragraph ?? null;
  const table = closest(paragraph?.parentNode ?? null, 'tbl');
  return table ? outside(table, name) : (paragraph ?? null);
}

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
