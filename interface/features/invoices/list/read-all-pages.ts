type Page<Row> = { data: Row[]; page?: number; total_pages?: number; has_next?: boolean };

/** At 500 rows a page as many as a spreadsheet holds; a service that announces more has lost its way. */
const mostPages = 2000;

/** Reads a list to its end. Pages that don't fit together would make a file with gaps or repetitions, so they fail. */
export async function readAllPages<Row>(ask: (page: number) => Promise<Page<Row>>): Promise<Row[]> {
  const rows: Row[] = [];
  for (let page = 1; page <= mostPages; page += 1) {
    const { data, page: answered = page, total_pages: pages, has_next: hasNext } = await ask(page);
    if (answered !== page) throw new Error(`Page ${answered} came instead of ${page}`);
    rows.push(...data);
    if (pages === undefined ? hasNext !== true : page >= pages) return rows;
    if (data.length === 0 || (pages ?? 0) > mostPages) break;
  }
  throw new Error('The list has no end');
}
