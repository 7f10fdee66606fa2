import { expect, test, vi } from 'vitest';
import { toastStore } from '#core/toasts.svelte.ts';
import { ServerList, type ListAnswer, type ListQuery } from './server-list.svelte.ts';

type Row = { id: number };

/** A service with so many rows, whose answers the test can hold back. */
function serviceWith(count: number) {
  const service = {
    count,
    load: vi.fn(async ({ page, perPage }: ListQuery, _signal: AbortSignal): Promise<ListAnswer<Row>> => {
      const rows = Array.from({ length: service.count }, (_, index) => ({ id: index + 1 }));
      return { rows: rows.slice((page - 1) * perPage, page * perPage), total: service.count };
    })
  };
  return service;
}

test('starts again at page 1 for another search, order or page size', async () => {
  const service = serviceWith(90);
  const list = new ServerList(service);
  for (const change of [
    () => list.table.onserversearch('pak'),
    () => list.table.onserversort({ column: 'date', direction: 'desc' }),
    () => list.table.onserverperpagechange(50)
  ]) {
    await list.table.onpagechange(2);
    await change();
    expect(list.query.page).toBe(1);
  }
  expect(service.load.mock.lastCall?.[0]).toEqual({
    page: 1,
    perPage: 50,
    search: 'pak',
    sort: { column: 'date', direction: 'desc' }
  });
});

test('goes back a page when the last row of the last page was deleted', async () => {
  const service = serviceWith(26);
  const list = new ServerList({ ...service, start: { page: 2 } });
  await list.load();
  expect(list.rows).toEqual([{ id: 26 }]);

  service.count = 25;
  await list.load();
  expect([list.query.page, list.rows.length]).toEqual([1, 25]);
});

test('shows the newest answer, in whatever order they come', async () => {
  const answers: ((answer: ListAnswer<Row>) => void)[] = [];
  const list = new ServerList<Row>({ load: () => new Promise((resolve) => answers.push(resolve)) });
  const searches = [list.restart({ search: 'a' }), list.restart({ search: 'ab' })];
  expect(list.isOutdated).toBe(true);
  answers[1]?.({ rows: [{ id: 2 }], total: 1 });
  answers[0]?.({ rows: [{ id: 1 }], total: 1 });
  await Promise.all(searches);
  expect([list.rows, list.query.search, list.isOutdated]).toEqual([[{ id: 2 }], 'ab', false]);
});

test('keeps the old rows when another page fails, and says so in place of them when there are none', async () => {
  const service = serviceWith(90);
  const list = new ServerList(service);
  service.load.mockRejectedValueOnce(new Error('down'));
  await list.load();
  expect([list.isLoading, Boolean(list.table.error)]).toEqual([false, true]);

  await list.load();
  expect([list.rows.length, list.table.error]).toEqual([25, undefined]);

  service.load.mockRejectedValueOnce(new Error('down'));
  await list.table.onpagechange(3);
  expect([list.rows[0], list.query.page]).toEqual([{ id: 1 }, 1]);
  expect(toastStore.shown).toHaveLength(1);
});

test('a quiet look takes over changes, says nothing of a failure and gives way to the user', async () => {
  const service = serviceWith(2);
  const list = new ServerList(service);
  await list.load();
  service.count = 3;
  await list.refresh();
  expect(list.rows).toHaveLength(3);

  const toasts = toastStore.shown;
  service.load.mockRejectedValueOnce(new Error('out of reach'));
  await list.refresh();
  expect([list.rows.length, toastStore.shown]).toEqual([3, toasts]);

  service.load.mockClear();
  await Promise.all([list.load({ search: 'pak' }), list.refresh()]);
  expect(service.load).toHaveBeenCalledOnce();
});

test('the filters go back to those of the rows that stay after a failure', async () => {
  const load = vi.fn(async () => ({ rows: [{ id: 1 }], total: 1 }));
  const list = new ServerList<Row, { year: number; isPaid?: boolean }>({ load, noFilters: { year: 2026 } });
  await list.narrow({ isPaid: true });
  load.mockRejectedValueOnce(new Error('down'));
  await list.narrow({ year: 2025 });
  expect([list.filters, list.rows]).toEqual([{ year: 2026, isPaid: true }, [{ id: 1 }]]);

  await list.reset();
  expect(load).toHaveBeenLastCalledWith(
    expect.objectContaining({ filters: { year: 2026 } }),
    expect.anything()
  );
  expect(list.isNarrowed).toBe(false);
});
