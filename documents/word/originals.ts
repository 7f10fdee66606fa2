import type { Element } from '@xmldom/xmldom';
import { findPlaces, type Places } from './edited-pieces.ts';
import { formatOf, isNote, isObject, readAtoms, startOfPage, type Atom } from './paragraph-atoms.ts';
import { changedFormat, changedProperties, setFormat } from './property-order.ts';
import { keepMark } from './shown-word.ts';
import { childNamed, closest, copyOf, descendants, elementsOf, remove } from '../xml-tree.ts';
import type { Version } from './versions.ts';

/** A format of the original, and what the editor made of it. */
export type Format = { own: Element | undefined; shown: Element | undefined };

/**
 * What the editor made of the original's formats and objects, learned from the file as it wrote it before any edit.
 * So text that is typed or pasted later can carry the original's own.
 */
export class Originals {
  readonly #opened: Version;
  /** Else what isn't known here may be known elsewhere in the document. */
  readonly #isWhole: boolean;
  /** By the style of the paragraph and what the editor made of them. */
  readonly #formats = new Map<string, Map<string, Format>>();
  /** By the paragraph that the editor showed. */
  readonly #formatsIn = new Map<Element, Format[]>();
  /** By what the editor made of them; it may make the same of several, such as of a logo that comes twice. */
  readonly #objects = new Map<string, Element[]>();
  readonly #formatsOfObjects = new Map<Element, Element | undefined>();

  constructor(original: Version, opened: Version, isWhole: boolean) {
    this.#opened = opened;
    this.#isWhole = isWhole;
    for (const element of descendants(original.root)) {
      if (!isObject(element)) continue;
      this.#knowObject(drawingId(element) ?? original.keyOf(element), element);
      this.#formatsOfObjects.set(element, childNamed(element.parentNode, 'rPr'));
    }
    for (const [id, shown] of opened.paragraphs) {
      const own = original.paragraphs.get(id);
      if (own) this.#learn(own, shown);
    }
  }

