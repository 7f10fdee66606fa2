import type { ShownSheet } from '../spreadsheet/sheet.ts';

/** CSV files as the table that they stand for. */
export async function readTable(text: string): Promise<ShownSheet> {
  const { readSeparated } = await import('#documents/reading/separated.ts');
  const all = readSeparated(text);
  const rows = all.slice(0, 10_000);
  return {
    name: '',
    rows,
    isCut: rows.length < all.length,
    maxCol: rows.reduce((most, row) => Math.max(most, row.length), 0)
  };
}
