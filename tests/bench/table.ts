import { RowHandler } from '#components/table/row-handler.ts';
import { middleOf, type Figure } from './figure.ts';

const rowCount = 10_000;
const columns = ['number', 'buyer', 'date', 'amount'];
const buyers = ['Panonija Hlad', 'Voćar Oplenac', 'Građa Timok', 'Ćuprija Staklo', 'Tehnoservis Đurđević'];
const invoices = Array.from({ length: rowCount }, (_, id) => ({
  id,
  number: `2025-${(id * 7919) % rowCount}`,
  buyer: `${buyers[id % buyers.length]} ${id % 97}`,
  date: `${1 + (id % 28)}.05.2025.`,
  amount: `${(id * 37) % 1000}.${100 + (id % 900)},50`
}));

/** How long the user of a long list waits for the rows, before the page draws them. */
export async function measure(): Promise<Figure[]> {
  const preparing: number[] = [];
  const searching: number[] = [];
  const sorting: number[] = [];
  for (let run = 0; run < 9; run += 1) {
    const handler = new RowHandler<(typeof invoices)[number]>('sr-Latn-RS');
    handler.setRows(invoices, columns);
    preparing.push(timeOf(() => handler.prepareSearch()));
    for (const text of ['t', 'ti', 'timok 4']) {
      searching.push(timeOf(() => (handler.search(text), handler.rows)));
    }
    handler.search('');
    sorting.push(timeOf(() => (handler.sortBy({ column: 'buyer', direction: 'asc' }), handler.rows)));
  }
  return [
    report('list of 10,000 rows: entering the search box', preparing, 50),
    report('list of 10,000 rows: one key press in the search', searching, 16),
    report('list of 10,000 rows: sorting by name', sorting, 100)
  ];
}

function timeOf(work: () => unknown) {
  const start = performance.now();
  work();
  return performance.now() - start;
}

function report(name: string, times: number[], limit: number): Figure {
  const time = middleOf(times);
  return { name, value: `${time.toFixed(1)} ms`, limit: `at most ${limit} ms`, ok: time <= limit };
}
