import type { Element } from '@xmldom/xmldom';
import { watchControls } from './controls.ts';
import { findEditedStretch } from './edited-stretch.ts';
import { mergeText, restoreObjects } from './merge-paragraph.ts';
import { Originals } from './originals.ts';
import { isObject } from './paragraph-atoms.ts';
import { changeProperties } from './property-order.ts';
import { closeRowGap, countRowGap } from './row-gaps.ts';
import { idsIn, isSameElement, paragraphId, Version } from './versions.ts';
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
 * (`base`) and what it writes now (`next`). Everything else stays as it stands in the original.
 */
export function mergePart(original: string, base: string, next: string): string {
  const stretch = findEditedStretch([original, base, next]);
  if (stretch) {
    try {
      return stretch.complete(merge(...stretch.versions, { isWhole: false }));
    } catch {
      // A format or picture from elsewhere: only the whole part tells what it was.
    }
  }
  return merge(original, base, next, { isWhole: true });
}

function merge(original: string, base: string, next: string, { isWhole }: { isWhole: boolean }) {
  const versions = { original: new Version(original), base: new Version(base), next: new Version(next) };
  const settleControls = watchControls(versions.original.root);
  new PartMerge(versions.original, versions.base, isWhole).blocks(
    versions.original.root,
    versions.base.root,
    versions.next.root
  );
  settleControls();
  return writeXml(versions.original.document);
}

class PartMerge {
  readonly #original: Version;
  readonly #base: Version;
  readonly #originals: Originals;

  constructor(original: Version, base: Version, isWhole: boolean) {
    this.#original = original;
    this.#base = base;
    this.#originals = new Originals(original, base, isWhole);
  }

  /** Compares the blocks of a container in both versions, and changes the original's accordingly. */
  blocks(container: Element, base: Element, next: Element) {
    const shown = elementsOf(base).filter(isBlock);
    const edited = elementsOf(next).filter(isBlock);
    const twins = findTwins(shown, edited);
    const places = findPlaces(container, shown);
    const originalOf = (block: Element) => this.#originalOf(block, container) ?? places.get(block);
    let last: Element | undefined;
    let furthest = -1;
    const closeGap = (cell: Element) => closeRowGap(container, cell === shown[0] ? 'Before' : 'After');

    for (const block of edited) {
      const twin = twins.get(block);
      const own = twin && originalOf(twin);
      if (own) {
        if (!isSameElement(twin, block)) this.#change(own, twin, block);
        const place = shown.indexOf(twin);
        if (place < furthest) insertAfter(last!.parentNode!, own, last);
        furthest = Math.max(furthest, place);
        last = own;
      } else if (!twin) {
        last = this.#add(block, container, last);
      } else if (isSameElement(twin, block)) {
        continue;
      } else if (block.localName === 'tc') {
        closeGap(twin);
        last = this.#add(block, container, last);
      } else if (/^(p|sectPr)$/.test(block.localName!) && !descendants(block).some(isObject)) {
        // The editor shows what a document should have, such as a line behind a table at its end.
        last = this.#add(block, container, last);
      } else {
        throw new Error(`An edited ${block.localName} has no place in the file`);
      }
    }
    const kept = new Set(twins.values());
    for (const block of shown.filter((one) => !kept.has(one))) {
      const own = originalOf(block);
      if (block.localName === 'tc' && !own) closeGap(block);
      if (own) remove(own);
      else for (const object of this.#objectsOf(block)) removeObject(object);
    }
    this.#returnBoxes(edited, last ?? container);
  }

  #change(own: Element, twin: Element, block: Element) {
    if (block.localName === 'sectPr') return changeProperties(own, twin, block, this.#base.keyOf);
    const kinds = [...elementsOf(twin), ...elementsOf(block)].filter(isProperties);
    for (const name of new Set(kinds.map(({ localName }) => localName!))) {
      const [before, properties] = [childNamed(twin, name), childNamed(block, name)];
      if (before && properties && isSameElement(before, properties)) continue;
      const present = childNamed(own, name) ?? (properties && this.#emptyProperties(own, properties));
      if (present) changeProperties(present, before, properties, this.#base.keyOf);
    }
    if (block.localName === 'p') {
      mergeText({ original: own, base: twin, next: block }, this.#base, this.#originals);
    } else {
      const inside = (element: Element) => childNamed(element, 'sdtContent') ?? element;
      this.blocks(inside(own), inside(twin), inside(block));
    }
  }

  #emptyProperties(own: Element, properties: Element) {
    const empty = own.ownerDocument!.importNode(properties, false);
    insertAfter(own, empty, undefined);
    return empty;
  }

  #add(block: Element, container: Element, last: Element | undefined): Element {
    const copy = copyOf(block);
    restoreObjects(copy, this.#originals);
    this.#originals.restoreFormats(copy);
    const added = this.#original.document.importNode(copy, true);
    // A copied paragraph brings the id of its source along.
    for (const element of [added, ...descendants(added)]) element.removeAttribute?.('w14:paraId');

    const place = last ?? elementsOf(container).filter(isProperties).at(-1);
    let outer = place;
    while (outer && isLastOfControl(outer)) outer = closest(outer, 'sdt');
    insertAfter(outer?.parentNode ?? container, added, outer);
    return added;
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
    return elementsOf(this.#base.root).some((one) => !paragraphId(one) && isSameElement(one, block));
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
      let shown = closest(this.#base.paragraphs.get(id) ?? null, name);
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

function removeObject(object: Element) {
  const run = object.parentNode as Element | null;
  remove(object);
  if (run && elementsOf(run).every(({ localName }) => localName === 'rPr')) remove(run);
}
