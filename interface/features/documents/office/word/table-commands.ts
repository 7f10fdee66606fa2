import { deleteTable } from '@eigenpal/docx-editor-core/prosemirror';
import type { Node } from 'prosemirror-model';
import { Plugin, TextSelection, type Command, type Transaction } from 'prosemirror-state';
import {
  addColumnAfter,
  addColumnBefore,
  addRowAfter,
  addRowBefore,
  deleteColumn as removeColumn,
  deleteRow as removeRow,
  goToNextCell,
  isInTable,
  selectedRect,
  TableMap,
  type TableRect
} from 'prosemirror-tables';
import { ownOnly } from './pasted.ts';
import { usualWidths } from './table-columns.ts';

/** Where what a new cell looks like is seen, from the cell itself. */
type Model = { row: number; column: number };

/**
 * The editor's own commands count cells, not columns. In tables with merged cells they delete whole merged ones, and put
 * what follows under the wrong heads.
 */
const withLook =
  (command: Command, model?: Model): Command =>
  (state, dispatch) => {
    if (!isInTable(state)) return false;
    const before = selectedRect(state);
    return command(state, dispatch && ((tr) => dispatch(dress(tr, before, model))));
  };

export const addRowAbove = withLook(addRowBefore, { row: 1, column: 0 });
export const addRowBelow = withLook(addRowAfter, { row: -1, column: 0 });
/** Behind the last cell the table goes on in a new row. */
export const addRowAtEnd: Command = (state, dispatch) => {
  if (!isInTable(state) || goToNextCell(1)(state)) return false;
  const { tableStart } = selectedRect(state);
  const goThere = (tr: Transaction) => {
    const { content, lastChild } = tr.doc.nodeAt(tableStart - 1)!;
    const row = tr.doc.resolve(tableStart + content.size - lastChild!.nodeSize);
    return tr.setSelection(TextSelection.near(row));
  };
  return addRowBelow(state, dispatch && ((tr) => dispatch(goThere(tr))));
};

export const tabAddsRow = () =>
  new Plugin({
    props: {
      handleKeyDown: ({ state, dispatch }, { key, shiftKey, ctrlKey, metaKey, altKey }) =>
        key === 'Tab' && !(shiftKey || ctrlKey || metaKey || altKey) && addRowAtEnd(state, dispatch)
    }
  });

export const addColumnLeft = withLook(addColumnBefore, { row: 0, column: 1 });
export const addColumnRight = withLook(addColumnAfter, { row: 0, column: -1 });

/** With its last row or column the table goes. */
const orTable =
  (command: Command): Command =>
  (state, dispatch) =>
    command(state, dispatch) || deleteTable(state, dispatch);

export const deleteRow = orTable(withLook(removeRow));
export const deleteColumn = orTable(withLook(removeColumn));

/** New cells look like the ones beside them, and the table stays as wide as it was. */
function dress(tr: Transaction, before: TableRect, model?: Model) {
  const { tableStart } = before;
  const table = tr.doc.nodeAt(tableStart - 1)!;
  const map = TableMap.get(table);
  const kept = new Set(before.map.map.map((place) => tr.mapping.map(tableStart + place)));
  const widths = map.width === before.map.width ? undefined : fitColumns(before, map.width, model);

  const seen = new Set<number>();
  for (const [index, place] of map.map.entries()) {
    const isNew = model && !kept.has(tableStart + place);
    if (seen.has(place) || !(isNew || widths)) continue;
    seen.add(place);
    const { attrs } = table.nodeAt(place)!;
    const beside = isNew && table.nodeAt(map.map[index + model.row * map.width + model.column]!)!;
    const look = beside && lookOf(beside);
    const column = index % map.width;
    const width = widths && {
      width: sum(widths.slice(column, column + Number(attrs.colspan))),
      widthType: 'dxa',
      colwidth: null
    };
    tr.setNodeMarkup(tableStart + place, undefined, { ...attrs, ...look, ...width });
    const line = beside && beside.firstChild;
    if (line && line.type.name === 'paragraph')
      tr.setNodeMarkup(tableStart + place + 1, undefined, { ...line.attrs, ...ownOnly });
  }
  if (widths) return tr.setNodeAttribute(tableStart - 1, 'columnWidths', widths);
  if (!model) return tr;

  const added = model.row > 0 ? before.top : before.bottom;
  const place = tableStart + sum(table.children.slice(0, added).map(({ nodeSize }) => nodeSize));
  const { height, heightRule } = table.child(added + model.row).attrs;
  return tr.setNodeAttribute(place, 'height', height).setNodeAttribute(place, 'heightRule', heightRule);
}

function lookOf({ attrs }: Node) {
  const { borders, margins, backgroundColor, verticalAlign, textDirection, noWrap, widthType } = attrs;
  const width = attrs.width && Math.round(attrs.width / attrs.colspan);
  const said = attrs._originalFormatting;
  const _originalFormatting = said && { ...said, gridSpan: undefined, vMerge: undefined };
  return {
    borders,
    margins,
    backgroundColor,
    verticalAlign,
    textDirection,
    noWrap,
    width,
    widthType,
    _originalFormatting
  };
}

function fitColumns({ table, map, left, right }: TableRect, count: number, model?: Model) {
  const known = table.attrs.columnWidths as number[] | null;
  const widths = known?.length === map.width ? [...known] : usualWidths(map.width);
  const total = sum(widths);
  if (!model) widths.splice(left, map.width - count);
  else if (model.column > 0) widths.splice(left, 0, widths[left]!);
  else widths.splice(right, 0, widths[right - 1]!);
  const scale = total / sum(widths);
  return widths.map((width) => Math.round(width * scale));
}

const sum = (numbers: number[]) => numbers.reduce((total, one) => total + one, 0);
