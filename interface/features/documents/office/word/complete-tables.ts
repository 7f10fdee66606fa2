import type { Document } from '@eigenpal/docx-editor-core/types/document';
import type { EditorView } from 'prosemirror-view';
import { dressLetters, looksOf } from './styled-cells.ts';

/**
 * Rows that begin later or end sooner than their table get the missing cells from the library once their table is
 * changed. That happens before the user's first edit, so that these cells aren't taken for his.
 */
export function completeTables({ state, dispatch }: EditorView, parts: Document['package']) {
  const { doc, tr } = state;
  doc.descendants((node, place) => {
    if (node.type.name !== 'table') return;
    tr.setNodeMarkup(place, undefined, node.attrs);
    if (node.attrs.styleId) dressLetters(tr, place, looksOf(node, parts));
  });
  if (tr.docChanged) dispatch(tr.setMeta('addToHistory', false));
}
