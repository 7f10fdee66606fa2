import { expect, test } from 'vitest';
import type { ArchiveBook } from '#contract/archive-books.ts';
import { nextStepOf, yearInFocus } from './next-step.ts';

const book: ArchiveBook = {
  id: 'b1',
  name: 'Arhivska knjiga 2025',
  year: 2025,
  document_types: '["t1"]',
  entry_count: 12,
  blockers: 0,
  deadline: '2026-04-30',
  submitted_at: null
};

test.each<[Partial<ArchiveBook> | undefined, downloaded: boolean, string]>([
  [undefined, false, 'prepare-year'],
  [{ entry_count: 0 }, false, 'archive-first'],
  [{ blockers: 2 }, true, 'fix-entries'],
  [{}, false, 'download'],
  [{}, true, 'mark-submitted'],
  [{ year: 2026 }, false, 'open-entries'],
  [{ submitted_at: '2026-04-22' }, false, 'year-complete']
])('a book with %o needs %s', (changes, isDownloaded, step) => {
  expect(nextStepOf(changes && { ...book, ...changes }, { currentYear: 2026, isDownloaded })).toBe(step);
});

test('last year comes first until it is handed over', () => {
  expect(yearInFocus([book], 2026)).toBe(2025);
  expect(yearInFocus([{ ...book, submitted_at: '2026-04-22' }], 2026)).toBe(2026);
  expect(yearInFocus([], 2026)).toBe(2026);
});
