import type { Element } from '@xmldom/xmldom';
import { isMark, type Atom } from './paragraph-atoms.ts';
import { childNamed, descendants, elementsOf, insertAfter } from '../xml-tree.ts';

type Comments = Set<string>;
/** Which comments the editor shows at the first and the last letter of a new text, at those around it, and which have come with it. */
type Beside = { before: Comments; first: Comments; last: Comments; behind: Comments; moved: Comments };

export function commentsBeside(
  paragraph: Element,
  atoms: Atom[],
  from: number,
  to: number,
  opened: Element
): Beside {
  const known = new Set(descendants(opened).map(idOf));
  const open: Comments = new Set();
  const comments = new Map<Element, Comments>();
  for (const element of descendants(paragraph)) {
    if (element.localName === 'commentRangeStart') open.add(idOf(element)!);
    else if (element.localName === 'commentRangeEnd') open.delete(idOf(element)!);
    else if (open.size > 0) comments.set(element, new Set(open));
  }
  const at = (place: number) => (atoms[place] && comments.get(atoms[place].node)) ?? new Set<string>();
  const moved: Comments = new Set(atoms.slice(from, to).flatMap((_atom, place) => [...at(from + place)]));
  for (const [place] of atoms.entries())
    if (place < from || place >= to) for (const id of at(place)) if (known.has(id)) moved.delete(id);
  return { before: at(from - 1), first: at(from), last: at(to - 1), behind: at(to), moved };
}

/**
 * Lets comments begin and end beside a new text as the editor shows it. Where they lie on both sides of it, all their own
 * words are gone, and they go on with the new ones. `end` stands right behind the new text.
 */
export function settleComments(added: Element[], end: Element, { before, first, last, behind }: Beside) {
  const start = added[0] ?? end;
  const paragraph = end.parentNode!;
  const siblings = elementsOf(paragraph);
  const left = marksIn(siblings.slice(0, siblings.indexOf(start)).reverse());
  const right = marksIn(siblings.slice(siblings.indexOf(end) + 1));

  for (const mark of left) {
    const id = idOf(mark);
    if (!id) continue;
    const isMoved =
      mark.localName === 'commentRangeStart'
        ? behind.has(id) && !first.has(id)
        : before.has(id) && first.has(id);
    if (isMoved) insertAfter(paragraph, mark, end);
  }
  for (const mark of right) {
    const id = idOf(mark);
    if (!id) continue;
    const isMoved =
      mark.localName === 'commentRangeStart'
        ? behind.has(id) && last.has(id)
        : before.has(id) && !last.has(id);
    if (isMoved) paragraph.insertBefore(mark, start);
  }
}

/** The marks that stand there before anything is to be seen. */
function marksIn(elements: Element[]) {
  const end = elements.findIndex((one) => !isMark(one) && !childNamed(one, 'commentReference'));
  return end < 0 ? elements : elements.slice(0, end);
}

/** The comment to which a mark belongs, or the run with its sign. */
const idOf = (mark: Element) =>
  /^commentRange/.test(mark.localName!)
    ? mark.getAttribute('w:id')
    : childNamed(mark, 'commentReference')?.getAttribute('w:id');
