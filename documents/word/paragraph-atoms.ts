import type { Element } from '@xmldom/xmldom';
import { descendants, elementsOf, remove } from '../xml-tree.ts';

/** The smallest piece of a paragraph that a user can type or delete: a letter, a tab, a picture. */
export type Atom = {
  /** The text element or object that holds it. */
  node: Element;
  offset: number;
  /** The letter itself, else what kind of thing it is. */
  value: string;
  /** A letter that was deleted or moved away under tracking. */
  isDeleted: boolean;
  /** Value, formatting and surroundings, for comparing versions that the same program wrote. */
  key: string;
  /** Pieces of one field or content control share a number and stay together; others have 0. */
  group: number;
};

export type Atoms = { list: Atom[]; fieldRuns: { run: Element; group: number }[] };

const objects = new Set([
  'drawing',
  'pict',
  'object',
  'AlternateContent',
  'footnoteReference',
  'endnoteReference',
  'oMath',
  'oMathPara'
]);
const signs = new Set(['tab', 'br', 'cr', 'noBreakHyphen', 'softHyphen', 'sym', 'ptab']);
const wrappers = new Set([
  'hyperlink',
  'ins',
  'del',
  'moveFrom',
  'moveTo',
  'smartTag',
  'fldSimple',
  'sdt',
  'sdtContent'
]);
const heldTogether = new Set(['fldSimple', 'sdt']);

export const isObject = (element: Element) => objects.has(element.localName ?? '');

/** `keyOf` writes an element so that it can be compared with its counterpart. */
export function readAtoms(paragraph: Element, keyOf: (element: Element) => string): Atoms {
  const reader = new AtomReader(keyOf, fieldsWithin(paragraph));
  reader.readInside(paragraph, '', 0);
  return reader;
}

class AtomReader implements Atoms {
  readonly list: Atom[] = [];
  readonly fieldRuns: Atoms['fieldRuns'] = [];
  readonly #keyOf: (element: Element) => string;
  readonly #fieldsWithin: Set<Element>;
  #groups = 0;
  #field = 0;
  #fieldDepth = 0;

  constructor(keyOf: (element: Element) => string, fields: Set<Element>) {
    this.#keyOf = keyOf;
    this.#fieldsWithin = fields;
  }

  /** `around` names the links and tracked changes that stand around these elements. */
  readInside(parent: Element, around: string, group: number) {
    for (const child of elementsOf(parent)) {
      const name = child.localName ?? '';
      if (name === 'r') this.#readRun(child, around, group);
      else if (objects.has(name)) this.#add(child, 'object', this.#keyOf(child) + around, group);
      else if (wrappers.has(name)) {
        const target = child.getAttribute('r:id') ?? child.getAttribute('w:anchor') ?? '';
        const own = heldTogether.has(name) && !group ? ++this.#groups : group;
        this.readInside(child, `${around}/${name} ${target}`, own);
      }
    }
  }

  #readRun(run: Element, around: string, group: number) {
    let context = around;
    for (const child of elementsOf(run)) {
      const name = child.localName ?? '';
      if (name === 'rPr') context = `|${this.#keyOf(child)}|${around}`;
      else if (isText(child)) {
        const text = child.textContent ?? '';
        for (let at = 0; at < text.length; at++) this.#add(child, text[at]!, text[at]! + context, group, at);
      } else if (signs.has(name)) this.#add(child, name, this.#keyOf(child) + context, group);
      else if (objects.has(name)) this.#add(child, 'object', this.#keyOf(child) + context, group);
      else if (name === 'fldChar' || name === 'instrText') this.#readField(run, child);
    }
  }

  #readField(run: Element, sign: Element) {
    const isEdge = this.#fieldsWithin.has(sign);
    const kind = sign.getAttribute('w:fldCharType');
    if (isEdge && kind === 'begin' && this.#fieldDepth++ === 0) this.#field = ++this.#groups;
    if (this.#fieldDepth) this.fieldRuns.push({ run, group: this.#field });
    if (isEdge && kind === 'end' && --this.#fieldDepth === 0) this.#field = 0;
  }

  #add(node: Element, value: string, key: string, group: number, offset = 0) {
    const isDeleted = node.localName === 'delText' || key.includes('/moveFrom ');
    this.list.push({ node, offset, value, isDeleted, key, group: group || this.#field });
  }
}

/**
 * Where the fields begin and end that lie in this paragraph as a whole. Others, such as a table of contents, go on in
 * the next one; their signs stay whatever is edited.
 */
function fieldsWithin(paragraph: Element) {
  const within = new Set<Element>();
  const open: Element[] = [];
  for (const sign of descendants(paragraph)) {
    if (sign.localName !== 'fldChar') continue;
    const kind = sign.getAttribute('w:fldCharType');
    if (kind === 'begin') open.push(sign);
    const begin = kind === 'end' && open.pop();
    if (begin) within.add(begin).add(sign);
  }
  return within;
}

const isText = ({ localName }: Element) => localName === 't' || localName === 'delText';

/** Takes atoms out of their paragraph, with the runs, links and fields that they leave empty. */
export function dropAtoms(
  { list, fieldRuns }: Atoms,
  isDropped: (atom: Atom, index: number) => boolean,
  { emptyFields = false } = {}
) {
  const dropped = list.filter(isDropped);
  const droppedSet = new Set(dropped);
  const kept = new Set(list.filter((atom) => !droppedSet.has(atom)).map(({ group }) => group));
  const emptied = new Set<Element>();

  for (const [node, atoms] of Map.groupBy(dropped, (atom) => atom.node)) {
    const parent = node.parentNode as Element;
    const gone = new Set(atoms.map(({ offset }) => offset));
    const rest = isText(node)
      ? (node.textContent ?? '')
          .split('')
          .filter((_, at) => !gone.has(at))
          .join('')
      : '';
    if (rest) {
      node.textContent = rest;
      keepBlanks(node);
    } else {
      remove(node);
      emptied.add(parent);
    }
  }
  for (const { run, group } of fieldRuns) {
    const isGone = !kept.has(group) && (emptyFields || dropped.some((atom) => atom.group === group));
    if (!isGone || !run.parentNode) continue;
    emptied.add(run.parentNode as Element);
    remove(run);
  }
  emptied.forEach(removeEmpty);
}

function removeEmpty(element: Element) {
  if (
    !/^(r|hyperlink|ins|del|moveFrom|moveTo|smartTag|fldSimple|sdt|sdtContent)$/.test(element.localName ?? '')
  )
    return;
  if (elementsOf(element).some(({ localName }) => !localName?.endsWith('Pr'))) return;
  const parent = element.parentNode as Element | null;
  remove(element);
  if (parent) removeEmpty(parent);
}

/** Word drops blanks at the ends of a text unless told otherwise. */
export function keepBlanks(text: Element) {
  text.setAttribute('xml:space', 'preserve');
}

/** Marks that stand between the letters and show nothing: a paragraph has them from one source only. */
export function removeMarks(paragraph: Element) {
  for (const element of descendants(paragraph)) {
    const name = element.localName ?? '';
    if (/^(bookmark|commentRange|moveFromRange|moveToRange|permStart|permEnd|proofErr)/.test(name))
      remove(element);
    else if (name === 'commentReference') {
      const run = element.parentNode as Element;
      remove(element);
      removeEmpty(run);
    }
  }
}
