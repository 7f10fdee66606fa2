import type { Element } from '@xmldom/xmldom';
import { styleOf } from './originals.ts';
import { isNote, isObject, readAtoms, startOfPage, type Atom } from './paragraph-atoms.ts';
import { isText } from './parting.ts';
import { paragraphId, type Version, type Versions } from './versions.ts';
import { childNamed, descendants, elementsOf } from '../xml-tree.ts';

/** The file would say something other than the screen: nobody may believe that it was saved. */
export class OtherTextError extends Error {
  readonly code = 'WORD_TEXT_DIFFERS';
  /** The id of the paragraph that is meant. */
  readonly paragraph: string | undefined;

  constructor(paragraph: string | undefined) {
    super('The file would have another text than the editor');
    this.paragraph = paragraph;
  }
}

/** What hangs on the words, each as a letter that no text has. */
const signs = {
  page: '\uE000',
  picture: '\uE001',
  note: '\uE002',
  field: '\uE003',
  number: '\uE004',
  noNumber: '\uE005'
};

/**
 * Answers what reads the text back once the edits are in the original: there has to be all that the editor shows, in its
 * order, and besides that no more than what it didn't show before. The same goes for each kind of sign.
 */
export function watchText({ original, opened, edited }: Versions<Version>) {
  const pageStyles = findPageStyles(original, opened);
  const read = (version: Version) => linesOf(version, pageStyles);
  const [before, shown, wanted] = [original, opened, edited].map(read) as [Line[], Line[], Line[]];
  return () => {
    const saved = read(original);
    for (const sign of ['', ...Object.values(signs)]) {
      const only = (text: string) => text.replace(/[\uE000-\uE005]/g, (one) => (one === sign ? one : ''));
      const [was, showed, wants, is] = [before, shown, wanted, saved].map((lines) =>
        only(lines.map(({ text }) => text).join(''))
      ) as [string, string, string, string];
      // The editor shows a page break within text behind all of it.
      const isOrdered = sign !== signs.page || !before.some(({ text }) => pageWithin.test(text));
      if (!isSaved(was, showed, wants, is, sign, isOrdered))
        throw new OtherTextError(findOther(shown, wanted, saved, only));
    }
  };
}

const pageWithin = /([^\uE000\uE004\uE005]\uE000|\uE000{2})\uE000*[^\uE000\uE003]/;

function isSaved(
  before: string,
  shown: string,
  wanted: string,
  saved: string,
  sign: string,
  isOrdered: boolean
) {
  const isInOrder = isOrdered && holdsInOrder(before, shown);
  if (isInOrder && !holdsInOrder(saved, wanted)) return false;
  // Where the editor shows signs in another order, their number still tells.
  if (!sign && !isInOrder) return true;
  const count = (text: string) => (sign ? text.split(sign).length : text.length);
  const [hidden, more] = [count(before) - count(shown), count(saved) - count(wanted)];
  return more >= Math.min(0, hidden) && (more <= Math.max(0, hidden) || sign === signs.noNumber);
}

/** The first paragraph that the user has changed and that the file lacks, else where he began to. */
function findOther(shown: Line[], wanted: Line[], saved: Line[], only: (text: string) => string) {
  const present = new Set(saved.map(({ text }) => only(text)));
  const before = new Map(shown.map(({ id, text }) => [id, text]));
  const changed = wanted.filter(({ id, text }) => before.get(id) !== text);
  const first = wanted.findIndex(({ id }, at) => id !== shown[at]?.id);
  const other = changed.find(({ text }) => !present.has(only(text))) ?? changed[0] ?? wanted.at(first);
  return other?.id;
}

/** Of a style that begins a page the editor writes so in each of its paragraphs. The file doesn't, also of new ones. */
function findPageStyles(original: Version, opened: Version) {
  const styles = new Set<string>();
  for (const [id, shown] of opened.paragraphs) {
    const own = beginsPage(shown) && original.paragraphs.get(id);
    if (own && !beginsPage(own) && startOfPage(readAtoms(own, original.keyOf).list) === 0)
      styles.add(styleOf(shown));
  }
  return styles;
}

function beginsPage(paragraph: Element) {
  const sign = childNamed(childNamed(paragraph, 'pPr'), 'pageBreakBefore');
  return sign !== undefined && !/^(0|false|off)$/.test(sign.getAttribute('w:val') ?? '');
}

type Line = { id: string; text: string };

/** All that is there to be read. */
const linesOf = ({ root, keyOf }: Version, pageStyles: Set<string>): Line[] =>
  paragraphsIn(root).map((paragraph) => {
    const properties = childNamed(paragraph, 'pPr');
    const number = childNamed(childNamed(properties, 'numPr'), 'numId')?.getAttribute('w:val');
    const letters = readAtoms(paragraph, keyOf).list.map(letterOf).join('');
    const fields = descendants(paragraph).filter(isField).length;
    const text =
      (number ? (number === '0' ? signs.noNumber : signs.number) : '') +
      (beginsPage(paragraph) && !pageStyles.has(styleOf(paragraph)) ? signs.page : '') +
      letters +
      signs.field.repeat(fields);
    return { id: paragraphId(paragraph), text };
  });

function letterOf({ node, value, isDeleted }: Atom) {
  if (isDeleted) return '';
  // The editor has a blank for every field without a value.
  if (isText(node)) return value.trim();
  if (value === 'br page') return signs.page;
  if (value !== 'object') return '';
  return isNote(node) ? signs.note : signs.picture;
}

const isField = (element: Element) =>
  element.localName === 'fldSimple' || element.getAttribute('w:fldCharType') === 'begin';

const paragraphsIn = (element: Element): Element[] =>
  elementsOf(element).flatMap((child) =>
    child.localName === 'p' ? [child] : isObject(child) ? [] : paragraphsIn(child)
  );

function holdsInOrder(text: string, part: string) {
  let at = 0;
  for (const letter of text) if (part.startsWith(letter, at)) at += letter.length;
  return at === part.length;
}
