import type { Document, Element } from '@xmldom/xmldom';
import { childNamed, descendants, parseXml, writeXml } from '../xml-tree.ts';

/** A thing as the file has it, as the editor wrote it right after opening, and as the editor writes it now. */
export type Versions<Thing> = { original: Thing; opened: Thing; edited: Thing };

/** One version of a part, with its paragraphs by the ids that all versions share. */
export class Version {
  readonly document: Document;
  readonly paragraphs = new Map<string, Element>();
  readonly #keys = new WeakMap<Element, string>();

  constructor(xml: string) {
    this.document = parseXml(xml);
    for (const element of descendants(this.document)) {
      const id = element.localName === 'p' && paragraphId(element);
      if (id && !this.paragraphs.has(id)) this.paragraphs.set(id, element);
    }
  }

  get root(): Element {
    const { documentElement } = this.document;
    return childNamed(documentElement, 'body') ?? documentElement!;
  }

  /** An element as text, without the numbers that the editor gives anew at each saving. */
  readonly keyOf = (element: Element): string => {
    let key = this.#keys.get(element);
    if (key === undefined) {
      key = writeXml(element).replace(changing, '').replace(drawings, descriptionIn);
      this.#keys.set(element, key);
    }
    return key;
  };
}

const changing = / (xmlns(:\w+)?|w14:\w+|w:rsid\w*)="[^"]*"/g;

const drawings = /<\/?(wp:docPr|pic:cNvPr)[^>]*>/g;
/** What the editor can't draw, such as a chart, is told apart by it alone. */
const descriptionIn = (properties: string) => / descr="[^"]*"/.exec(properties)?.[0] ?? '';

const isChanging = (name: string) => /^(xmlns|w14:|w:rsid)/.test(name);

/** Whether two versions of an element would have the same key, without writing them. */
export function isSameElement(one: Element, other: Element): boolean {
  if (one.nodeName !== other.nodeName) return false;
  if (/^(wp:docPr|pic:cNvPr)$/.test(one.nodeName)) {
    if (one.getAttribute('descr') !== other.getAttribute('descr')) return false;
  } else {
    let count = 0;
    for (const { name, value } of one.attributes) {
      if (isChanging(name)) continue;
      if (other.getAttribute(name) !== value) return false;
      count += 1;
    }
    for (const { name } of other.attributes) if (!isChanging(name)) count -= 1;
    if (count !== 0) return false;
  }
  let [a, b] = [one.firstChild, other.firstChild];
  for (; a && b; a = a.nextSibling, b = b.nextSibling) {
    if (a.nodeType !== b.nodeType) return false;
    const isSame = a.nodeType === 1 ? isSameElement(a as Element, b as Element) : a.nodeValue === b.nodeValue;
    if (!isSame) return false;
  }
  return !a && !b;
}

export const paragraphId = (paragraph: Element) => paragraph.getAttribute('w14:paraId') ?? '';

/** The ids of all paragraphs in a block, or its own. */
export function* idsIn(block: Element): Generator<string> {
  if (block.localName === 'p' && paragraphId(block)) yield paragraphId(block);
  for (const element of descendants(block)) {
    if (element.localName === 'p' && paragraphId(element)) yield paragraphId(element);
  }
}
