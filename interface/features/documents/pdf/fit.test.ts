/*
 * Checks the arithmetic that turns room and page sizes into a zoom, and the column of pages laid
 * out at a zoom. `fitZoom` takes one pixel off the width and the height, so 301 leaves 300 / 600 =
 * 0.5.
 */
import { expect, test } from 'vitest';
import { fitZoom, type PdfFitMode } from './fit.ts';
import { pageAt, placePages } from './layout.ts';

const page = { width: 600, height: 800 };

test.each<[PdfFitMode, number, number, number, number | undefined]>([
  ['width', 301, 9999, 0, 0.5],
  ['page', 601, 401, 0, 0.5],
  ['auto', 601, 401, 0, 0.675],
  ['auto', 1801, 961, 0, 1.25],
  ['page', 401, 9999, 90, 0.5],
  ['width', 99_999, 9999, 0, 2.5],
  ['manual', 601, 801, 0, undefined],
  ['width', 1, 801, 0, undefined]
])('"%s" in %i × %i, turned by %i°: %s', (mode, width, height, rotation, zoom) => {
  expect(fitZoom(mode, { width, height }, [page, { width: 10, height: 10 }], rotation)).toBe(zoom);
});

test('the page at a height is found among pages of all sizes', () => {
  const pages = placePages([page, { width: 600, height: 100 }, page], 0.5, 0);
  expect(pages.map(({ top }) => top)).toEqual([12, 424, 486]);
  // The gap below a page still counts as that page: 12 + 400 + 12 = 424, so 423 finds page 0.
  expect([-5, 12, 423, 424, 485, 9999].map((height) => pageAt(pages, height)?.index)).toEqual([
    0, 0, 0, 1, 1, 2
  ]);
  expect(placePages([page], 1, 90)).toMatchObject([{ width: 800, height: 600 }]);
});
