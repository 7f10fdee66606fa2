type PageList = (number | 'gap')[];

export function countPages(total: number, perPage: number) {
  return Math.max(1, Math.ceil(total / perPage));
}

/** The first and last item that a page shows, counted from 1; both 0 when there is none. */
export function pageRange(page: number, perPage: number, total: number) {
  return { from: total === 0 ? 0 : (page - 1) * perPage + 1, to: Math.min(page * perPage, total) };
}

/** The pages worth a button: all of a few, else the ends and the neighbours of the current one. */
export function listPages(page: number, pageCount: number): PageList {
  if (pageCount <= 7) return Array.from({ length: pageCount }, (_, index) => index + 1);
  const near = [page - 1, page, page + 1].filter((candidate) => candidate > 1 && candidate < pageCount);
  return [
    1,
    ...(page > 3 ? ['gap' as const] : []),
    ...near,
    ...(page < pageCount - 2 ? ['gap' as const] : []),
    pageCount
  ];
}
