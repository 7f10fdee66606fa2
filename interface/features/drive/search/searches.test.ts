import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { askDrive, searchDrive } from '#contract/drive-search.ts';
import { useAnswers } from '#core/answers.double.ts';
import { AiSearch, DocumentSearch } from './searches.svelte.ts';

const service = useAnswers();
beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  service.reset();
  vi.useRealTimers();
});

const answer = (name: string) => ({ results: [{ id: name, name }], total: 9, mode: 'content' });

test('only the answer to the newest text is shown', async () => {
  let answerFirst = (_: unknown) => {};
  service.answerTo(searchDrive, ({ query }) =>
    query.q === 'first' ? new Promise((resolve) => (answerFirst = resolve)) : answer('second')
  );
  const search = new DocumentSearch();
  const first = search.find('first');
  await vi.advanceTimersByTimeAsync(300);
  const second = search.find('second');
  answerFirst(answer('first'));
  await first;
  // The former request has ended, the current one hasn't.
  expect(search.loading).toBe(true);
  await vi.advanceTimersByTimeAsync(300);
  await second;
  expect(search.results).toMatchObject([{ name: 'second' }]);
  expect(search.loading).toBe(false);
});

test('a failure says so, and takes the older hits away', async () => {
  const search = new DocumentSearch();
  service.answerTo(searchDrive, () => answer('plan'));
  void search.find('plan');
  await vi.advanceTimersByTimeAsync(300);
  expect(search.total).toBe(9);
  service.answerTo(searchDrive, () => Promise.reject(new Error('offline')));
  void search.find('plans');
  await vi.advanceTimersByTimeAsync(300);
  expect(search).toMatchObject({ results: [], total: 0, loading: false });
  expect(search.error).toContain('globalSearch.failed');
});

test('the highlight stays within the hits, and can leave them upwards', () => {
  const search = new DocumentSearch();
  search.move(1);
  expect(search.highlighted).toBe(-1);
  search.results = [answer('a'), answer('b')] as never;
  for (const by of [1, 1, 1] as const) search.move(by);
  expect(search.highlighted).toBe(1);
  for (const by of [-1, -1, -1] as const) search.move(by);
  expect(search.highlighted).toBe(-1);
});

test('a question of blanks asks nothing', async () => {
  const search = new AiSearch();
  await search.search('  ');
  expect(search.searched).toBe(false);
  expect(service.callsOf(askDrive)).toEqual([]);
});
