/*
 * Checks how long a document is kept, which status it gets and which icon, with the clock stopped
 * so that counts of days come out exactly.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { archiveDocumentIcon, documentArchiveStatus, retentionInfo } from './document-state.ts';

// Written without a zone, so it is ten in the morning wherever the tests run.
beforeEach(() => void vi.useFakeTimers({ now: new Date('2026-04-14T10:00:00') }));
afterEach(() => void vi.useRealTimers());

const dayLength = 86_400_000;
const inDays = (days: number) => new Date(Date.now() + days * dayLength).toISOString();

// Text that is no number counts as 0, and from 1000 years up a period has no end.
test.each([0, -3, '', 'trajno', undefined, 1000])('%o years are for ever', (duration) => {
  expect(retentionInfo({ save_duration: duration, create_date: '2020-01-01' })).toEqual({ permanent: true });
});

// Months count from 0 here, so 4 is May. The half of 2.5 years is cut off: 2024 becomes 2026.
test.each([
  ['the day stays', 2.5, '2024-05-10', new Date(2026, 4, 10)],
  ['a leap day becomes the first of March', 1, '2024-02-29', new Date(2025, 2, 1)],
  ['a long period still runs', 999, '2024-01-01', new Date(3023, 0, 1)]
])('%s', (_case, duration, start, end) => {
  expect(retentionInfo({ save_duration: duration, create_date: start })).toMatchObject({ end });
});

test('without a date nobody knows the end', () => {
  expect(retentionInfo({ save_duration: 5, create_date: 'juče' })).toEqual({ unknown: true });
});

// The limit of 60 days is included. 183 days are just over half of 365, so they round to 1 year,
// while 61 round to 0.
test.each([
  [-1, 0, false, true],
  [0, 0, true, false],
  [60, 0, true, false],
  [61, 0, false, false],
  [183, 1, false, false]
])('%i days before the end', (daysLeft, yearsLeft, expiringSoon, expired) => {
  // The end is moved five years back to get the start, and the function adds them again.
  const end = new Date(Date.now() + daysLeft * dayLength);
  end.setFullYear(end.getFullYear() - 5);
  const info = retentionInfo({ save_duration: 5, create_date: end.toISOString() });
  expect(info).toMatchObject({ daysLeft, yearsLeft, expiringSoon, expired });
});

// The first row fits three statuses, and the earliest check wins. An empty document is archived,
// because only an explicit false means that there is no file.
test.each([
  ['needs_review', { needs_review: true, reviewed_at: null, has_file: false, valid_until: inDays(3) }],
  ['no_file', { needs_review: true, reviewed_at: inDays(-1), has_file: false }],
  ['archived', {}],
  ['archived', { has_file: true, valid_until: 'uskoro' }]
])('%s: the first that holds decides', (status, document) => {
  expect(documentArchiveStatus(document)).toBe(status);
});

// Day 30 still counts as soon; a signature that has already ended no longer does.
test.each([
  [30, 'expiring'],
  [31, 'archived'],
  [-1, 'archived']
])('a signature that ends in %i days', (days, status) => {
  expect(documentArchiveStatus({ has_file: true, valid_until: inDays(days) })).toBe(status);
});

// A known type keeps its icon without a file. The name "constructor" exists on every plain object
// and must not be taken for a known type.
test.each([
  [{ is_fiscal: true, file_type: 'pdf' }, 'lucide:receipt'],
  [{ file_type: 'PDF' }, 'lucide:file-text'],
  [{ file_type: 'csv' }, 'lucide:file-spreadsheet'],
  [{ file_type: 'tiff' }, 'lucide:image'],
  [{ file_type: 'dwg', has_file: true }, 'lucide:file'],
  [{ file_type: 'constructor' }, 'lucide:file-x']
])('%o has its icon', (document, icon) => {
  expect(archiveDocumentIcon(document)).toBe(icon);
});
