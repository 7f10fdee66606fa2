/*
 * Checks that paged lists are put together without repeats, and that a circling or aborted one
 * rejects instead of giving a partial list.
 */
import { expect, test } from 'vitest';
import { collectCursorPages } from './pages.ts';

/**
 * Keyed by the cursor that asks for the page. "b" is on both pages, so four items come in and
 * three go out.
 */
const pages: Record<string, { items: { id: string }[]; next_cursor: string }> = {
  '': { items: [{ id: 'a' }, { id: 'b' }], next_cursor: '2' },
  '2': { items: [{ id: 'b' }, { id: 'c' }], next_cursor: '' }
};

test('a list that comes in pages is collected whole, each item once', async () => {
  const items = await collectCursorPages((cursor) => Promise.resolve(pages[cursor]!));
  expect(items.map(({ id }) => id)).toEqual(['a', 'b', 'c']);
});

test('a list that leads in a circle, or was left, is not followed', async () => {
  // The first answer leads to "1" and the second does so again, which ends it after two calls.
  const circle = () => Promise.resolve({ items: [{ id: 'a' }], next_cursor: '1' });
  await expect(collectCursorPages(circle)).rejects.toThrow('Incomplete portfolio map');
  await expect(collectCursorPages(circle, { signal: AbortSignal.abort() })).rejects.toMatchObject({
    name: 'AbortError'
  });
});
