import type { CsvColumn } from '#core/csv.ts';
import { reportFailedDeed } from '#core/failures.ts';
import { localDay } from '#core/format.ts';
import { LastFailure } from '#core/toasts.svelte.ts';
import type { ExportOption } from './ExportMenu.svelte';

type List<Row> = {
  title: string;
  columns: CsvColumn<Row>[];
  /** All that the list has found, not only the page in view. */
  read: () => readonly Row[] | Promise<readonly Row[]>;
  disabled: boolean;
};

const lastFailure = new LastFailure();

/** Lets a list offer what it has found as a file for spreadsheets. From a CSV these take the zeros that a number begins with. */
export function listExport<Row>({ title, columns, read, disabled }: List<Row>): ExportOption[] {
  const name = `${title} ${localDay()}`;

  async function saveAsExcel() {
    const { exportExcel } = await import('#core/spreadsheet.ts');
    const rows = (await read()).map((row) =>
      columns.map(({ value, isDay }) => {
        const cell = value(row);
        return isDay && cell ? new Date(cell) : cell;
      })
    );
    await exportExcel(
      columns.map(({ label }) => label),
      rows,
      { file: name }
    );
  }

  async function saveAsCsv() {
    const { saveCsvFile } = await import('#core/csv.ts');
    const { status } = await saveCsvFile({ rows: await read(), columns, fileName: `${name}.csv` });
    if (status === 'failed') throw new Error('The CSV file could not be saved.');
  }

  const start = (save: () => Promise<void>) => () => {
    lastFailure.takeBack();
    save().catch((error: unknown) => lastFailure.keep(reportFailedDeed('tables.exportFailed', error)));
  };
  return [
    { name: 'Excel', disabled, action: start(saveAsExcel) },
    { name: 'CSV', disabled, action: start(saveAsCsv) }
  ];
}
