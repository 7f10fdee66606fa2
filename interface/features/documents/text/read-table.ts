import type { ShownSheet } from '../spreadsheet/sheet.ts';

/** CSV files as the table that they stand for; the separator is found by itself, and "0012" stays as it is. */
export async function readTable(text: string): Promise<ShownSheet> {
  const { default: papaparse } = await import('papaparse');
  const { data } = papaparse.parse<string[]>(text.trimEnd());
  const rows = data.slice(0, 10_000);
  return {
    name: '',
    rows,
    isCut: rows.length < data.length,
    maxCol: rows.reduce((most, row) => Math.max(most, row.length), 0)
  };
}
