import { schema } from '@eigenpal/docx-editor-core/prosemirror';
import { EditorState, type Transaction } from 'prosemirror-state';
import { CellSelection, mergeCells, TableMap } from 'prosemirror-tables';
import { expect, test } from 'vitest';
import { exactColumns } from './table-columns.ts';

const { table, tableRow, tableCell, paragraph, doc } = schema.nodes;
const cell = (text: string, width: number) =>
  tableCell!.create({ width, widthType: 'dxa' }, paragraph!.create(null, schema.text(text)));
const row = (...texts: string[]) =>
  tableRow!.create(
    null,
    texts.map((text, at) => cell(text, [3000, 2000, 500][at]!))
  );
/** The last column is wider than its cells say, as in many files. */
const offer = doc!.create(null, [
  table!.create({ columnWidths: [3000, 2000, 1000] }, [row('So', '40', 'din'), row('Kim', '90', 'din')])
]);

const mergeFirst = (state: EditorState) => {
  const { map } = TableMap.get(offer.firstChild!);
  const cells = CellSelection.create(state.doc, 1 + map[0]!, 1 + map[1]!);
  let merged: Transaction | undefined;
  mergeCells(state.apply(state.tr.setSelection(cells)), (tr) => (merged = tr));
  return merged!;
};

test.each<[string, (state: EditorState) => Transaction, number[], number[]]>([
  [
    'stay as the file has them while somebody types',
    ({ tr }) => tr.insertText('a', 4),
    [3000, 2000, 1000],
    [3000, 2000, 500]
  ],
  ['make room for a merged cell', mergeFirst, [3000, 2000, 1000], [5000, 1000]],
  [
    'are as many as the cells',
    ({ tr, doc: { firstChild } }) => {
      const rest = firstChild!.children.map((one) => one.copy(one.content.cut(0, one.firstChild!.nodeSize)));
      return tr.replaceWith(0, firstChild!.nodeSize, firstChild!.type.create(firstChild!.attrs, rest));
    },
    [3000],
    [3000]
  ],
  [
    'of copied cells follow from these',
    ({ tr, doc: { firstChild } }) =>
      tr.replaceWith(0, firstChild!.nodeSize, firstChild!.type.create(null, firstChild!.content)),
    [3000, 2000, 500],
    [3000, 2000, 500]
  ]
])('the columns of a table %s', (_promise, change, columns, cells) => {
  const state = EditorState.create({ doc: offer, plugins: [exactColumns()] });
  const changed = state.apply(change(state)).doc.firstChild!;
  expect(changed.attrs.columnWidths).toEqual(columns);
  expect(changed.firstChild!.children.map(({ attrs }) => attrs.width)).toEqual(cells);
});
