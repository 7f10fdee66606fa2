import { Plugin } from 'prosemirror-state';
import type { Node } from 'prosemirror-model';

/** Text boxes are shown, but the library doesn't save what is typed there: nobody may lose it. */
export const textBoxGuard = new Plugin({
  filterTransaction: ({ steps, docs }) =>
    !steps.some((step, index) => {
      let isInside = false;
      step.getMap().forEach((start, end) => {
        isInside ||= isInTextBox(docs[index]!, start) && isInTextBox(docs[index]!, end);
      });
      return isInside;
    })
});

function isInTextBox(doc: Node, position: number) {
  const place = doc.resolve(Math.min(position, doc.content.size));
  for (let depth = place.depth; depth > 0; depth--) {
    if (place.node(depth).type.name === 'textBox') return true;
  }
  return false;
}
