import type { Element } from '@xmldom/xmldom';
import { drawingId, objectsIn, shapeNumber } from './originals.ts';
import { readAtoms, removeObject } from './paragraph-atoms.ts';
import { placeBehind } from './parting.ts';
import { OtherTextError } from './same-text.ts';
import { paragraphId, type Version, type Versions } from './versions.ts';
import { closest, copyOf, descendants, remove, insertAfter } from '../xml-tree.ts';

/**
 * The editor shows text boxes in front of their paragraph, and nobody can write in them. While all else is merged, a sign
 * keeps the place of each in the file. Answers what puts back those that are still shown, each as often as it is; `find`
 * answers the paragraph of the file that has become the editor's.
 */
export function setBoxesApart({ original, opened, edited }: Versions<Version>) {
  const own = new Map<string, { box: Element; home: Element }>();
  for (const box of objectsIn(original.root)) {
    const number = drawingId(box);
    if (!number || !descendants(box).some(({ localName }) => localName === 'txbxContent')) continue;
    own.set(number, { box, home: closest(box, 'p')! });
    const sign = box.ownerDocument!.createElementNS(original.root.namespaceURI, 'w:boxPlace');
    sign.setAttribute('number', number);
    box.parentNode!.replaceChild(sign, box);
  }
  const [shown, left] = [opened, edited].map((version) =>
    objectsIn(version.root).flatMap((object) => {
      const number = shapeNumber(object);
      return number && own.has(number) ? { number, host: takeOut(object) } : [];
    })
  ) as [Box[], Box[]];

  return (find: (id: string) => Element | undefined) => {
    for (const sign of descendants(original.root).filter(({ localName }) => localName === 'boxPlace')) {
      const number = sign.getAttribute('number')!;
      const before = shown.find((box) => box.number === number);
      const at = left.findIndex((box) => box.number === number);
      const host = at >= 0 && find(left[at]!.host);
      // The first part of a parted paragraph keeps the id, but the text around the box may be the second.
      const wasAtHome = before?.host === paragraphId(own.get(number)!.home);
      const hasMoved =
        before && host && host !== closest(sign, 'p') && (wasAtHome || left[at]!.host !== before.host);
      if (hasMoved || (at < 0 && before)) removeObject(sign);
      else sign.parentNode!.replaceChild(own.get(number)!.box, sign);
      if (at >= 0 && !hasMoved) left.splice(at, 1);
    }
    for (const { number, host } of left) {
      const paragraph = find(host);
      if (!paragraph) throw new OtherTextError(host);
      const run = paragraph.ownerDocument!.createElementNS(paragraph.namespaceURI, 'w:r');
      run.appendChild(copyOf(own.get(number)!.box));
      insertAfter(paragraph, run, placeBehind(paragraph, readAtoms(paragraph, original.keyOf), 0));
    }
  };
}

type Box = { number: string; host: string };

/** Answers the id of the paragraph in which the box is shown: some stand in a line of their own, behind or before it. */
function takeOut(box: Element) {
  const line = closest(box, 'p')!;
  let host: Element | null = line;
  while (host && !(host.localName === 'p' && paragraphId(host))) host = host.nextSibling as Element | null;
  host ??= line.previousSibling as Element | null;
  removeObject(box);
  if (!paragraphId(line) && !line.firstChild) remove(line);
  return host ? paragraphId(host) : '';
}
