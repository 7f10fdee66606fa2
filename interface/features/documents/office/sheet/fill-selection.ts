import {
  IEditorBridgeService,
  LexerTreeBuilder,
  type ISetRangeValuesCommandParams
} from '@univerjs/preset-sheets-core';
import type { ICellData, Injector, IObjectMatrixPrimitiveType, Workbook } from '@univerjs/presets';

/**
 * Ctrl+Enter writes what was typed into all chosen cells. A formula has to move with them, or each would calculate with
 * the cells of the first; and what lies hidden under a joined cell would count in sums.
 */
export function fillSelection(injector: Injector, book: Workbook, params: ISetRangeValuesCommandParams) {
  const { range, redoUndoId, subUnitId } = params;
  const edited = injector.get(IEditorBridgeService).getEditCellState();
  const sheet = book.getSheetBySheetId(subUnitId!);
  // Only what comes from the cell's field can be taken back so.
  const isTyped = redoUndoId && edited && sheet;
  if (!isTyped || !range || (range.startRow === range.endRow && range.startColumn === range.endColumn))
    return;
  const formulas = injector.get(LexerTreeBuilder);
  const typed = params.value as ICellData;
  const cells: IObjectMatrixPrimitiveType<ICellData> = {};
  for (let row = range.startRow; row <= range.endRow; row++) {
    if (sheet.getRowFiltered(row)) continue;
    for (let column = range.startColumn; column <= range.endColumn; column++) {
      const { isMerged, isMergedMainCell } = sheet.getCellInfoInMergeData(row, column);
      if (isMerged && !isMergedMainCell) continue;
      const [right, down] = [column - edited.column, row - edited.row];
      const f = typed.f && formulas.moveFormulaRefOffset(typed.f, right, down);
      (cells[row] ??= {})[column] = { ...typed, ...(f && { f }) };
    }
  }
  params.value = cells;
}
