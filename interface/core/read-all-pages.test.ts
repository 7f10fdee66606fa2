import { expect, test } from 'vitest';
import { readAllPages } from './read-all-pages.ts';

type Answer = Awaited<ReturnType<Parameters<typeof readAllPages<{ id: string }>>[0]>>;
const rows = (...ids: string[]) => ids.map((id) => ({ id }));
/** A service that gives these answers in turn, whatever it is asked. */
function answer(answers: Answer[]) {
  const left = [...answers];
  return () => Promise.resolve(left.shift()!);
}

test.each<[string, Answer[], string[]]>([
  [
    'by the number of pages',
    [
      { data: rows('a'), page: 1, total_pages: 2, has_next: false },
      { data: rows('b'), page: 2, total_pages: 2, has_next: true }
    ],
    ['a', 'b']
  ],
  ['as long as more are announced', [{ data: rows('a'), has_next: true }, { data: rows('b') }], ['a', 'b']],
  [
    'until as many have come as there are',
    [
      { data: rows('a', 'b'), total_items: 3 },
      { data: rows('c'), total_items: 3 }
    ],
    ['a', 'b', 'c']
  ],
  ['also where it is empty', [{ data: [], page: 1, total_pages: 0 }], []],
  [
    'anew where a row has come meanwhile',
    [
      { data: rows('b', 'a'), total_items: 3, total_pages: 2 },
      { data: rows('a', '0'), total_items: 4, total_pages: 2 },
      { data: rows('c', 'b'), total_items: 4, total_pages: 2 },
      { data: rows('a', '0'), total_items: 4, total_pages: 2 }
    ],
    ['c', 'b', 'a', '0']
  ],
  [
    'anew where one has come and another gone',
    [
      { data: rows('b', 'a'), total_items: 4, total_pages: 2 },
      { data: rows('a', '1'), total_items: 4, total_pages: 2 },
      { data: rows('c', 'b'), total_items: 4, total_pages: 2 },
      { data: rows('a', '1'), total_items: 4, total_pages: 2 }
    ],
    ['c', 'b', 'a', '1']
  ]
])('a list is read to its end, %s', async (_how, answers, ids) => {
  expect(await readAllPages(answer(answers))).toEqual(rows(...ids));
});

test.each<[string, Answer[]]>([
  [
    'another page than was asked for',
    [
      { data: rows('a'), page: 1, total_pages: 3 },
      { data: rows('a'), page: 1, total_pages: 3 }
    ]
  ],
  ['an empty page with more to come', [{ data: [], page: 1, total_pages: 2 }]],
  ['more pages than there can be', [{ data: rows('a'), page: 1, total_pages: 100_000 }]]
])('%s fails', async (_what, answers) => {
  await expect(readAllPages(answer(answers))).rejects.toThrow();
});

test('a list that never ends is given up', async () => {
  await expect(readAllPages(() => Promise.resolve({ data: rows('a'), has_next: true }))).rejects.toThrow();
});
