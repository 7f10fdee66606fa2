import type { ActionEntry } from '#components/ActionListItem.svelte';
import { translate } from '#core/language.svelte.ts';
import type { OpenWorkbook } from './workbook.svelte.ts';

/** Adds as many rows or columns as are selected, or removes those. */
export function rowEntries(workbook: OpenWorkbook): ActionEntry[] {
  const act =
    (deed: (range: { row: number; rows: number; column: number; columns: number }) => unknown) => () => {
      const range = workbook.range?.getRange();
      if (!range) return;
      const { startRow, endRow, startColumn, endColumn } = range;
      deed({
        row: startRow,
        rows: endRow - startRow + 1,
        column: startColumn,
        columns: endColumn - startColumn + 1
      });
    };
  return [
    {
      label: translate('officeEditor.rowAbove'),
      icon: 'lucide:between-horizontal-start',
      onselect: act(({ row, rows }) => workbook.sheet.insertRowsBefore(row, rows))
    },
    {
      label: translate('officeEditor.rowBelow'),
      icon: 'lucide:between-horizontal-end',
      onselect: act(({ row, rows }) => workbook.sheet.insertRowsAfter(row + rows - 1, rows))
    },
    {
      label: translate('officeEditor.columnLeft'),
      icon: 'lucide:between-vertical-start',
      onselect: act(({ column, columns }) => workbook.sheet.insertColumnsBefore(column, columns))
    },
    {
      label: translate('officeEditor.columnRight'),
      icon: 'lucide:between-vertical-end',
      onselect: act(({ column, columns }) => workbook.sheet.insertColumnsAfter(column + columns - 1, columns))
    },
    {
      label: translate('officeEditor.deleteRow'),
      icon: 'lucide:trash-2',
      startsGroup: true,
      onselect: act(({ row, rows }) => workbook.sheet.deleteRows(row, rows))
    },
    {
      label: translate('officeEditor.deleteColumn'),
      icon: 'lucide:trash-2',
      onselect: act(({ column, columns }) => workbook.sheet.deleteColumns(column, columns))
    }
  ];
}
