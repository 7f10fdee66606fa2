/*
 * Turns the report of a maintenance job into what an operator reads: a progress number while it
 * runs, a sentence once it has ended, and a short count of faults. The job's kind decides which
 * fields matter, and counts that a report leaves out are taken as 0. Nothing is kept between
 * calls.
 */
import type { MaintenanceJobProgress, MaintenanceKind } from '#contract/admin-companies.ts';

type Report = MaintenanceJobProgress;

/** How many of its documents a job has behind it. */
export function processedOf(kind: MaintenanceKind, report: Report) {
  const { indexed = 0, failed = 0, skipped = 0, requeued = 0, processed = 0 } = report;
  if (kind === 'reindex') return indexed + failed + skipped;
  // What is left here is refiling, which brings its sum ready in processed.
  return kind === 'ocr-retry' ? requeued + skipped : processed;
}

/** What is said once, when a job has ended. */
export function outcomeOf(kind: MaintenanceKind, report: Report): { text: string; fault?: string } {
  const { total = 0, refiled = 0, healed = 0, indexed = 0, requeued = 0, fatal_error: fault } = report;
  switch (kind) {
    case 'refiling':
      return fault
        ? { text: 'Backfill prekinut greškom', fault }
        : { text: `Backfill završen: ${refiled} premešteno, ${healed} oporavljeno (od ${total})` };
    case 'reindex':
      return fault
        ? { text: 'Reindeksiranje prekinuto greškom', fault }
        : { text: `Reindeksiranje završeno: ${indexed} indeksirano (od ${total})` };
    case 'ocr-retry':
      if (fault) return { text: 'Ponovni OCR prekinut greškom', fault };
      return {
        text:
          total === 0
            ? 'Nema neuspešnih OCR dokumenata za ponovnu obradu'
            : `Ponovni OCR pokrenut: ${requeued} vraćeno u obradu (od ${total})`
      };
  }
}

/** What stands below a job that has ended, such as "3+ greška". */
export function faultCount(kind: MaintenanceKind, report: Report) {
  // When the list of errors was cut, its length is a lower bound: 3 entries become "3+ greška".
  const { errors = [], errors_truncated: isCut, failed = 0 } = report;
  if (kind === 'refiling') return errors.length > 0 ? `${errors.length}${isCut ? '+' : ''} greška` : '';
  return kind === 'reindex' && failed > 0 ? `${failed} grešaka` : '';
}
