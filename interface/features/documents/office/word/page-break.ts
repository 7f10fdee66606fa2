import type { Node } from 'prosemirror-model';
import { TextSelection, type Command } from 'prosemirror-state';
import { besideControl } from './line-controls.ts';
import { ownOnly } from './pasted.ts';

/** What stands behind the cursor begins a new page. The library's own command adds empty lines. */
export const insertPageBreak: Command = ({ schema, tr }, dispatch) => {
  const $place = besideControl(tr.deleteSelection().selection.$from);
  const { parent, parentOffset, pos } = $place;
  const pageBreak = schema.nodes.pageBreak!.create();
  if (!$place.node(-1)?.canReplaceWith($place.index(-1), $place.index(-1), pageBreak.type)) return false;
  const isAtEnd = parentOffset === parent.content.size;
  const attrs = isAtEnd ? null : { ...parent.attrs, ...ownOnly };
  if (parentOffset > 0) tr.split(pos, 1, [{ type: parent.type, attrs }]);
  const start = parentOffset > 0 ? pos + 1 : beforeBoxes($place.doc, $place.before());
  tr.insert(start, pageBreak);
  tr.setSelection(TextSelection.create(tr.doc, parentOffset > 0 ? start + 2 : tr.mapping.map(pos)));
  dispatch?.(tr.scrollIntoView());
  return true;
};

/**
 * Text boxes that float beside a paragraph are shown in front of it, and go to its page. Where no text before them can end
 * with the page break, the file leaves them on the page before.
 */
function beforeBoxes(doc: Node, place: number): number {
  let start = place;
  let before = doc.resolve(start).nodeBefore;
  while (before?.type.name === 'textBox' && before.attrs.displayMode === 'float') {
    start -= before.nodeSize;
    before = doc.resolve(start).nodeBefore;
  }
  return before?.isTextblock && before.content.size > 0 ? start : place;
}
