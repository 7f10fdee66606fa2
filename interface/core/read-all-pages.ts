type Page<Row> = {
  data: Row[];
  page?: number;
  total_items?: number;
  total_pages?: number;
  has_next?: boolean;
};

/** At 500 rows a page as many as a spreadsheet holds; a service that announces more has lost its way. */
const mostPages = 2000;
/** A list that changes during each of them is busier than any company's. */
const mostTries = 5;

/**
 * Reads a list to its end. A row that comes or goes meanwhile moves others over the edge of a page, where they would be
 * read twice or not at all: then it is read anew. Pages that don't fit together fail.
 */
export async function readAllPages<Row extends { id: string }>(
  ask: (page: number) => Promise<Page<Row>>
): Promise<Row[]> {
  for (let tries = 0; tries < mostTries; tries += 1) {
    const rows = await readOnce(ask);
    if (rows) return rows;
  }
  throw new Error('The list changes faster than it can be read');
}

async function readOnce<Row extends { id: string }>(ask: (page: number) => Promise<Page<Row>>) {
  const rows: Row[] = [];
  let announced: number | undefined;
  for (let page = 1; page <= mostPages; page += 1) {
    const answer = await ask(page);
    const { data, page: answered = page, total_items: total, total_pages: pages, has_next: hasNext } = answer;
    if (answered !== page) throw new Error(`Page ${answered} came instead of ${page}`);
    if (total !== (announced ??= total)) return undefined;
    rows.push(...data);
    const isLast =
      pages !== undefined ? page >= pages : total !== undefined ? rows.length >= total : !hasNext;
    if (isLast) return new Set(rows.map(({ id }) => id)).size === (total ?? rows.length) ? rows : undefined;
    if (data.length === 0 || (pages ?? 0) > mostPages) break;
  }
  throw new Error('The list has no end');
}
