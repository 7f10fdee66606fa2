import { Schema } from 'prosemirror-model';
import { EditorState, TextSelection } from 'prosemirror-state';
import { expect, test } from 'vitest';
import { plainBehindNotes } from './note-numbers.ts';

const schema = new Schema({
  nodes: { doc: { content: 'text*' }, text: {} },
  marks: { bold: {}, superscript: {}, footnoteRef: {} }
});
const number = ['bold', 'superscript', 'footnoteRef'].map((name) => schema.mark(name));
const doc = schema.node('doc', null, [schema.text('Cena'), schema.text('12', number), schema.text(' važi')]);

test.each([
  ['behind the number of a note', 6, 6],
  ['in place of the number and a word', 4, 8]
])('what is typed %s is ordinary text', (_place, from, to) => {
  const state = EditorState.create({ doc, plugins: [plainBehindNotes()] });
  const selected = state.apply(state.tr.setSelection(TextSelection.create(doc, from, to)));
  const typed = selected.apply(selected.tr.insertText('X')).doc.nodeAt(from);
  expect([typed?.text?.[0], typed?.marks.map(({ type }) => type.name)]).toEqual(['X', ['bold']]);
});
