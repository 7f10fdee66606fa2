import { schema } from '@eigenpal/docx-editor-core/prosemirror';
import { history, undo } from 'prosemirror-history';
import { EditorState, TextSelection, type Transaction } from 'prosemirror-state';
import { expect, test } from 'vitest';
import { plainAmongDeleted, textBoxGuard } from './guard.ts';
import { withoutOpenBoxes } from './pasted.ts';

test('a text box keeps its words and their look, whatever happens around it', () => {
  const line = (text: string) => schema.node('paragraph', null, [schema.text(text)]);
  const box = schema.node('textBox', null, [line('Adresa')]);
  const doc = schema.node('doc', null, [line('Cena'), box, line('Rok')]);
  let refused = 0;
  const state = EditorState.create({ doc, plugins: [history(), textBoxGuard(() => refused++)] });
  const [cena, adresa, rok] = [1, 8, 17];
  const bold = schema.mark('bold');
  const after = (change: (tr: Transaction) => Transaction) => state.apply(change(state.tr));

  const kept: ((tr: Transaction) => Transaction)[] = [
    (tr) => tr.insertText('x', adresa + 2),
    (tr) => tr.split(adresa + 2),
    (tr) => tr.delete(cena + 2, adresa + 2),
    (tr) => tr.delete(adresa + 2, rok + 2),
    (tr) => tr.replace(adresa, adresa, doc.slice(cena, cena + 2)),
    (tr) => tr.replace(cena + 2, cena + 2, doc.slice(cena, adresa + 2)),
    (tr) => tr.setNodeMarkup(adresa - 1, undefined, { alignment: 'center' }),
    (tr) => tr.addMark(adresa, adresa + 3, bold)
  ];
  for (const [index, change] of kept.entries()) {
    expect(after(change).doc.eq(doc), String(change)).toBe(true);
    expect(refused).toBe(index + 1);
  }

  const without = after((tr) => tr.deleteRange(cena, adresa)).doc;
  expect(without.eq(schema.node('doc', null, doc.children.slice(1)))).toBe(true);

  const all = after((tr) => tr.addMark(0, doc.content.size, bold));
  expect(all.doc.child(1).eq(box)).toBe(true);
  expect(all.doc.rangeHasMark(rok, rok + 3, bold.type)).toBe(true);
  let undone = all;
  undo(all, (tr) => (undone = all.apply(tr)));
  expect(undone.doc.eq(doc)).toBe(true);

  // Of a box in which a copy begins or ends there are words alone.
  const copies = [doc.slice(cena, adresa + 2), doc.slice(adresa + 2, rok + 3), doc.slice(cena, rok)];
  const pasted = copies.map((copy) =>
    after((tr) => tr.replace(rok + 3, rok + 3, withoutOpenBoxes(copy))).doc.children.slice(2)
  );
  expect(pasted.map((lines) => lines.map(({ type, textContent }) => [type.name, textContent]))).toEqual([
    [
      ['paragraph', 'RokCena'],
      ['paragraph', 'Ad']
    ],
    [
      ['paragraph', 'Rokresa'],
      ['paragraph', 'Rok']
    ],
    [
      ['paragraph', 'RokCena'],
      ['textBox', 'Adresa'],
      ['paragraph', '']
    ]
  ]);
  expect(refused).toBe(kept.length);
});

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
