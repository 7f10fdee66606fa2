import type { ArchiveBook } from '#contract/archive-books.ts';

export type ArchiveNextStep =
  | 'prepare-year'
  | 'archive-first'
  | 'fix-entries'
  | 'open-entries'
  | 'download'
  | 'mark-submitted'
  | 'year-complete';

/** What a year's book needs next, the most urgent thing first. */
export function nextStepOf(
  book: ArchiveBook | undefined,
  { currentYear, isDownloaded }: { currentYear: number; isDownloaded: boolean }
): ArchiveNextStep {
  if (!book) return 'prepare-year';
  if (book.submitted_at) return 'year-complete';
  if (book.entry_count === 0) return 'archive-first';
  if (book.blockers > 0) return 'fix-entries';
  if (book.year >= currentYear) return 'open-entries';
  return isDownloaded ? 'mark-submitted' : 'download';
}

/** Last year's transcript is due in April; until it is handed over, that year comes first. */
export function yearInFocus(books: ArchiveBook[], currentYear: number) {
  const last = books.find(({ year }) => year === currentYear - 1);
  const hasEarlier = books.some(({ year }) => year < currentYear);
  return (last && !last.submitted_at) || (!last && hasEarlier) ? currentYear - 1 : currentYear;
}
