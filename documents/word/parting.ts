import type { Element } from '@xmldom/xmldom';
import type { Atom, Atoms } from './paragraph-atoms.ts';
import { childNamed, copyOf, elementsOf, insertAfter, remove } from '../xml-tree.ts';

type Place = { node: Element; offset: number };

/**
 * Parts what stands around a place, such as a run and the link that holds it, up to but not including `top`. Answers the
 * element that begins at that place.
 */
export function partBefore(top: Element, { node, offset }: Place): Element {
  let second = offset > 0 ? cutText(node, offset) : node;
  while (second.parentNode !== top) {
    const parent = second.parentNode as Element;
    const content = elementsOf(parent).filter((one) => !isProperties(one));
    if (content[0] !== second) {
      const half = parent.cloneNode(false) as Element;
      for (const one of elementsOf(parent).filter(isProperties)) half.appendChild(copyOf(one));
      for (const one of content.slice(content.indexOf(second))) half.appendChild(one);
      insertAfter(parent.parentNode!, half, parent);
      second = half;
    } else second = parent;
  }
  return second;
}

const isProperties = ({ localName }: Element) => localName!.endsWith('Pr');

function cutText(text: Element, offset: number) {
  const second = copyOf(text);
  const letters = text.textContent ?? '';
  for (const [half, content] of [
    [text, letters.slice(0, offset)],
    [second, letters.slice(offset)]
  ] as const) {
    half.textContent = content;
    keepBlanks(half);
  }
  insertAfter(text.parentNode!, second, text);
  return second;
}

/**
 * A link or tracked change in which somebody has written is one again, together with what is new in it. Those that were
 * `present` side by side stay two.
 */
export function joinParts(paragraph: Element, present: Set<Element>) {
  let last: Element | undefined;
  for (const part of elementsOf(paragraph)) {
    if (!last || (present.has(last) && present.has(part)) || !isSamePart(last, part)) {
      last = part;
      continue;
    }
    for (const { name, value } of part.attributes)
      if (!last.hasAttribute(name)) last.setAttribute(name, value);
    for (const one of elementsOf(part)) if (!isProperties(one)) last.appendChild(one);
    remove(part);
  }
}

function isSamePart(one: Element, other: Element) {
  if (
    one.nodeName !== other.nodeName ||
    !/^(hyperlink|ins|del|moveFrom|moveTo|smartTag|customXml|bdo|dir)$/.test(one.localName!)
  )
    return false;
  const shared = [...one.attributes].filter(({ name }) => other.hasAttribute(name));
  return shared.length > 0 && shared.every(({ name, value }) => other.getAttribute(name) === value);
}

/** Gives what stands from one atom to another, both in the same run, a run of its own. */
export function runOf(first: Atom, last: Atom): Element {
  const run = first.node.parentNode as Element;
  const around = run.parentNode as Element;
  const end = last.offset + last.value.length;
  const next = elementsOf(run)[elementsOf(run).indexOf(last.node) + 1];
  if (isText(last.node) && end < last.node.textContent!.length)
    partBefore(around, { node: last.node, offset: end });
  else if (next) partBefore(around, { node: next, offset: 0 });
  return partBefore(around, first);
}

/** Word drops blanks at the ends of a text unless told otherwise. */
export function keepBlanks(text: Element) {
  if (/^\s|\s$/.test(text.textContent ?? '')) text.setAttribute('xml:space', 'preserve');
}

export const isText = ({ localName }: Element) => localName === 't' || localName === 'delText';

/** The child behind which something new goes; what stood around that place is parted where necessary. */
export function placeBehind(paragraph: Element, { list, fields }: Atoms, at: number): Element | undefined {
  const [before, after] = [list[at - 1], list[at]];
  if (!before) return childNamed(paragraph, 'pPr');
  const childAround = (node: Element) => {
    let child = node;
    while (child.parentNode !== paragraph) child = child.parentNode as Element;
    return child;
  };
  // Text typed behind a field must not become part of it.
  const field = fields.findLast(({ from, to }) => from < at && to === at);
  const last = field?.signs.findLast(({ localName }) => localName === 'fldChar') ?? before.node;
  if (after && childAround(after.node) === childAround(last)) partBefore(paragraph, after);
  return childAround(last);
}
