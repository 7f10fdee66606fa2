import { SSF, utils, write, type WorkSheet } from '@e965/xlsx';
import { expect, test } from 'vitest';
import { readSheets } from './read-sheets.ts';

function workbook(sheet: WorkSheet, bookType: 'xlsx' | 'xls' = 'xlsx') {
  const book = utils.book_new();
  utils.book_append_sheet(book, sheet, 'Cene');
  return write(book, { type: 'array', bookType }) as ArrayBuffer;
}

test.each(['xlsx', 'xls'] as const)(
  'an %s file shows its cells as they are formatted, each row in its place',
  (type) => {
    const sheet = utils.aoa_to_sheet([['Naziv', 'Cena', 'Od'], [], ['Kabl', 1234.5, 46_000, '', 'x']]);
    sheet.B3!.z = '#,##0.00';
    sheet.C3!.z = 'dd.mm.yyyy';
    const [read] = readSheets({ bytes: workbook(sheet, type), hasDecimalComma: true });
    const day = SSF.format('dd\\.mm\\.yyyy', 46_000) as string;
    expect(read).toMatchObject({ name: 'Cene', maxCol: 5, isCut: false });
    expect(read!.rows).toEqual([
      ['Naziv', 'Cena', 'Od'],
      [],
      ['Kabl', '1.234,50', day, expect.anything(), 'x']
    ]);
  }
);

test('a long sheet shows its first 10,000 rows', () => {
  const sheet = utils.aoa_to_sheet(Array.from({ length: 12_000 }, (_, row) => [row]));
  const [read] = readSheets({ bytes: workbook(sheet), hasDecimalComma: false });
  expect([read!.rows.length, read!.isCut]).toEqual([10_000, true]);
});

test('a table of text is read whatever its name says, but not the bytes of a damaged file', () => {
  const read = (content: string) =>
    readSheets({ bytes: new TextEncoder().encode(content).buffer, hasDecimalComma: false })[0]!.rows;
  expect(read('Naziv\tCena\nKabl\t5')).toEqual([
    ['Naziv', 'Cena'],
    ['Kabl', '5']
  ]);
  expect(() => read('\u0007\u0001 6;9\u0000')).toThrow('no workbook');
});
