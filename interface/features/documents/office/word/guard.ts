import { Plugin } from 'prosemirror-state';
import type { Node } from 'prosemirror-model';

/** Text boxes are shown, but the library doesn't save what is typed there: nobody may lose it. */
export const textBoxGuard = (onrefused: () => void) =>
  new Plugin({
    filterTransaction: ({ steps, docs }) => {
      const isRefused = steps.some((step, index) => {
        let isInside = false;
        step.getMap().forEach((start, end) => {
          isInside ||= isInTextBox(docs[index]!, start) && isInTextBox(docs[index]!, end);
        });
        return isInside;
      });
      if (isRefused) onrefused();
      return !isRefused;
    }
  });

/** Where typing can begin: the first text outside of boxes. */
export function firstTextPlace(doc: Node) {
  let place: number | undefined;
  doc.descendants((node, position) => {
    if (node.isTextblock && node.type.name !== 'textBox') place ??= position + 1;
    return place === undefined && node.type.name !== 'textBox';
  });
  return place;
}

export function isInTextBox(doc: Node, position: number) {
  const place = doc.resolve(Math.min(position, doc.content.size));
  for (let depth = place.depth; depth > 0; depth--) {
    if (place.node(depth).type.name === 'textBox') return true;
  }
  return false;
}
