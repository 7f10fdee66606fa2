import { schema } from '@eigenpal/docx-editor-core/prosemirror';
import { EditorState, TextSelection } from 'prosemirror-state';
import { expect, test } from 'vitest';
import { fontsAsDrawn, keptAround, lookGoesOn, plainBreaks } from './typed-text.ts';

const link = schema.mark('hyperlink', { href: 'https://primer.rs' });
const doc = schema.node('doc', null, [
  schema.node('paragraph', null, [schema.text('Vidi '), schema.text('cene i rok', [link]), schema.text('.')])
]);

/** Types letter by letter over what is selected, and answers what belongs to the link. */
function linkedAfter(from: number, to: number, letters: string) {
  let state = EditorState.create({ doc, plugins: [keptAround()] });
  state = state.apply(state.tr.setSelection(TextSelection.create(doc, from, to)));
  for (const letter of letters) state = state.apply(state.tr.insertText(letter));
  const texts = state.doc.firstChild!.children.filter(({ marks }) => link.isInSet(marks));
  return texts.map(({ text }) => text).join('');
}

test.each([
  ['the last word of a link', 13, 16, 'cene i iznos'],
  ['the whole link', 6, 16, 'iznos'],
  ['a word beside it and one of its own', 1, 10, ' i rok'],
  ['nothing, at its end', 16, 16, 'cene i rok']
])('what is typed over %s is part of it only where all of that was', (_place, from, to, linked) => {
  expect(linkedAfter(from, to, 'iznos')).toBe(linked);
});

test.each([
  [
    'the line',
    { defaultTextFormatting: { fontSize: 28, fontFamily: { ascii: 'Arial', hAnsi: 'Arial' } } },
    [28, 'Arial']
  ],
  ['its style, where the line says nothing', { styleId: 'Pasus' }, [20, 'Cambria']]
])('what is typed into an empty line has the font of %s', (_source, attributes, expected) => {
  const rPr = { fontSize: 20, fontFamily: { ascii: 'Cambria', hAnsi: 'Cambria' } };
  const styles = { styles: [{ styleId: 'Pasus', type: 'paragraph' as const, rPr }] };
  const empty = schema.node('doc', null, [schema.node('paragraph', attributes)]);
  const state = EditorState.create({ doc: empty, plugins: [fontsAsDrawn(() => styles)] });
  const { marks } = state.apply(state.tr.insertText('Novo', 1)).doc.firstChild!.firstChild!;
  expect(marks.map(({ attrs }) => attrs.size ?? attrs.hAnsi).sort()).toEqual(expected);
});

test.each([
  ['goes on', null, true],
  ['ends where the user has ended it', [], undefined]
])('bold %s behind Enter', (_promise, chosen, expected) => {
  const bold = schema.node('doc', null, [
    schema.node('paragraph', null, schema.text('Rok', [schema.mark('bold')]))
  ]);
  let state = EditorState.create({ doc: bold, plugins: [lookGoesOn()] });
  state = state.apply(state.tr.setSelection(TextSelection.create(bold, 4)).setStoredMarks(chosen));
  state = state.apply(state.tr.split(4));
  expect(state.doc.lastChild!.attrs.defaultTextFormatting?.bold).toBe(expected);
});

test('a new tab among inserted words is saved, and those that came with them stay theirs', () => {
  const marks = [schema.mark('insertion', { revisionId: 7, author: 'Ana' })];
  const tab = () => schema.node('tab', null, undefined, marks);
  const inserted = schema.node('doc', null, [
    schema.node('paragraph', null, [schema.text('Rok', marks), tab()])
  ]);
  const state = EditorState.create({ doc: inserted, plugins: [plainBreaks()] });
  const { children } = state.apply(state.tr.insert(2, tab())).doc.firstChild!;
  expect(children.map((one) => one.marks.length)).toEqual([1, 0, 1, 1]);
});
