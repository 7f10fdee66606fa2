import { schema } from '@eigenpal/docx-editor-core/prosemirror';
import { EditorState, TextSelection } from 'prosemirror-state';
import { expect, test } from 'vitest';
import { countedNotes, plainBehindNotes } from './note-numbers.ts';

const bold = schema.mark('bold');
const numberOf = (id: string) => [
  bold,
  schema.mark('superscript'),
  schema.mark('footnoteRef', { id, noteType: 'footnote' })
];
const docWith = (...texts: ReturnType<typeof schema.text>[]) =>
  schema.node('doc', null, [schema.node('paragraph', null, texts)]);
const doc = docWith(schema.text('Cena'), schema.text('12', numberOf('2')), schema.text(' važi'));
const plugins = [plainBehindNotes()];
const marksAt = ({ doc: now }: EditorState, at: number) => [
  now.textBetween(at, at + 1),
  now.nodeAt(at)?.marks.map(({ type }) => type.name)
];

test.each([
  ['behind the number of a note', 7, 7],
  ['in place of the number and a word', 5, 9]
])('what is typed %s is ordinary text', (_place, from, to) => {
  const state = EditorState.create({ doc, plugins });
  const selected = state.apply(state.tr.setSelection(TextSelection.create(doc, from, to)));
  const typed = selected.apply(selected.tr.insertText('X'));
  expect(marksAt(typed, from)).toEqual(['X', ['bold']]);
});

test('a letter that the browser has written into the number is text behind it', () => {
  const state = EditorState.create({ doc, plugins });
  const typed = state.apply(state.tr.replaceWith(7, 7, schema.text('Ž', numberOf('2'))));
  expect(marksAt(typed, 7)).toEqual(['Ž', ['bold']]);
  expect(marksAt(typed, 6)[1]).toContain('footnoteRef');
});

test('notes are counted from 1, whatever their ids, and anew when one has gone', () => {
  const notes = docWith(
    schema.text('Cena'),
    schema.text('2', numberOf('2')),
    schema.text(' i rok'),
    schema.text('5', numberOf('5'))
  );
  const state = EditorState.create({ doc: notes, plugins: [...plugins, countedNotes()] });
  const typed = state.apply(state.tr.insertText('X', 1));
  expect(typed.doc.textContent).toBe('XCena1 i rok2');
  expect(typed.apply(typed.tr.delete(6, 7)).doc.textContent).toBe('XCena i rok1');
});
