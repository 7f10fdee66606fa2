import { beforeEach, expect, test, vi } from 'vitest';
import { saveCsvFile } from './csv.ts';
import { language } from './language.svelte.ts';

beforeEach(() => void (language.code = 'en'));

type Row = { name: string | null; amount: number };
const columns = [
  { label: 'Naziv', value: (row: Row) => row.name },
  { label: 'Iznos, RSD', value: (row: Row) => row.amount }
];

async function write(...names: Row['name'][]) {
  const saveFile = vi.fn((_file: { buffer: Uint8Array }) => 'success');
  const rows = names.map((name) => ({ name, amount: -12.5 }));
  await saveCsvFile({ rows, columns, fileName: 'Artikli.csv', saveFile });
  const bytes = saveFile.mock.calls[0]![0].buffer;
  return new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes).split('\r\n');
}

test.each([
  ['en', 'Naziv,"Iznos, RSD"', '"Ulje; 5 l",-12.5'],
  ['sr', 'Naziv;"Iznos, RSD"', '"Ulje; 5 l";-12,5'],
  ['de', 'Naziv;"Iznos, RSD"', '"Ulje; 5 l";-12,5']
] as const)('a spreadsheet in "%s" reads the numbers as numbers', async (code, head, line) => {
  language.code = code;
  expect(await write('Ulje; 5 l')).toEqual([`\uFEFF${head}`, line, '']);
});

test('the file begins with a byte-order mark and the headings', async () => {
  expect(await write('Čačak')).toEqual(['\uFEFFNaziv,"Iznos, RSD"', 'Čačak,-12.5', '']);
});

test.each([
  ['Presa "HP 60", nova', '"Presa ""HP 60"", nova"'],
  ['=HYPERLINK("http://a")', `"'=HYPERLINK(""http://a"")"`],
  ['+381 13 222', `'+381 13 222`],
  ['-2+3', `'-2+3`],
  ['@SUM(A1)', `'@SUM(A1)`],
  [null, '']
])('the text %j is written as %j', async (name, cell) => {
  expect((await write(name))[1]).toBe(`${cell},-12.5`);
});

test.each([
  ['cancelled', 'cancelled'],
  [{ status: 'success' }, 'success'],
  [undefined, 'failed'],
  ['saved', 'failed']
])('the answer %j means %j', async (answer, status) => {
  const saved = saveCsvFile({ rows: [], columns, fileName: 'Artikli.csv', saveFile: () => answer });
  expect(await saved).toEqual({ status });
});
