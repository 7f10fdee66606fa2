/*
 * Checks the numbers and Serbian sentences drawn from a job's report: progress while it runs,
 * closing text and fault count once it has ended. Several reports leave fields out, which must
 * read as zero rather than fail.
 */
import { expect, test } from 'vitest';
import { faultCount, outcomeOf, processedOf } from './maintenance.ts';

test('a running job counts what it has behind it', () => {
  expect(processedOf('reindex', { done: false, indexed: 5, failed: 1, total: 10 })).toBe(6);
  expect(processedOf('ocr-retry', { done: false, requeued: 2, skipped: 1 })).toBe(3);
});

test('a job that has ended says what came of it', () => {
  const refiled = {
    done: true,
    refiled: 4,
    healed: 1,
    total: 9,
    errors: ['a', 'b', 'c'],
    errors_truncated: true
  };
  expect(outcomeOf('refiling', refiled).text).toBe('Backfill završen: 4 premešteno, 1 oporavljeno (od 9)');
  expect(faultCount('refiling', refiled)).toBe('3+ greška');
  // A fatal error wins over the counts: 4 and 9 are still in the report, yet the text leaves them
  // out.
  expect(outcomeOf('refiling', { ...refiled, fatal_error: 'Disk full' })).toEqual({
    text: 'Backfill prekinut greškom',
    fault: 'Disk full'
  });
  expect(outcomeOf('reindex', { done: true }).text).toBe('Reindeksiranje završeno: 0 indeksirano (od 0)');
  expect(outcomeOf('ocr-retry', { done: true, total: 0 }).text).toBe(
    'Nema neuspešnih OCR dokumenata za ponovnu obradu'
  );
  expect(outcomeOf('ocr-retry', { done: true, requeued: 4, total: 6 }).text).toBe(
    'Ponovni OCR pokrenut: 4 vraćeno u obradu (od 6)'
  );
});
