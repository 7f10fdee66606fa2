import type { Element } from '@xmldom/xmldom';
import { isObject } from './paragraph-atoms.ts';
import { sortProperties } from './property-order.ts';
import { keepMark } from './shown-word.ts';
import { childNamed, closest, copyOf, descendants, elementsOf } from '../xml-tree.ts';
import type { Version } from './versions.ts';

/**
 * What the editor made of the original's formats and objects, learned from the file as it wrote it before any edit.
 * So text that is typed or pasted later can carry the original's own.
 */
export class Originals {
  readonly #original: Version;
  readonly #base: Version;
  /** Else what isn't known here may be known elsewhere in the document. */
  readonly #isWhole: boolean;
  readonly #formats = new Map<string, Element | undefined>();
  /** Properties that the editor adds by itself. */
  readonly #additions = new Set<string>();
  readonly #objects = new Map<string, Element>();

  constructor(original: Version, base: Version, isWhole: boolean) {
    this.#original = original;
    this.#base = base;
    this.#isWhole = isWhole;
    for (const element of descendants(original.root)) {
      if (isObject(element)) this.#objects.set(drawingId(element) ?? original.keyOf(element), element);
    }
    for (const [id, shown] of base.paragraphs) {
      const own = original.paragraphs.get(id);
      if (own) this.#learn(own, shown);
    }
  }

  /** Gives an element that the editor wrote the original's formats again. */
  restoreFormats(element: Element, style = styleOf(element)) {
    for (const properties of descendants(element)) {
      const name = properties.localName ?? '';
      if (name !== 'rPr' && name !== 'pPr') continue;
      const around = properties.parentNode as Element;
      if (name === 'rPr' && around.localName !== 'r') continue;
      const ownStyle = name === 'pPr' ? styleOf(around) : styleOf(enclosingParagraph(around)) || style;
      const key = this.#keyOf(properties, ownStyle);
      if (this.#formats.has(key)) {
        const known = this.#formats.get(key);
        if (known) around.replaceChild(copyOf(known), properties);
        else around.removeChild(properties);
      } else {
        this.#requireWhole();
        for (const property of elementsOf(properties)) {
          if (this.#additions.has(this.#keyOf(property, ownStyle))) properties.removeChild(property);
        }
        sortProperties(properties);
      }
    }
  }

  /** The original of a picture, chart, text box or note that the editor wrote. */
  objectFor(object: Element): Element | undefined {
    const properties = drawingProperties(object);
    const description = properties?.getAttribute('descr') ?? '';
    const key = description.startsWith(keepMark)
      ? description.slice(keepMark.length)
      : // Shapes are the only ones whose number the editor keeps.
        /^Shape /.test(properties?.getAttribute('name') ?? '')
        ? drawingId(object)!
        : this.#base.keyOf(object);
    const known = this.#objects.get(key);
    if (!known) this.#requireWhole();
    return known;
  }

  #requireWhole() {
    if (!this.#isWhole) throw new Error('This may come from elsewhere in the document');
  }

  #learn(own: Element, shown: Element) {
    const style = styleOf(shown);
    const isInTable = Boolean(closest(own, 'tbl'));
    this.#remember(childNamed(own, 'pPr'), childNamed(shown, 'pPr'), style, isInTable);
    const [ownObjects, shownObjects] = [own, shown].map(objectsIn) as [Element[], Element[]];
    if (ownObjects.length === shownObjects.length) {
      shownObjects.forEach((object, at) => this.#objects.set(this.#base.keyOf(object), ownObjects[at]!));
    }

    const ownRuns = runsOf(own);
    for (const { run, start } of runsOf(shown)) {
      const twin = ownRuns.findLast((one) => one.start <= start);
      if (twin) this.#remember(childNamed(twin.run, 'rPr'), childNamed(run, 'rPr'), style, isInTable);
    }
  }

  #remember(own: Element | undefined, shown: Element | undefined, style: string, isInTable: boolean) {
    if (!shown) return;
    const additions = elementsOf(shown).filter(({ localName }) => !childNamed(own, localName!));
    // The style of a table, such as its bold head, says nothing about text elsewhere that somebody makes bold.
    if (isInTable && additions.length > 0) return;
    const key = this.#keyOf(shown, style);
    const belongsToOnePlace = elementsOf(own).some(({ localName }) =>
      /Change$|^(sectPr|ins|del)$/.test(localName!)
    );
    if (!this.#formats.has(key) && !belongsToOnePlace) this.#formats.set(key, own);
    // Nor does a character style, such as that of links.
    if (childNamed(own, 'rStyle')) return;
    for (const property of additions) this.#additions.add(this.#keyOf(property, style));
  }

  readonly #keyOf = (properties: Element, style: string) => `${style}|${this.#original.keyOf(properties)}`;
}

/** The runs with text, and how many letters stand before each. */
function runsOf(paragraph: Element) {
  let start = 0;
  const runs: { run: Element; start: number }[] = [];
  for (const text of descendants(paragraph)) {
    if (text.localName !== 't' && text.localName !== 'delText') continue;
    const run = text.parentNode as Element;
    if (runs.at(-1)?.run !== run) runs.push({ run, start });
    start += text.textContent?.length ?? 0;
  }
  return runs;
}

const objectsIn = (element: Element): Element[] =>
  elementsOf(element).flatMap((child) => (isObject(child) ? [child] : objectsIn(child)));

function drawingProperties(object: Element) {
  for (const element of descendants(object)) if (element.localName === 'docPr') return element;
}
const drawingId = (object: Element) => drawingProperties(object)?.getAttribute('id') ?? undefined;

function enclosingParagraph(element: Element) {
  let at: Element | null = element;
  while (at && at.localName !== 'p') at = at.parentNode as Element | null;
  return at ?? element;
}
const styleOf = (paragraph: Element) =>
  childNamed(childNamed(paragraph, 'pPr'), 'pStyle')?.getAttribute('w:val') ?? '';
