import type { ActionEntry } from '#components/ActionListItem.svelte';
import { mostColumns, mostRows } from '#documents/sheets/references.ts';
import { translate } from '#core/language.svelte.ts';
import { reportError } from '#core/toasts.svelte.ts';
import type { OpenWorkbook } from './workbook.svelte.ts';

/**
 * Adds as many rows or columns as are selected, or removes those. A new row is selected as a whole, and nobody wants
 * as many columns as it has cells; nor can a sheet be without any, when the rows of a whole column would go.
 */
export function rowEntries(workbook: OpenWorkbook): ActionEntry[] {
  const act =
    (
      deed: (
        range: Record<'row' | 'rows' | 'newRows' | 'column' | 'columns' | 'newColumns', number>
      ) => unknown
    ) =>
    () => {
      const range = workbook.range?.getRange();
      if (!range) return;
      const { startRow, endRow, startColumn, endColumn } = range;
      const [rows, columns] = [endRow - startRow + 1, endColumn - startColumn + 1];
      const place = {
        row: startRow,
        rows,
        newRows: rows < workbook.sheet.getMaxRows() ? rows : 1,
        column: startColumn,
        columns,
        newColumns: columns < workbook.sheet.getMaxColumns() ? columns : 1
      };
      // What is half typed belongs to the row in which it was begun.
      void workbook.commitCell().then(() => deed(place));
    };
  const hasRoom = (newRows: number, newColumns: number) => {
    const { sheet } = workbook;
    const fits =
      sheet.getMaxRows() + newRows <= mostRows && sheet.getMaxColumns() + newColumns <= mostColumns;
    if (!fits) reportError('officeEditor.sheetFull');
    return fits;
  };
  return [
    {
      label: translate('officeEditor.rowAbove'),
      icon: 'lucide:between-horizontal-start',
      onselect: act(
        ({ row, newRows }) => hasRoom(newRows, 0) && workbook.sheet.insertRowsBefore(row, newRows)
      )
    },
    {
      label: translate('officeEditor.rowBelow'),
      icon: 'lucide:between-horizontal-end',
      onselect: act(
        ({ row, rows, newRows }) =>
          hasRoom(newRows, 0) && workbook.sheet.insertRowsAfter(row + rows - 1, newRows)
      )
    },
    {
      label: translate('officeEditor.columnLeft'),
      icon: 'lucide:between-vertical-start',
      onselect: act(
        ({ column, newColumns }) =>
          hasRoom(0, newColumns) && workbook.sheet.insertColumnsBefore(column, newColumns)
      )
    },
    {
      label: translate('officeEditor.columnRight'),
      icon: 'lucide:between-vertical-end',
      onselect: act(
        ({ column, columns, newColumns }) =>
          hasRoom(0, newColumns) && workbook.sheet.insertColumnsAfter(column + columns - 1, newColumns)
      )
    },
    {
      label: translate('officeEditor.deleteRow'),
      icon: 'lucide:trash-2',
      startsGroup: true,
      onselect: act(({ row, rows, newRows }) => rows === newRows && workbook.sheet.deleteRows(row, rows))
    },
    {
      label: translate('officeEditor.deleteColumn'),
      icon: 'lucide:trash-2',
      onselect: act(
        ({ column, columns, newColumns }) =>
          columns === newColumns && workbook.sheet.deleteColumns(column, columns)
      )
    }
  ];
}
