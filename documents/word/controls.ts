import type { Element } from '@xmldom/xmldom';
import type { Versions } from './versions.ts';
import { childNamed, closest, descendants, elementsOf, remove } from '../xml-tree.ts';

/**
 * Other programs put the text to which a content control is bound in the place of what it holds, and take what it holds
 * for a hint as long as it is marked as one. Neither is true once the user has written there. Answers what says so when
 * his edits are in.
 */
export function watchControls(root: Element) {
  const untouched = new Set(controlsIn(root).map(textOf));
  return () => {
    // What a control holds may be another one.
    for (const control of controlsIn(root).reverse()) {
      // A table refuses a control without the row or cell that it was for.
      if (!childNamed(control, 'sdtContent')?.firstChild && !closest(control, 'p')) remove(control);
      else if (!untouched.has(textOf(control))) forgetSource(control);
    }
  };
}

/** What the content controls of a paragraph hold, where all versions have the same ones. */
export function contentsOfControls(
  { original, opened, edited }: Versions<Element>,
  keyOf: (element: Element) => string
): Versions<Element>[] {
  const [own, shown, now] = [original, opened, edited].map((paragraph) =>
    controlsIn(paragraph).filter(
      (control) => closest(control.parentNode, 'sdt') === closest(paragraph, 'sdt')
    )
  ) as [Element[], Element[], Element[]];
  const kindOf = (control: Element) => keyOf(childNamed(control, 'sdtPr') ?? control);
  const isSame = own.length === shown.length && shown.map(kindOf).join() === now.map(kindOf).join();
  const contentOf = (control: Element) => childNamed(control, 'sdtContent');
  return (isSame ? own : []).flatMap((control, at) => {
    const contents = [control, shown[at]!, now[at]!].map(contentOf);
    const [original, opened, edited] = contents;
    return original && opened && edited ? { original, opened, edited } : [];
  });
}

const controlsIn = (root: Element) => descendants(root).filter(({ localName }) => localName === 'sdt');
const textOf = (control: Element) => childNamed(control, 'sdtContent')?.textContent ?? '';

function forgetSource(control: Element) {
  for (const one of elementsOf(childNamed(control, 'sdtPr')))
    if (/^(dataBinding|showingPlcHdr)$/.test(one.localName!)) remove(one);
}
