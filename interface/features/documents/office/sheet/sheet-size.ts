import {
  SetWorksheetColumnCountMutation,
  SetWorksheetColWidthMutation,
  SetWorksheetRowCountMutation,
  type ISetRangeValuesMutationParams
} from '@univerjs/preset-sheets-core';
import type { FUniver, Worksheet } from '@univerjs/presets';
import { mostColumns, mostRows } from '#documents/sheets/references.ts';

/**
 * Keeps room behind the cells that were written: from the last row or column the cursor can't go on, and each typed value
 * would take the place of the one before.
 */
export function keepRoom(
  univer: FUniver,
  { unitId, subUnitId, cellValue = {} }: ISetRangeValuesMutationParams
) {
  const sheet = univer.getWorkbook(unitId)?.getSheetBySheetId(subUnitId);
  if (!sheet) return;
  const lastIn = (cells: object | undefined | null) => Number(Object.keys(cells ?? {}).at(-1) ?? 0);
  const row = lastIn(cellValue);
  const column = Object.values(cellValue).reduce((last, cells) => Math.max(last, lastIn(cells)), 0);
  const grow = (mutation: { id: string }, counts: { rowCount: number } | { columnCount: number }) =>
    univer.syncExecuteCommand(mutation.id, { unitId, subUnitId, ...counts }, { onlyLocal: true });
  if (row > sheet.getMaxRows() - 100)
    grow(SetWorksheetRowCountMutation, { rowCount: Math.min(row + 1000, mostRows) });
  if (column > sheet.getMaxColumns() - 5)
    grow(SetWorksheetColumnCountMutation, { columnCount: Math.min(column + 26, mostColumns) });
}

let pen: OffscreenCanvasRenderingContext2D | null | undefined;
/** The widths that columns have from here. */
const fitted = new WeakMap<Worksheet, Record<number, number>>();

/** A number that doesn't fit is drawn as "####". Nobody has chosen the usual width, so the column grows with what is typed. */
export function fitNumber(
  univer: FUniver,
  { unitId, subUnitId, cellValue = {} }: ISetRangeValuesMutationParams
) {
  const [[row, cells = {}] = [], another] = Object.entries(cellValue);
  const [column, next] = Object.keys(cells ?? {}).map(Number);
  const sheet = univer.getWorkbook(unitId)?.getSheetBySheetId(subUnitId);
  if (!sheet || another || column === undefined || next !== undefined) return;
  const range = sheet.getRange(Number(row), column);
  const widths = fitted.get(sheet.getSheet()) ?? {};
  const { w: chosen } = sheet.getSheet().getConfig().columnData[column] ?? {};
  if (typeof range.getRawValue() !== 'number' || (chosen && chosen !== widths[column])) return;
  const { ff = 'Calibri', fs = 11, bl } = range.getCellStyleData() ?? {};
  pen ??= new OffscreenCanvas(1, 1).getContext('2d');
  pen!.font = `${bl ? 'bold ' : ''}${fs}pt ${ff}`;
  const colWidth = Math.ceil(pen!.measureText(range.getDisplayValue()).width) + 10;
  if (colWidth <= sheet.getColumnWidth(column)) return;
  fitted.set(sheet.getSheet(), { ...widths, [column]: colWidth });
  const ranges = [{ startRow: 0, endRow: 0, startColumn: column, endColumn: column }];
  const params = { unitId, subUnitId, ranges, colWidth };
  univer.syncExecuteCommand(SetWorksheetColWidthMutation.id, params, { onlyLocal: true });
}
