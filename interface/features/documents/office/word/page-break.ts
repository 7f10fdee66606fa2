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
  const start = parentOffset > 0 ? pos + 1 : $place.before();
  tr.insert(start, pageBreak).setSelection(TextSelection.create(tr.doc, start + 2));
  dispatch?.(tr.scrollIntoView());
  return true;
};
