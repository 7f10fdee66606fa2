import type { Size } from './fit.ts';

/** Around the pages and between them, in pixels. */
export const gap = 12;

export type PlacedPage = { index: number; top: number; width: number; height: number };

/** Where each page stands in the column, at this zoom and turned by this much. */
export function placePages(pages: readonly Size[], zoom: number, rotation: number): PlacedPage[] {
  const isTurned = rotation % 180 !== 0;
  let top = gap;
  return pages.map((page, index) => {
    const width = (isTurned ? page.height : page.width) * zoom;
    const height = (isTurned ? page.width : page.height) * zoom;
    const placed = { index, top, width, height };
    top += height + gap;
    return placed;
  });
}

/** The page at this height of the column; the first or the last beyond its ends. */
export function pageAt(pages: readonly PlacedPage[], height: number) {
  let [low, high] = [0, pages.length - 1];
  while (low < high) {
    const middle = (low + high) >> 1;
    const page = pages[middle]!;
    if (page.top + page.height + gap > height) high = middle;
    else low = middle + 1;
  }
  return pages[low];
}
