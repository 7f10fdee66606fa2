import type { Node } from 'prosemirror-model';
import { foldLetters } from '#domain/search-text.ts';

export type Found = { from: number; to: number };

// Letter by letter, so that each keeps its place.
const foldEach = (text: string) => text.split('').map(foldLetters);

/** Every place of a text in the document; small letters find large ones, and "c" finds "č". */
export function findText(doc: Node, text: string): Found[] {
  const sought = foldEach(text).join('');
  const found: Found[] = [];
  if (!sought) return found;
  doc.descendants((block, start) => {
    if (!block.isTextblock) return;
    let line = '';
    const places: number[] = [];
    block.descendants((node, at) => {
      foldEach(node.text ?? '').forEach((letter, index) => {
        line += letter;
        for (let count = 0; count < letter.length; count++) places.push(start + 1 + at + index);
      });
    });
    for (let at = line.indexOf(sought); at >= 0; at = line.indexOf(sought, at + sought.length)) {
      found.push({ from: places[at]!, to: places[at + sought.length - 1]! + 1 });
    }
    return false;
  });
  return found;
}
