import { expect, test } from 'vitest';
import { countPages, listPages, pageRange } from './pagination.ts';

test.each([
  ['nothing', { total: 0, page: 1 }, { pages: 1, from: 0, to: 0 }],
  ['a last page that is not full', { total: 45, page: 3 }, { pages: 3, from: 41, to: 45 }],
  ['a last page that is full', { total: 40, page: 2 }, { pages: 2, from: 21, to: 40 }]
])('counts %s', (_case, { total, page }, { pages, ...range }) => {
  expect(countPages(total, 20)).toBe(pages);
  expect(pageRange(page, 20, total)).toEqual(range);
});

test.each([
  [1, 7, '1 2 3 4 5 6 7'],
  [1, 8, '1 2 gap 8'],
  [3, 10, '1 2 3 4 gap 10'],
  [4, 10, '1 gap 3 4 5 gap 10'],
  [8, 10, '1 gap 7 8 9 10'],
  [10, 10, '1 gap 9 10']
])('on page %i of %i lists %s', (page, pageCount, pages) => {
  expect(listPages(page, pageCount).join(' ')).toBe(pages);
});
