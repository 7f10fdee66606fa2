import { Fragment, Slice, type Node, type ResolvedPos } from 'prosemirror-model';
import { Plugin, TextSelection } from 'prosemirror-state';
import { newRelation } from './pasted-look.ts';

/** A content control within a line. Whatever parts the line there would part it, too, and the file would have it twice. */
const isControl = ({ type }: Node) => type.name === 'sdt';

/** The nearest place outside of the content controls of a line. */
export const besideControl = ($place: ResolvedPos): ResolvedPos =>
  isControl($place.parent)
    ? besideControl($place.doc.resolve($place.parentOffset === 0 ? $place.before() : $place.after()))
    : $place;

/**
 * Home and End lead into a control that stands there: Enter leaves it whole. Within its words it begins a new line, as
 * Shift+Enter does anywhere, for which the library has two answers that cancel each other.
 */
export const wholeControls = () =>
  new Plugin({
    props: {
      handleDOMEvents: {
        keydown(view, event) {
          const { selection, schema, tr } = view.state;
          const isInside = [selection.$from, selection.$to].some(({ parent }) => isControl(parent));
          if (event.key !== 'Enter' || !(isInside || event.shiftKey)) return false;
          const { $from } = tr.deleteSelection().selection;
          const isWithin = $from.parentOffset > 0 && $from.parentOffset < $from.parent.content.size;
          const isNewLine = event.shiftKey || (isControl($from.parent) && isWithin);
          if (isNewLine) tr.replaceSelectionWith(schema.nodes.hardBreak!.create());
          else tr.setSelection(TextSelection.create(tr.doc, besideControl($from).pos));
          view.dispatch(tr);
          if (isNewLine) event.preventDefault();
          return isNewLine;
        }
      }
    },
    /** The library saves the address of a link there only under a name. */
    appendTransaction(transactions, _before, { doc, tr }) {
      if (!transactions.some(({ docChanged }) => docChanged)) return null;
      doc.descendants((node, at, parent) => {
        const link = node.marks.find(({ type }) => type.name === 'hyperlink');
        if (!link || link.attrs.rId || !parent || !isControl(parent)) return;
        const named = link.type.create({ ...link.attrs, rId: newRelation + crypto.randomUUID() });
        tr.addMark(at, at + node.nodeSize, named);
      });
      return tr.docChanged ? tr : null;
    }
  });

/** What is pasted into a control stands in its line. */
export function forControl(slice: Slice, { parent, doc }: ResolvedPos) {
  const lines: Node[][] = [];
  slice.content.descendants((node) => {
    if (node.isTextblock) lines.push([...node.children]);
    return !node.isTextblock;
  });
  if (!isControl(parent) || lines.length === 0) return slice;
  const newLine = doc.type.schema.nodes.hardBreak!.create();
  return new Slice(Fragment.from(lines.flatMap((line, at) => (at > 0 ? [newLine, ...line] : line))), 0, 0);
}
