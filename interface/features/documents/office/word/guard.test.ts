import { schema } from '@eigenpal/docx-editor-core/prosemirror';
import { EditorState, TextSelection } from 'prosemirror-state';
import { expect, test } from 'vitest';
import { plainAmongDeleted } from './guard.ts';

test('what is typed among deleted words is not deleted with them', () => {
  const deleted = schema.text('do petka', [schema.mark('bold'), schema.mark('deletion')]);
  const doc = schema.node('doc', null, [schema.node('paragraph', null, [schema.text('Rok '), deleted])]);
  const state = EditorState.create({ doc, plugins: [plainAmongDeleted()] });
  const within = state.apply(state.tr.setSelection(TextSelection.create(doc, 7)));
  const typed = within.apply(within.tr.insertText('s')).tr.insertText('utra').doc;
  const looks = typed.firstChild!.children.map(({ text, marks }) => [
    text,
    marks.map(({ type }) => type.name)
  ]);
  expect(looks).toEqual([
    ['Rok ', []],
    ['do', ['bold', 'deletion']],
    ['sutra', ['bold']],
    [' petka', ['bold', 'deletion']]
  ]);
});
