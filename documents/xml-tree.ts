import { DOMParser, XMLSerializer, type Document, type Element, type Node } from '@xmldom/xmldom';

// The browser's own tree is many times faster. Node and web workers have none.
const isInPage = typeof globalThis.DOMParser === 'function';
const writer = isInPage ? (new globalThis.XMLSerializer() as unknown as XMLSerializer) : new XMLSerializer();

export function parseXml(text: string): Document {
  if (isInPage) {
    const document = new globalThis.DOMParser().parseFromString(text, 'text/xml');
    const fault = document.getElementsByTagName('parsererror')[0];
    if (fault) throw new Error(`The document is damaged: ${fault.textContent}`);
    return document as unknown as Document;
  }
  return new DOMParser({
    // Nobody needs the lines and columns, and large documents have a hundred thousand elements.
    locator: false,
    // The parser would take a line break within a text, as many programs write it, for one between tags.
    normalizeLineEndings: (source) => source.replace(/\r\n?/g, '\n'),
    onError: (level, message) => {
      if (level !== 'warning') throw new Error(`The document is damaged: ${message}`);
    }
  }).parseFromString(text, 'text/xml');
}

export const writeXml = (node: Node) => writer.serializeToString(node);

export function elementsOf(node: Node | null | undefined): Element[] {
  const elements: Element[] = [];
  for (let child = node?.firstChild; child; child = child.nextSibling) {
    if (child.nodeType === 1) elements.push(child as Element);
  }
  return elements;
}

export function childNamed(node: Node | null | undefined, name: string): Element | undefined {
  for (let child = node?.firstChild; child; child = child.nextSibling) {
    if ((child as Element).localName === name) return child as Element;
  }
}

export const copyOf = <Kind extends Node>(node: Kind) => node.cloneNode(true) as Kind;

/** All elements below a node, in the order of the document. */
export function descendants(node: Node, found: Element[] = []): Element[] {
  for (let child = node.firstChild; child; child = child.nextSibling) {
    if (child.nodeType !== 1) continue;
    found.push(child as Element);
    descendants(child, found);
  }
  return found;
}

/** The nearest element of that name around this one, or this one itself. */
export function closest(node: Node | null, name: string): Element | undefined {
  for (let at = node; at; at = at.parentNode) if ((at as Element).localName === name) return at as Element;
}

export const remove = (node: Node) => node.parentNode?.removeChild(node);

/** Puts a node behind another, or first where there is none. */
export const insertAfter = (parent: Node, node: Node, before: Node | null | undefined) =>
  parent.insertBefore(node, before ? before.nextSibling : parent.firstChild);
