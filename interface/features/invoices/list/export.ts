import type { Invoice } from '#contract/invoices.ts';
import type { CsvColumn } from '#core/csv.ts';
import { localDay } from '#core/format.ts';

export async function exportToExcel(invoices: Invoice[], columns: CsvColumn<Invoice>[]) {
  const { exportExcel } = await import('#core/spreadsheet.ts');
  await exportExcel(
    columns.map(({ label }) => label),
    invoices.map((invoice) =>
      columns.map(({ value, isDay }) => {
        const cell = value(invoice);
        return isDay && cell ? new Date(cell) : cell;
      })
    )
  );
}

export async function exportToCsv(invoices: Invoice[], columns: CsvColumn<Invoice>[], title: string) {
  const { saveCsvFile } = await import('#core/csv.ts');
  const { status } = await saveCsvFile({
    rows: invoices,
    columns,
    fileName: `${title} ${localDay()}.csv`
  });
  if (status === 'failed') throw new Error('The CSV file could not be saved.');
}
