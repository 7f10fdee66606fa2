import type { Element } from '@xmldom/xmldom';
import { isObject, readAtoms } from './paragraph-atoms.ts';
import { isText } from './parting.ts';
import type { Version, Versions } from './versions.ts';
import { elementsOf } from '../xml-tree.ts';

/** The file would say something other than the screen: nobody may believe that it was saved. */
export class OtherTextError extends Error {
  readonly code = 'WORD_TEXT_DIFFERS';
}

/**
 * Answers what reads the text back once the edits are in the original: there has to be all that the editor shows, in its
 * order, and besides that no more than what it didn't show before.
 */
export function watchText({ original, opened, edited }: Versions<Version>) {
  const [before, shown, wanted] = [original, opened, edited].map(textOf) as [string, string, string];
  return () => {
    const saved = textOf(original);
    if (!holdsInOrder(before, shown)) return;
    if (!holdsInOrder(saved, wanted) || saved.length - wanted.length > before.length - shown.length)
      throw new OtherTextError('The file would have another text than the editor');
  };
}

/** All letters that are there to be read. The editor has a blank for every field without a value. */
const textOf = ({ root, keyOf }: Version) =>
  paragraphsIn(root)
    .flatMap((paragraph) => readAtoms(paragraph, keyOf).list)
    .flatMap(({ node, value, isDeleted }) => (isText(node) && !isDeleted ? value.trim() : []))
    .join('');

const paragraphsIn = (element: Element): Element[] =>
  elementsOf(element).flatMap((child) =>
    child.localName === 'p' ? [child] : isObject(child) ? [] : paragraphsIn(child)
  );

function holdsInOrder(text: string, part: string) {
  let at = 0;
  for (const letter of text) if (part.startsWith(letter, at)) at += letter.length;
  return at === part.length;
}
