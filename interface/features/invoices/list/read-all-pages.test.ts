import { expect, test } from 'vitest';
import { readAllPages } from './read-all-pages.ts';

type Answer = Awaited<ReturnType<Parameters<typeof readAllPages<string>>[0]>>;
/** A service that gives these answers in turn, whatever it is asked. */
const answer = (answers: Answer[]) => (page: number) => Promise.resolve(answers[page - 1]!);

test.each<[string, Answer[], string[]]>([
  [
    'by the number of pages',
    [
      { data: ['a'], page: 1, total_pages: 2, has_next: false },
      { data: ['b'], page: 2, total_pages: 2, has_next: true }
    ],
    ['a', 'b']
  ],
  ['as long as more are announced', [{ data: ['a'], has_next: true }, { data: ['b'] }], ['a', 'b']],
  ['also where it is empty', [{ data: [], page: 1, total_pages: 0 }], []]
])('a list is read to its end, %s', async (_how, answers, rows) => {
  expect(await readAllPages(answer(answers))).toEqual(rows);
});

test.each<[string, Answer[]]>([
  [
    'another page than was asked for',
    [
      { data: ['a'], page: 1, total_pages: 3 },
      { data: ['a'], page: 1, total_pages: 3 }
    ]
  ],
  ['an empty page with more to come', [{ data: [], page: 1, total_pages: 2 }]],
  ['more pages than there can be', [{ data: ['a'], page: 1, total_pages: 100_000 }]]
])('%s fails', async (_what, answers) => {
  await expect(readAllPages(answer(answers))).rejects.toThrow();
});

test('a list that never ends is given up', async () => {
  await expect(readAllPages(() => Promise.resolve({ data: ['a'], has_next: true }))).rejects.toThrow();
});
