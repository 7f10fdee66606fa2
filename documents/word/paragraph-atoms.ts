import type { Element } from '@xmldom/xmldom';
import { isText, keepBlanks } from './parting.ts';
import { childNamed, descendants, elementsOf, remove } from '../xml-tree.ts';

/** The smallest piece of a paragraph that a user can type or delete: a letter, a tab, a picture. */
export type Atom = {
  /** The text element or object that holds it. */
  node: Element;
  offset: number;
  /** The letter itself, else what kind of thing it is. */
  value: string;
  /** A letter that was deleted or moved away under tracking. */
  isDeleted: boolean;
  isInField: boolean;
  /** Value and surroundings without the format, for comparing versions that the same program wrote. */
  key: string;
  /** Pieces of one field or content control share a number and stay together; others have 0. */
  group: number;
};

/** A field, and which atoms it shows. */
type Field = {
  /** What belongs to it, but is no text. */
  signs: Element[];
  from: number;
  to: number;
};
export type Atoms = { list: Atom[]; fields: Field[] };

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
  'customXml',
  'bdo',
  'dir',
  'fldSimple',
  'sdt',
  'sdtContent'
]);
const heldTogether = new Set(['fldSimple', 'sdt']);

export const isObject = (element: Element) => objects.has(element.localName ?? '');

/** `keyOf` writes an element so that it can be compared with its counterpart. */
export function readAtoms(paragraph: Element, keyOf: (element: Element) => string): Atoms {
  const reader = new AtomReader(keyOf, findShownFields(paragraph));
  reader.readInside(paragraph, '', 0);
  return reader;
}

class AtomReader implements Atoms {
  readonly list: Atom[] = [];
  readonly fields: Field[] = [];
  readonly #keyOf: (element: Element) => string;
  /** Where the fields begin that the editor shows. */
  readonly #shownFields: Set<Element>;
  #groups = 0;
  #field = 0;
  /** Until a field has a result it says what it shows, which nobody sees. */
  readonly #openFields: (Field & { hasResult: boolean; isShown: boolean })[] = [];

  constructor(keyOf: (element: Element) => string, shownFields: Set<Element>) {
    this.#keyOf = keyOf;
    this.#shownFields = shownFields;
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
        // It is there without a letter, too.
        if (own !== group) this.#add(child, fieldKind(child.getAttribute('w:instr')), name + around, own);
        const start = this.list.length;
        this.readInside(child, `${around}/${name} ${target}`, own);
        if (name === 'fldSimple') this.#leaveBlank(start);
      }
    }
  }

  #readRun(run: Element, around: string, group: number) {
    for (const child of elementsOf(run)) {
      const name = child.localName ?? '';
      if (isText(child)) {
        if (this.#openFields.some(({ hasResult }) => !hasResult)) {
          this.#openFields.at(-1)!.signs.push(child);
          continue;
        }
        let at = 0;
        for (const letter of child.textContent ?? '') {
          this.#add(child, letter, letter + around, group, at);
          at += letter.length;
        }
      } else if (signs.has(name)) this.#add(child, signKind(child), this.#keyOf(child) + around, group);
      else if (objects.has(name)) this.#add(child, 'object', this.#keyOf(child) + around, group);
      else if (name === 'fldChar' || name === 'instrText') this.#readField(child, around, group);
    }
  }

  #readField(sign: Element, around: string, group: number) {
    const kind = sign.getAttribute('w:fldCharType');
    if (kind === 'begin') {
      const isShown = !this.#field && this.#shownFields.has(sign);
      const from = this.list.length;
      this.#openFields.push({ signs: [], from, to: from, hasResult: false, isShown });
      if (isShown) {
        this.#field = group || ++this.#groups;
        this.#add(sign, 'group', `field${around}`, group);
      }
    }
    const field = kind === 'end' ? this.#openFields.pop() : this.#openFields.at(-1);
    field?.signs.push(sign);
    if (kind === 'separate' && field) field.hasResult = true;
    if (!kind && field?.isShown && field.signs.length === 2)
      this.list[field.from]!.value = fieldKind(sign.textContent);
    if (kind === 'end' && field) this.#endField(field);
  }

  #endField(field: Field & { isShown: boolean }) {
    const outer = this.#openFields.at(-1);
    if (outer?.hasResult === false) {
      outer.signs.push(...field.signs);
      return;
    }
    if (field.isShown) {
      field.signs.push(...this.#leaveBlank(field.from + 1));
      this.#field = 0;
    }
    this.fields.push({ ...field, to: this.list.length });
  }

  /** For a field without a value the editor writes a blank. */
  #leaveBlank(start: number) {
    const [value, ...others] = this.list.slice(start);
    if (value?.value !== ' ' || others.length) return [];
    this.list.pop();
    return [value.node];
  }

  #add(node: Element, value: string, key: string, group: number, offset = 0) {
    // The editor shows a note that is referred to twice in a row as one.
    const last = this.list.at(-1);
    if (isNote(node) && last && isSameNote(last.node, node)) group ||= last.group ||= ++this.#groups;
    const isDeleted = node.localName === 'delText' || key.includes('/moveFrom ');
    const isInField = this.#field > 0 || key.includes('/fldSimple ');
    this.list.push({ node, offset, value, isDeleted, isInField, key, group: group || this.#field });
  }
}

