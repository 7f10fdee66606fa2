import type { ArchiveBook } from '#contract/archive-books.ts';

export type ArchiveNextStep =
  | 'checking'
  | 'review-documents'
  | 'prepare-year'
  | 'archive-first'
  | 'fix-entries'
  | 'open-entries'
  | 'review-warnings'
  | 'download'
  | 'mark-submitted'
  | 'year-complete';

type Situation = {
  currentYear: number;
  /** Documents whose type nobody has confirmed; missing until that is known. */
  awaitingReview: number | undefined;
};

/** What a year's book needs next, the most urgent thing first. */
export function nextStepOf(
  book: ArchiveBook | undefined,
  { currentYear, awaitingReview }: Situation
): ArchiveNextStep {
  if (awaitingReview === undefined) return 'checking';
  if (awaitingReview > 0) return 'review-documents';
  if (!book) return 'prepare-year';
  if (book.submitted_at) return 'year-complete';
  if (book.entry_count === 0) return 'archive-first';
  if (book.blockers > 0) return 'fix-entries';
  if (book.year >= currentYear) return 'open-entries';
  if (book.is_downloaded) return 'mark-submitted';
  return book.warnings > 0 ? 'review-warnings' : 'download';
}

/** Last year's transcript is due in April; until it is handed over, that year comes first. */
export function yearInFocus(books: ArchiveBook[], currentYear: number) {
  const last = books.find(({ year }) => year === currentYear - 1);
  const hasEarlier = books.some(({ year }) => year < currentYear);
  return (last && !last.submitted_at) || (!last && hasEarlier) ? currentYear - 1 : currentYear;
}
