/*
 * Pins the order of urgency in nextStepOf and the choice of year in yearInFocus, with 2026 as the
 * current year.
 */
import { expect, test } from 'vitest';
import type { ArchiveBook } from '#contract/archive-books.ts';
import { nextStepOf, yearInFocus } from './next-step.ts';

/**
 * Last year's book, filled and without faults or warnings, neither downloaded nor submitted.
 * Unchanged it needs 'download', so a row below names just what differs.
 */
const book: ArchiveBook = {
  id: 'b1',
  name: 'Arhivska knjiga 2025',
  year: 2025,
  document_types: '["t1"]',
  entry_count: 12,
  blockers: 0,
  warnings: 0,
  state: '12-12-12',
  is_downloaded: false,
  deadline: '2026-04-30',
  submitted_at: null,
  was_submitted: false,
  unlisted: 0,
  version: 1
};

test.each<[Partial<ArchiveBook> | undefined, awaitingReview: number | undefined, string]>([
  [undefined, undefined, 'checking'],
  [undefined, 3, 'review-documents'],
  [undefined, 0, 'prepare-year'],
  [{ entry_count: 0 }, 0, 'archive-first'],
  [{ blockers: 2, warnings: 1 }, 0, 'fix-entries'],
  [{ warnings: 1 }, 0, 'review-warnings'],
  [{}, 0, 'download'],
  // With the transcript in hand, warnings hold nobody up.
  [{ warnings: 1, is_downloaded: true }, 0, 'mark-submitted'],
  [{ year: 2026, warnings: 1 }, 0, 'open-entries'],
  [{ submitted_at: '2026-04-22' }, 0, 'year-complete']
])('a book with %o and %s documents to review needs %s', (changes, awaitingReview, step) => {
  // An undefined change stays undefined and stands for a year without a book, while {} is truthy
  // and gives the book above unchanged.
  expect(nextStepOf(changes && { ...book, ...changes }, { currentYear: 2026, awaitingReview })).toBe(step);
});

// The 2025 book keeps the focus on 2025 until it has a submitted_at. Without a book at all, the
// focus is the current year.
test('last year comes first until it is handed over', () => {
  expect(yearInFocus([book], 2026)).toBe(2025);
  expect(yearInFocus([{ ...book, submitted_at: '2026-04-22' }], 2026)).toBe(2026);
  expect(yearInFocus([], 2026)).toBe(2026);
});
