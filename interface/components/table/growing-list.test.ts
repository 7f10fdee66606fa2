import { expect, test } from 'vitest';
import { GrowingList } from './growing-list.svelte.ts';

/** A service whose list may change, and which answers when it is told to. */
function versionList(ids: string[]) {
  const waiting: { answer: () => void; fail: () => void }[] = [];
  const list = new GrowingList<{ id: string }, number>({
    load: (from = 0) =>
      new Promise((resolve, reject) => {
        const rows = ids.slice(from, from + 2).map((id) => ({ id }));
        const next = from + 2 < ids.length ? from + 2 : null;
        waiting.push({ answer: () => resolve({ rows, next }), fail: () => reject(new Error('offline')) });
      })
  });
  const shown = () => list.rows.map(({ id }) => id).join('');
  return { ids, list, shown, next: () => waiting.shift()! };
}

test('the list grows to its end, and shows nothing twice that moved down meanwhile', async () => {
  const { ids, list, shown, next } = versionList(['a', 'b', 'c']);
  const first = list.load();
  next().answer();
  await first;
  expect([shown(), list.hasMore, list.isLoading]).toEqual(['ab', true, false]);

  ids.unshift('new');
  const second = list.loadMore();
  void list.loadMore();
  next().answer();
  await second;
  expect([shown(), list.hasMore]).toEqual(['abc', false]);
});

test('a part that fails can be asked for again', async () => {
  const { list, shown, next } = versionList(['a', 'b', 'c']);
  const first = list.load();
  next().answer();
  await first;
  const second = list.loadMore();
  next().fail();
  await second;
  expect(list.failure).toBeTruthy();
  expect([shown(), list.hasMore]).toEqual(['ab', true]);
  const third = list.loadMore();
  next().answer();
  await third;
  expect([shown(), list.failure]).toEqual(['abc', undefined]);
});

test('a part that comes after the list began anew is dropped', async () => {
  const { list, shown, next } = versionList(['a', 'b', 'c']);
  const first = list.load();
  next().answer();
  await first;
  const late = list.loadMore();
  const more = next();
  const anew = list.load();
  next().answer();
  await anew;
  more.answer();
  await late;
  expect([shown(), list.isLoadingMore]).toEqual(['ab', false]);
});

test('whoever asks for more while another question is on its way gets the answer to that', async () => {
  const { ids, list, shown, next } = versionList(['a', 'b', 'c']);
  const first = list.load();
  next().answer();
  await first;
  ids.splice(0, 3, 'x', 'y', 'z');
  void list.load();
  const anew = list.load({ quietly: true });
  await list.loadMore();
  next().answer();
  next().answer();
  await anew;
  expect([shown(), list.isOutdated]).toEqual(['xy', false]);
});
