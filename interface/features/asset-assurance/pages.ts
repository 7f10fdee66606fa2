type CursorPage<Item> = { items: Item[]; next_cursor?: string };

const mostPages = 100;

/** All items of a list that comes in pages, each once. A list that never ends is a fault and no reason to go on. */
export async function collectCursorPages<Item extends { id: string }>(
  fetchPage: (cursor: string, signal: AbortSignal | undefined) => Promise<CursorPage<Item>>,
  { signal }: { signal?: AbortSignal } = {}
): Promise<Item[]> {
  const items = new Map<string, Item>();
  const followed = new Set<string>();
  for (let cursor = ''; ;) {
    const page = await fetchPage(cursor, signal);
    if (signal?.aborted) throw new DOMException('Aborted', 'AbortError');
    for (const item of page.items) if (!items.has(item.id)) items.set(item.id, item);
    cursor = page.next_cursor ?? '';
    if (!cursor) return [...items.values()];
    if (followed.has(cursor) || followed.size === mostPages) throw new Error('Incomplete portfolio map');
    followed.add(cursor);
  }
}