  #knowObject(key: string, own: Element) {
    const known = this.#objects.get(key);
    if (known) known.push(own);
    else this.#objects.set(key, [own]);
  }

  #learn(own: Element, shown: Element) {
    const [ownObjects, shownObjects] = [own, shown].map(objectsIn) as [Element[], Element[]];
    if (ownObjects.length === shownObjects.length) {
      shownObjects.forEach((object, at) => this.#knowObject(this.#opened.keyOf(object), ownObjects[at]!));
    }
    const style = styleOf(shown);
    const isInTable = Boolean(closest(own, 'tbl'));
    const compared = this.#compare(own, shown);
    const formats = formatsOf(...compared);
    this.#formatsIn.set(shown, formats);
    const ofParagraph = { own: childNamed(own, 'pPr'), shown: childNamed(shown, 'pPr') };
    // A page break at the start of its text the editor writes into its format, too.
    if (startOfPage(compared[0]) > 0 && !childNamed(ofParagraph.own, 'pageBreakBefore'))
      ofParagraph.shown = withoutPage(ofParagraph.shown);
    for (const format of [ofParagraph, ...formats]) {
      // The style of a table, such as its bold head, says nothing about text elsewhere that somebody makes bold.
      const isOfTable = elementsOf(format.shown).some(({ localName }) => !childNamed(format.own, localName!));
      if (isInTable && isOfTable) continue;
      const kind = `${(format.shown ?? format.own)?.localName ?? 'rPr'} ${style}`;
      const known = this.#formats.get(kind) ?? new Map<string, Format>();
      const key = format.shown ? this.#opened.keyOf(format.shown) : '';
      // Copied, since the user may have changed this very paragraph.
      if (!known.has(key))
        this.#formats.set(kind, known.set(key, { ...format, own: format.own && copyOf(format.own) }));
    }
  }

  #compare(own: Element, shown: Element) {
    const [atoms, shownAtoms] = [own, shown].map(
      (paragraph) => readAtoms(paragraph, this.#opened.keyOf).list
    ) as [Atom[], Atom[]];
    return [atoms, shownAtoms, findPlaces(atoms, shownAtoms, this.isSameObject)] as const;
  }

  hasOtherStyle = (one: Element, other: Element) => styleOf(one) !== styleOf(other);

  /** How the editor shows text that says nothing but the style of its paragraph. */
  #plainIn(paragraph: Element) {
    const looks = [...(this.#formats.get(`rPr ${styleOf(paragraph)}`)?.values() ?? [])];
    const look = looks.find(({ own }) => !own) ?? looks[0];
    if (!look?.own) return look?.shown;
    // Where all text says something itself, nobody knows what its style says of it.
    const plain = copyOf(look.shown ?? look.own);
    for (const said of elementsOf(look.own)) {
      const unknown = childNamed(plain, said.localName!) ?? copyOf(said);
      unknown.setAttribute('w:val', '?');
      plain.appendChild(unknown);
    }
    return plain;
  }

  /** A format without what the style of the paragraph says already. `look` is how the editor shows it. */
  withoutStyle(format: Element | undefined, look: Element | undefined, paragraph: Element) {
    const plain = this.#plainIn(paragraph);
    const own = changedProperties(plain, look, this.#opened.keyOf);
    for (const one of elementsOf(format))
      if (childNamed(plain, one.localName!) && !own.includes(one.localName!)) remove(one);
    return format;
  }

  /** Text that moves into a paragraph of another style keeps its look, which from now on it has to say itself. */
  keepLook(own: Element, shown: Element, next: Element) {
    if (!this.hasOtherStyle(shown, next)) return;
    const plain = this.#plainIn(next);
    const [atoms, shownAtoms, places] = this.#compare(own, shown);
    const runs = new Map<Element, Element | undefined>();
    for (const [at, place] of places.entries())
      if (place !== undefined) runs.set(atoms[place]!.node.parentNode as Element, formatOf(shownAtoms[at]!));
    for (const [run, look] of runs) {
      if (run.localName === 'r')
        setFormat(run, changedFormat(childNamed(run, 'rPr'), plain, look, this.#opened.keyOf));
    }
  }

  /**
   * Gives an element that the editor wrote the original's formats again: each run the most similar one, with what is
   * different. How a paragraph looks says best how text should that is typed there.
   */
  restoreFormats(element: Element, near: Format[] = []) {
    const keyOf = this.#opened.keyOf;
    for (const around of [element, ...descendants(element)]) {
      if (around.localName !== 'r' && around.localName !== 'p') continue;
      const edited = childNamed(around, `${around.localName}Pr`);
      // Of a tab or a new line the editor writes no format. It stands as what is typed before it, or else beside it.
      if (!edited && elementsOf(around).every(({ localName }) => /^(tab|br)$/.test(localName!))) {
        const before = around.previousSibling;
        setFormat(around, before?.localName === 'r' ? childNamed(before, 'rPr') : near[0]?.own);
        continue;
      }
      const style = styleOf(closest(around, 'p') ?? element);
      const known =
        around.localName === 'r' && near.length > 0 ? near : this.#known(`${around.localName}Pr ${style}`);
      const differences = known.map(({ shown }) => changedProperties(shown, edited, keyOf).length);
      const { own, shown } = known[differences.indexOf(Math.min(...differences))] ?? {};
      const format = own && copyOf(own);
      for (const one of elementsOf(format)) if (belongsToOnePlace(one)) remove(one);
      setFormat(around, changedFormat(format, shown, edited, keyOf));
    }
  }

  /** The formats that the text of a paragraph had when the document opened. */
  formatsIn = (shown: Element): Format[] => this.#formatsIn.get(shown) ?? [];

  /** The formats of a paragraph that was there before, for a new one of its style behind it. */
  formatsFor(block: Element, before: Element | undefined): Format[] {
    const isAlike = before && block.localName === 'p' && styleOf(block) === styleOf(before);
    return isAlike ? this.formatsIn(before) : [];
  }

  #known(kind: string): Format[] {
    const known = this.#formats.get(kind);
    if (!known) this.requireWhole();
    return [...(known?.values() ?? [])];
  }

  /** The original of a picture, chart, text box or note that the editor wrote. */
  objectFor(object: Element): Element | undefined {
    const [known] = this.#knownObjects(object);
    if (!known) this.requireWhole();
    return known;
  }

  /** What the original says of the run around an object, such as that the number of a note stands higher. */
  formatOfObject = (own: Element) => this.#formatsOfObjects.get(own);

  /** Whether the editor shows an object of the original by another. */
  readonly isSameObject = ({ node: own }: Atom, { node: shown }: Atom) => {
    const known = this.#knownObjects(shown);
    return known.length > 0 ? known.includes(own) : isNote(own) === isNote(shown);
  };

  #knownObjects(object: Element) {
    const properties = drawingProperties(object);
    const description = properties?.getAttribute('descr') ?? '';
    const key = description.startsWith(keepMark)
      ? description.slice(keepMark.length)
      : (shapeNumber(object) ?? this.#opened.keyOf(object));
    return this.#objects.get(key) ?? [];
  }

  /** Refuses to go on where only the whole part can tell. */
  requireWhole() {
    if (!this.#isWhole) throw new Error('This may come from elsewhere in the document');
  }
}

/** What the editor made of the formats that the text of a paragraph has. Fields and notes have their own. */
export function formatsOf(own: Atom[], shown: Atom[], places: Places): Format[] {
  const formats: Format[] = [];
  for (const [at, place] of places.entries()) {
    if (place === undefined || shown[at]!.group > 0 || shown[at]!.value === 'object') continue;
    const format = { own: formatOf(own[place]!), shown: formatOf(shown[at]!) };
    const last = formats.at(-1);
    if (last?.own !== format.own || last?.shown !== format.shown || !last) formats.push(format);
  }
  return formats;
}

function withoutPage(shown: Element | undefined) {
  const format = shown && copyOf(shown);
  const sign = childNamed(format, 'pageBreakBefore');
  if (sign) remove(sign);
  return format;
}

const belongsToOnePlace = ({ localName }: Element) => /Change$|^(sectPr|ins|del)$/.test(localName!);

export const objectsIn = (element: Element): Element[] =>
  elementsOf(element).flatMap((child) => (isObject(child) ? [child] : objectsIn(child)));

function drawingProperties(object: Element) {
  for (const element of descendants(object)) if (element.localName === 'docPr') return element;
}
export const drawingId = (object: Element) => drawingProperties(object)?.getAttribute('id') ?? undefined;
/** Shapes, such as text boxes, are the only ones whose number the editor keeps. */
export const shapeNumber = (object: Element) =>
  drawingProperties(object)?.getAttribute('name')?.startsWith('Shape ') ? drawingId(object) : undefined;

export const styleOf = (paragraph: Element) =>
  childNamed(childNamed(paragraph, 'pPr'), 'pStyle')?.getAttribute('w:val') ?? '';
