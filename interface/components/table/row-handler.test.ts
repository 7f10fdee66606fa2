import { expect, test, vi } from 'vitest';
import { RowHandler } from './row-handler.ts';

const partners = ['Zlatar Drvo', 'Čačak Pak', 'Đurić Metal', 'Cvet', 'Šumadija 10', 'Šumadija 9'].map(
  (name, index) => ({ id: index + 1, name, town: index % 2 ? 'Niš' : 'Beograd', size: index })
);

function handlerOf(rows = partners, rowsPerPage = 10) {
  const handler = new RowHandler<(typeof partners)[number]>('sr-Latn-RS');
  handler.rowsPerPage = rowsPerPage;
  handler.setRows(rows, ['name', 'town']);
  return handler;
}
const namesIn = (handler: ReturnType<typeof handlerOf>) => handler.rows.map((row) => row.name);

test.each([
  ['cacak', ['Čačak Pak']],
  ['djuric', ['Đurić Metal']],
  ['duric', ['Đurić Metal']],
  ['nis šumadija', ['Šumadija 9']],
  ['  ', partners.map((partner) => partner.name)],
  ['5', []]
])('finds "%s" in the columns, however it is typed', (text, names) => {
  const handler = handlerOf();
  handler.search(text);
  expect(namesIn(handler)).toEqual(names);
});

test('sorts texts as the language does, and by a value made from the row', () => {
  const handler = handlerOf();
  handler.sortBy({ column: 'name', direction: 'asc' });
  expect(namesIn(handler)).toEqual([
    'Cvet',
    'Čačak Pak',
    'Đurić Metal',
    'Šumadija 9',
    'Šumadija 10',
    'Zlatar Drvo'
  ]);

  handler.sortBy({ column: 'size', direction: 'desc' }, (row) => row.size);
  expect(handler.sort).toEqual({ column: 'size', direction: 'desc' });
  expect(namesIn(handler)[0]).toBe('Šumadija 9');
});

test('keeps to the pages there are', () => {
  const handler = handlerOf(partners, 2);
  handler.setPage(3);
  handler.setPage('next');
  expect(handler.rowCount).toEqual({ start: 5, end: 6, total: 6 });

  // The last rows were deleted.
  handler.setRows(partners.slice(0, 4), ['name']);
  expect(handler.rowCount).toEqual({ start: 3, end: 4, total: 4 });

  handler.search('c');
  expect(handler.page).toBe(1);
  handler.search('nothing');
  expect([handler.rowCount, handler.pageCount]).toEqual([{ start: 0, end: 0, total: 0 }, 1]);
});

test('tells of every change, until nobody listens', () => {
  const handler = handlerOf(partners, 2);
  const listener = vi.fn();
  const stop = handler.onchange(listener);
  handler.search('a');
  handler.setPage('next');
  handler.setPage(99);
  handler.sortBy({ column: 'name', direction: 'asc' });
  expect(listener).toHaveBeenCalledTimes(3);
  stop();
  handler.search('');
  expect(listener).toHaveBeenCalledTimes(3);
});
