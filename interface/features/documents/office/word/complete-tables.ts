import type { EditorView } from 'prosemirror-view';

/**
 * Rows that begin later or end sooner than their table get the missing cells from the library once their table is
 * changed. That happens before the user's first edit, so that these cells aren't taken for his.
 */
export function completeTables({ state, dispatch }: EditorView) {
  const { doc, tr } = state;
  doc.descendants((node, place) => {
    if (node.type.name === 'table') tr.setNodeMarkup(place, undefined, node.attrs);
  });
  if (tr.docChanged) dispatch(tr.setMeta('addToHistory', false));
}
