import { schema } from '@eigenpal/docx-editor-core/prosemirror';
import { EditorState, TextSelection, type Command } from 'prosemirror-state';
import { expect, test } from 'vitest';
import { addColumnRight, addRowAtEnd, addRowBelow, deleteColumn, deleteRow } from './table-commands.ts';

const { table, tableRow, tableCell, paragraph, doc } = schema.nodes;
const cell = (text: string, merged = {}) =>
  tableCell!.create(
    { width: 1000, widthType: 'dxa', backgroundColor: 'EEEEEE', ...merged },
    paragraph!.create({ spaceAfter: 80 }, text ? schema.text(text) : null)
  );
const offer = doc!.create(null, [
  table!.create({ columnWidths: [3000, 1000, 1000] }, [
    tableRow!.create({ height: 500 }, [cell('Sto', { rowspan: 2 }), cell('beli'), cell('80')]),
    tableRow!.create({ height: 500 }, [cell('crni'), cell('90')]),
    tableRow!.create({ height: 500 }, [cell('Ukupno', { colspan: 2 }), cell('170')])
  ])
]);

test.each<[string, Command, string, string[], number[]]>([
  [
    'a merged cell grows with a new row',
    addRowBelow,
    'beli',
    ['Sto|beli|80', '|', 'crni|90', 'Ukupno|170'],
    [3000, 1000, 1000]
  ],
  [
    'Tab in the last cell begins a new row',
    addRowAtEnd,
    '170',
    ['Sto|beli|80', 'crni|90', 'Ukupno|170', '||'],
    [3000, 1000, 1000]
  ],
  [
    'and in no other one',
    addRowAtEnd,
    'Ukupno',
    ['Sto|beli|80', 'crni|90', 'Ukupno|170'],
    [3000, 1000, 1000]
  ],
  ['and stays without its first row', deleteRow, '80', ['Sto|crni|90', 'Ukupno|170'], [3000, 1000, 1000]],
  [
    'a sum stands under its head beside a new column',
    addColumnRight,
    'Sto',
    ['Sto||beli|80', '|crni|90', 'Ukupno|170'],
    [1875, 1875, 625, 625]
  ],
  ['and when one goes', deleteColumn, 'crni', ['Sto|80', '90', 'Ukupno|170'], [3750, 1250]]
])('%s', (_promise, command, at, rows, widths) => {
  let state = EditorState.create({ doc: offer });
  offer.descendants((node, place) => {
    if (node.text === at) state = state.apply(state.tr.setSelection(TextSelection.create(offer, place)));
  });
  command(state, (transaction) => (state = state.apply(transaction)));

  const changed = state.doc.firstChild!;
  expect(changed.children.map((row) => row.children.map((one) => one.textContent).join('|'))).toEqual(rows);
  expect(changed.attrs.columnWidths).toEqual(widths);
  for (const row of changed.children) {
    expect(row.attrs.height).toBe(500);
    for (const { attrs, firstChild } of row.children)
      expect([attrs.backgroundColor, firstChild!.attrs.spaceAfter]).toEqual(['EEEEEE', 80]);
  }
});
