import { schema } from '@eigenpal/docx-editor-core/prosemirror';
import { EditorState, TextSelection } from 'prosemirror-state';
import { expect, test } from 'vitest';
import { insertPageBreak } from './page-break.ts';

test('a text box that floats beside a paragraph goes to the next page with it', () => {
  const line = (text: string) => schema.node('paragraph', null, schema.text(text));
  const box = schema.node('textBox', { displayMode: 'float' }, [line('Pečat')]);
  const doc = schema.node('doc', null, [line('Uvod'), box, line('Potpis')]);
  const start = doc.content.size - doc.lastChild!.nodeSize + 1;
  let state = EditorState.create({ doc, selection: TextSelection.create(doc, start) });
  insertPageBreak(state, (tr) => (state = state.apply(tr)));
  expect(state.doc.children.map(({ type }) => type.name)).toEqual([
    'paragraph',
    'pageBreak',
    'textBox',
    'paragraph'
  ]);
  expect([state.selection.$from.parent.textContent, state.selection.$from.parentOffset]).toEqual([
    'Potpis',
    0
  ]);
});
