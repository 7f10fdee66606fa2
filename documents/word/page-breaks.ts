import type { Element } from '@xmldom/xmldom';
import { isObject, readAtoms, startOfPage, type Atom } from './paragraph-atoms.ts';
import { paragraphId, type Version, type Versions } from './versions.ts';
import { sortProperties } from './property-order.ts';
import { childNamed, copyOf, descendants, insertAfter, remove } from '../xml-tree.ts';

/**
 * The editor writes a page break as a line of its own, by which nobody could tell one from another, and which would be an
 * empty line when the file is opened again. Here it ends the paragraph before it, as in the file. Where there is no text
 * that it could end, the next paragraph begins the page.
 */
export function settlePageBreaks({ original, opened, edited }: Versions<Version>) {
  const endsText = (paragraph: Element) => readAtoms(paragraph, edited.keyOf).list.length > 0;
  // At first all of them come from the paragraph before, even if that holds nothing else.
  const hadNoText = (paragraph: Element) => {
    const before = opened.paragraphs.get(paragraphId(paragraph));
    const atoms = before ? readAtoms(before, opened.keyOf).list : [];
    return atoms.length > 0 && atoms.every(isPageSign);
  };
  // Of several in one paragraph the editor shows the last.
  const count = (paragraph: Element) => {
    const own = original.paragraphs.get(paragraphId(paragraph));
    const atoms = own ? readAtoms(own, original.keyOf).list : [];
    const start = startOfPage(atoms);
    return atoms.filter(isPageSign).length - (start === atoms.length ? 1 : start);
  };
  settle(opened, () => true, count);
  settle(edited, (paragraph) => endsText(paragraph) || hadNoText(paragraph), count);
}

function settle(
  { root }: Version,
  holdsBreaks: (paragraph: Element) => boolean,
  countIn: (paragraph: Element) => number
) {
  for (const block of descendants(root).filter(isPageBreak)) {
    const [before, behind] = [block.previousSibling, block.nextSibling] as [Element | null, Element | null];
    if (isParagraph(before) && !hasSection(before) && holdsBreaks(before))
      for (let left = Math.max(1, countIn(before)); left > 0; left--)
        before.appendChild(copyOf(childNamed(block, 'r')!));
    else if (!isParagraph(behind) || !beginPage(behind)) continue;
    remove(block);
  }
}

const isPageSign = ({ value }: Atom) => value === 'br page';

const isPageBreak = (block: Element) =>
  block.localName === 'p' &&
  !paragraphId(block) &&
  !block.textContent &&
  descendants(block).some((one) => one.localName === 'br' && one.getAttribute('w:type') === 'page') &&
  !descendants(block).some(isObject);

/** What the editor adds for breaks and text boxes has neither. */
const isParagraph = (block: Element | null): block is Element =>
  block?.localName === 'p' && Boolean(paragraphId(block) || block.textContent);

const hasSection = (paragraph: Element) => childNamed(childNamed(paragraph, 'pPr'), 'sectPr') !== undefined;

/** Answers whether it didn't begin one before. */
function beginPage(paragraph: Element) {
  const { namespaceURI, ownerDocument } = paragraph;
  const create = (name: string) => ownerDocument!.createElementNS(namespaceURI, name);
  const properties = childNamed(paragraph, 'pPr') ?? insertAfter(paragraph, create('w:pPr'), undefined);
  if (childNamed(properties, 'pageBreakBefore')) return false;
  properties.appendChild(create('w:pageBreakBefore'));
  sortProperties(properties as Element);
  return true;
}
