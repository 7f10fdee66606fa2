import { insertTable, schema } from '@eigenpal/docx-editor-core/prosemirror';
import type { Document } from '@eigenpal/docx-editor-core/types/document';
import type { Node } from 'prosemirror-model';
import { EditorState } from 'prosemirror-state';
import { fixTables } from 'prosemirror-tables';
import { expect, test } from 'vitest';
import { cellsInStyle } from './styled-cells.ts';

const parts = {
  document: { content: [] },
  styles: {
    docDefaults: { pPr: { spaceAfter: 160 } },
    styles: [
      {
        styleId: 'Obična',
        type: 'table',
        default: true,
        tblPr: { cellMargins: { left: { value: 108, type: 'dxa' }, right: { value: 108, type: 'dxa' } } }
      },
      {
        styleId: 'Cenovnik',
        type: 'table',
        tblStylePr: [
          { type: 'firstRow', rPr: { bold: true }, tcPr: { shading: { fill: { rgb: '4F81BD' } } } },
          { type: 'band1Horz', tcPr: { shading: { fill: { rgb: 'D4E0EF' } } } }
        ]
      }
    ]
  }
} as unknown as Document['package'];

const cellsOf = (doc: Node) => {
  const cells: Node[] = [];
  doc.descendants((node) => void (node.type.name === 'tableCell' && cells.push(node)));
  return cells;
};

test('the cells of a new table leave room beside their text, which stands as elsewhere', () => {
  const doc = schema.node('doc', null, [schema.node('paragraph')]);
  let state = EditorState.create({ doc, plugins: [cellsInStyle(() => parts)] });
  insertTable(1, 2)(state, (tr) => (state = state.apply(tr)));
  const cells = cellsOf(state.doc);
  expect(cells).toHaveLength(2);
  for (const { attrs, firstChild } of cells)
    expect([attrs.margins.left, firstChild!.attrs.spaceAfter]).toEqual([108, 160]);
});

const cell = (text: string) =>
  schema.node('tableCell', null, [schema.node('paragraph', null, schema.text(text))]);
const row = (...texts: string[]) => schema.node('tableRow', null, texts.map(cell));
const attributes = { styleId: 'Cenovnik', look: { firstRow: true, noVBand: true } };
const [head, band] = ['4F81BD', 'D4E0EF'];
const prices = schema.node('table', attributes, [row('Roba', 'Cena'), row('So', '40'), row('Kim', '90')]);

test('cells look as their place in the table says, also once others have gone', () => {
  const doc = schema.node('doc', null, [prices]);
  let state = EditorState.create({ doc, plugins: [cellsInStyle(() => parts)] });
  const second = 2 + prices.firstChild!.firstChild!.nodeSize;
  state = state.apply(state.tr.delete(second, second + prices.firstChild!.child(1).nodeSize));
  state = state.apply(fixTables(state)!);
  const colors = () => cellsOf(state.doc).map(({ attrs }) => attrs.backgroundColor);
  expect(colors()).toEqual([head, head, band, band, null, null]);
  expect(cellsOf(state.doc)[1]!.firstChild!.attrs.defaultTextFormatting.bold).toBe(true);
  const { nodeSize } = state.doc.firstChild!.firstChild!;
  state = state.apply(state.tr.delete(1 + nodeSize, 1 + nodeSize + prices.child(1).nodeSize));
  expect(colors()).toEqual([head, head, band, band]);
});