/**
 * Where the fields begin that lie in this paragraph as a whole and show nothing but text. Others, such as a table of
 * contents, are text for the editor; their signs stay whatever is edited.
 */
function findShownFields(paragraph: Element) {
  const shown = new Set<Element>();
  const open: { begin: Element; hasResult: boolean; holdsField: boolean }[] = [];
  for (const sign of descendants(paragraph)) {
    if (sign.localName !== 'fldChar') continue;
    const kind = sign.getAttribute('w:fldCharType');
    if (kind === 'begin') open.push({ begin: sign, hasResult: false, holdsField: false });
    const field = kind === 'end' ? open.pop() : open.at(-1);
    if (kind === 'separate' && field) field.hasResult = true;
    if (kind !== 'end' || !field) continue;
    if (!field.holdsField) shown.add(field.begin);
    const outer = open.at(-1);
    if (outer?.hasResult) outer.holdsField = true;
  }
  return shown;
}

/** The editor shows new lines, but no new columns and pages. */
function signKind(sign: Element) {
  const type = sign.getAttribute('w:type');
  return type === 'page' || type === 'column'
    ? `br ${type}`
    : sign.localName === 'cr'
      ? 'br'
      : sign.localName!;
}

/** The number of a footnote or endnote in the text. */
export const isNote = ({ localName }: Element) => /^(foot|end)noteReference$/.test(localName!);
const isSameNote = (one: Element, other: Element) =>
  one.localName === other.localName && one.getAttribute('w:id') === other.getAttribute('w:id');

/** The first word of what a field says tells it apart from others. */
const fieldKind = (instruction: string | null) => `field ${/\w+/.exec(instruction ?? '')?.[0]}`;

export const formatOf = ({ node }: Atom) => childNamed(node.parentNode, 'rPr');

/** The editor shows a paragraph that begins with a page break at the top of the next page, and so it is written there. */
export function startOfPage(atoms: Atom[]) {
  const start = atoms.findIndex(({ value }) => value !== 'br page');
  return start < 0 ? atoms.length : start;
}

/** Takes atoms out of their paragraph, with the runs, links and fields that they leave empty. */
export function dropAtoms({ list, fields }: Atoms, isDropped: (atom: Atom, index: number) => boolean) {
  const dropped = new Set(list.filter(isDropped));
  const emptied = new Set<Element>();
  const drop = (node: Element) => {
    if (node.parentNode) emptied.add(node.parentNode as Element);
    remove(node);
  };
  for (const [node, atoms] of Map.groupBy(dropped, (atom) => atom.node)) {
    const gone = new Set(atoms.map(({ offset }) => offset));
    let at = 0;
    let rest = '';
    for (const letter of isText(node) ? node.textContent! : '') {
      if (!gone.has(at)) rest += letter;
      at += letter.length;
    }
    if (!rest) drop(node);
    else {
      node.textContent = rest;
      keepBlanks(node);
    }
  }
  for (const { signs, from, to } of fields) {
    if (to > from && list.slice(from, to).every((atom) => dropped.has(atom))) signs.forEach(drop);
  }
  emptied.forEach(removeEmpty);
}

function removeEmpty(element: Element) {
  if (
    !/^(r|hyperlink|ins|del|moveFrom|moveTo|smartTag|customXml|bdo|dir|fldSimple|sdt|sdtContent)$/.test(
      element.localName ?? ''
    )
  )
    return;
  if (elementsOf(element).some(({ localName }) => !localName?.endsWith('Pr'))) return;
  const parent = element.parentNode as Element | null;
  remove(element);
  if (parent) removeEmpty(parent);
}

/** Marks stand between the letters and show nothing; a document has each of them once. */
export const isMark = ({ localName }: Element) =>
  /^(bookmark|commentRange|commentReference|moveFromRange|moveToRange|permStart|permEnd|proofErr)/.test(
    localName ?? ''
  );

export function removeMark(mark: Element) {
  const around = mark.parentNode as Element;
  remove(mark);
  if (around.localName === 'r') removeEmpty(around);
}

export function removeObject(object: Element) {
  const run = object.parentNode as Element | null;
  remove(object);
  if (run && elementsOf(run).every(({ localName }) => localName === 'rPr')) remove(run);
}
