import {
  SetWorksheetColumnCountMutation,
  SetWorksheetColWidthMutation,
  SetWorksheetRowCountMutation,
  type ISetRangeValuesMutationParams
} from '@univerjs/preset-sheets-core';
import type { FUniver, Worksheet } from '@univerjs/presets';
import { mostColumns, mostRows } from '#documents/sheets/references.ts';

type FWorksheet = ReturnType<NonNullable<ReturnType<FUniver['getWorkbook']>>['getActiveSheet']>;

/**
 * Keeps room behind a cell: from the last row or column the cursor can't go on, and each typed value would take the place
 * of the one before.
 */
export function makeRoom(univer: FUniver, sheet: FWorksheet, row: number, column: number) {
  const place = { unitId: sheet.getWorkbook().getUnitId(), subUnitId: sheet.getSheetId() };
  const grow = (mutation: { id: string }, counts: { rowCount: number } | { columnCount: number }) =>
    univer.syncExecuteCommand(mutation.id, { ...place, ...counts }, { onlyLocal: true });
  if (row > sheet.getMaxRows() - 100)
    grow(SetWorksheetRowCountMutation, { rowCount: Math.min(row + 1000, mostRows) });
  if (column > sheet.getMaxColumns() - 5)
    grow(SetWorksheetColumnCountMutation, { columnCount: Math.min(column + 26, mostColumns) });
}

export function keepRoom(
  univer: FUniver,
  { unitId, subUnitId, cellValue = {} }: ISetRangeValuesMutationParams
) {
  const sheet = univer.getWorkbook(unitId)?.getSheetBySheetId(subUnitId);
  if (!sheet) return;
  const lastIn = (cells: object | undefined | null) => Number(Object.keys(cells ?? {}).at(-1) ?? 0);
  const row = lastIn(cellValue);
  const column = Object.values(cellValue).reduce((last, cells) => Math.max(last, lastIn(cells)), 0);
  makeRoom(univer, sheet, row, column);
}

let pen: OffscreenCanvasRenderingContext2D | null | undefined;
/** The widths that columns have from here. */
const fitted = new WeakMap<Worksheet, Record<number, number>>();

/** A number that doesn't fit is drawn as "####". Nobody has chosen the usual width, so the column grows with its numbers. */
export function fitNumbers(
  univer: FUniver,
  { unitId, subUnitId, cellValue = {} }: ISetRangeValuesMutationParams
) {
  const sheet = univer.getWorkbook(unitId)?.getSheetBySheetId(subUnitId);
  if (!sheet) return;
  const widths = fitted.get(sheet.getSheet()) ?? {};
  fitted.set(sheet.getSheet(), widths);
  const { columnData } = sheet.getSheet().getConfig();
  /** Numbers of one length and format are equally wide. */
  const measured = new Set<string>();
  for (const [row, cells] of Object.entries(cellValue)) {
    for (const column of Object.keys(cells ?? {}).map(Number)) {
      const { v: value, s: style } = sheet.getSheet().getCellRaw(Number(row), column) ?? {};
      const kind = JSON.stringify([column, String(value).length, style]);
      const chosen = columnData[column]?.w;
      if (typeof value !== 'number' || measured.has(kind) || (chosen && chosen !== widths[column])) continue;
      // Joined cells have the room of all.
      if (sheet.getSheet().getMergedCell(Number(row), column)) continue;
      measured.add(kind);
      const colWidth = widthOf(sheet.getRange(Number(row), column));
      if (colWidth <= sheet.getColumnWidth(column)) continue;
      widths[column] = colWidth;
      const ranges = [{ startRow: 0, endRow: 0, startColumn: column, endColumn: column }];
      const params = { unitId, subUnitId, ranges, colWidth };
      // Nobody's edit: it also follows results, while the file is being saved.
      univer.syncExecuteCommand(SetWorksheetColWidthMutation.id, params, {
        onlyLocal: true,
        fromFormula: true
      });
    }
  }
}

function widthOf(range: ReturnType<FWorksheet['getRange']>) {
  const { ff = 'Calibri', fs = 11, bl, n } = range.getCellStyleData() ?? {};
  pen ??= new OffscreenCanvas(1, 1).getContext('2d');
  pen!.font = `${bl ? 'bold ' : ''}${fs}pt ${ff}`;
  const text = range.getDisplayValue();
  // Without a format, it can do without its last places.
  const shortest = n ? text : text.replace(/([.,]\d\d)\d+$/, '$1');
  return Math.ceil(pen!.measureText(shortest).width) + 10;
}
