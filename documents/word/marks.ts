import type { Element } from '@xmldom/xmldom';
import type { Originals } from './originals.ts';
import { isMark, isObject, removeMark } from './paragraph-atoms.ts';
import { isText } from './parting.ts';
import { descendants } from '../xml-tree.ts';

/**
 * A document has each comment and bookmark once. What is copied leaves them at its source, and what was cut out there takes
 * them along. A comment goes with the last of its words. Answers what sees to that when all edits are in.
 */
export function watchMarks(root: Element, originals: Originals) {
  const own = new Set(descendants(root).filter(isMark));
  const before = commentsIn(root, own);
  return () => {
    const left = commentsIn(root, own);
    const isLost = (mark: Element) => {
      const id = idOf(mark);
      return mark.localName!.startsWith('comment') && before.get(id) === true && left.get(id) === false;
    };
    for (const mark of own) if (isLost(mark)) removeMark(mark);

    const marks = descendants(root).filter(isMark);
    const names = new Set(marks.filter((mark) => own.has(mark)).map(nameOf));
    const beside = besideOwn(root, own);
    for (const mark of marks.filter((one) => !own.has(one) && !beside.has(one))) {
      if (names.has(nameOf(mark))) removeMark(mark);
      else {
        originals.requireWhole();
        // Those of a comment on several paragraphs come once for each.
        if (!mark.localName!.startsWith('comment')) names.add(nameOf(mark));
      }
    }
  };
}

const idOf = (mark: Element) => mark.getAttribute('w:id') ?? '';
const isWord = (element: Element) => isObject(element) || (isText(element) && element.textContent !== '');
const nameOf = (mark: Element) => `${mark.localName} ${idOf(mark)}`;

/** The comments that begin and end here, and whether anything stands between. */
function commentsIn(root: Element, marks: Set<Element>) {
  const open = new Map<string, boolean>();
  const found = new Map<string, boolean>();
  for (const element of descendants(root)) {
    if (isWord(element)) for (const id of open.keys()) open.set(id, true);
    if (!marks.has(element)) continue;
    if (element.localName === 'commentRangeStart') open.set(idOf(element), open.get(idOf(element)) ?? false);
    else if (element.localName === 'commentRangeEnd' && open.has(idOf(element))) {
      found.set(idOf(element), found.get(idOf(element)) || open.get(idOf(element))!);
      open.delete(idOf(element));
    }
  }
  return found;
}

/** Where a comment goes on from its own words into new ones, or the other way round, its marks around those count too. */
function besideOwn(root: Element, own: Set<Element>) {
  const found = new Set<Element>();
  const rows = new Map<string, { marks: Element[]; isOpen: boolean }>();
  const endRow = (id: string) => {
    const { marks } = rows.get(id)!;
    if (marks.some((mark) => own.has(mark))) for (const mark of marks) found.add(mark);
    rows.delete(id);
  };
  for (const element of descendants(root)) {
    if (isWord(element)) for (const [id, { isOpen }] of rows) if (!isOpen) endRow(id);
    if (!element.localName!.startsWith('commentRange')) continue;
    const marks = [...(rows.get(idOf(element))?.marks ?? []), element];
    rows.set(idOf(element), { marks, isOpen: element.localName === 'commentRangeStart' });
  }
  for (const id of [...rows.keys()]) endRow(id);
  return found;
}
