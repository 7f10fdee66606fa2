import type { CsvColumn } from '#core/csv.ts';
import { reportFailedDeed } from '#core/failures.ts';
import { localDay } from '#core/format.ts';
import type { ExportOption } from './ExportMenu.svelte';

/** Lets a list offer all its rows as a file for spreadsheets. */
export function csvExport<Row>(
  title: string,
  rows: readonly Row[],
  columns: CsvColumn<Row>[]
): ExportOption[] {
  async function save() {
    const { saveCsvFile } = await import('#core/csv.ts');
    const { status } = await saveCsvFile({ rows, columns, fileName: `${title} ${localDay()}.csv` });
    if (status === 'failed') throw new Error('The CSV file could not be saved.');
  }
  return [
    {
      name: 'CSV',
      disabled: rows.length === 0,
      action: () => void save().catch((error: unknown) => reportFailedDeed('tables.exportFailed', error))
    }
  ];
}
