/*
 * Opens a case for each invoice that arrives and keeps its exceptions in step with what the
 * comparison finds. The event handler opens the case and asks for a job; the job takes the waiting
 * cases of the company and matches each in its own transaction. `matchCase` raises, repeats or
 * resolves exceptions and then sets the state of the case, so it can be run again whenever the
 * goods or prices may have changed. `raise`, `occurAgain` and `resolve` are the steps it is made
 * of, and the first and last of them also write to the timeline.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { v7 as newId } from 'uuid';
import type { ExceptionKind, TimelineKind } from '#contract/payables.ts';
import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { defineJob, growingPauses, startJob } from '../core/jobs.ts';
import '../invoices/events.ts';
import type { InvoiceRow } from '../invoices/store.ts';
import { compareInvoice, type Finding } from './compare.ts';
import { changeCase, openCase, recordEvent, type CaseRow, type Cause } from './store.ts';

export type ExceptionRow = Finding & {
  id: string;
  case_id: string;
  occurrences: string;
  opened_at: string;
  resolved_at: string | null;
  /** Settled by a person; what went away by itself can come again. */
  is_accepted: number;
};
export type Occurrence = { at: string; actual: string };

/** More would say nothing new; the page says that there were some. */
export const keptOccurrences = 20;

const job = 'PAYABLE_MATCHING';

during('invoice.received', (db, { companyId, invoiceId }) => {
  const invoice = db.one<InvoiceRow>('SELECT * FROM invoices WHERE id = :invoiceId', { invoiceId })!;
  // The case has to be in the table before the job is asked for, because the job finds its work
  // there.
  openCase(db, invoice, new Date().toISOString());
  startMatching(db, companyId);
});

/** All new cases of a company, after the change that opens them. */
export function startMatching(db: Database, companyId: string) {
  // One run takes whatever waits for this company, so a second job in the queue would have nothing
  // of its own to do.
  startJob(db, job, { companyId }, null, { unlessWaiting: true });
}

defineJob(
  job,
  async ({ service, companyId }) => {
    const { db } = service;
    // A job from before companies had lines of their own is for all.
    const waiting = db.all<CaseRow>(
      "SELECT * FROM ap_cases WHERE state = 'matching' AND company_id = coalesce(:companyId, company_id)",
      { companyId }
    );
    // Holds the last error until the loop is through. It is thrown then, so that the job counts as
    // failed and is tried again.
    let fault: unknown;
    for (const row of waiting) {
      if (service.closed) return;
      try {
        // A transaction for each case: one that fails is rolled back, stays in `matching` and is
        // found by the next run, while those before it keep their result.
        db.transaction(() => matchCase(db, row, { at: new Date().toISOString() }));
      } catch (error) {
        // One that can't be read doesn't hold up the others.
        fault = error;
      }
      // Lets other work of the process run between two cases, which also gives `service.closed` a
      // chance to change.
      await nextTurn();
    }
    if (fault) throw fault;
  },
  { canStop: false, retryAfter: growingPauses, title: 'notifications.jobs.payableMatching' }
);

export const openExceptions = (db: Database, caseId: string) =>
  db.all<ExceptionRow>(
    'SELECT * FROM ap_exceptions WHERE case_id = :caseId AND resolved_at IS NULL ORDER BY line, kind',
    { caseId }
  );

/** Compares an invoice and brings its exceptions to what is found now. What people have accepted stays accepted. */
export function matchCase(db: Database, row: CaseRow, cause: Cause) {
  const { findings } = compareInvoice(db, row);
  // A refused posting is no finding of the comparison, so the second loop would take it for gone
  // and resolve it.
  const known = db.all<ExceptionRow>(
    "SELECT * FROM ap_exceptions WHERE case_id = :id AND kind <> 'posting_refused'",
    { id: row.id }
  );
  // `actual` is left out on purpose: if a price goes from 1060 to 1070 where 1000 is expected, the
  // same exception occurs again. If 1050 is expected instead, the old one is resolved and a new
  // one raised.
  const isSame = (one: Finding, other: Finding) =>
    one.kind === other.kind && one.line === other.line && one.expected === other.expected;
  for (const finding of findings) {
    // An accepted exception still matches and keeps its finding from being raised again. One that
    // went away by itself doesn't, so the finding opens a new exception.
    const before = known.find(
      (exception) => isSame(exception, finding) && (!exception.resolved_at || exception.is_accepted)
    );
    if (!before) raise(db, row, finding, cause);
    else if (!before.resolved_at && before.actual !== finding.actual)
      occurAgain(db, before, finding.actual, cause.at);
  }
  for (const exception of known) {
    if (exception.resolved_at || findings.some((finding) => isSame(finding, exception))) continue;
    resolve(db, exception, cause);
  }
  // Has to be read after both loops. It includes a refused posting, so such a case doesn't become
  // ready by a match alone.
  const state = openExceptions(db, row.id).length > 0 ? 'exception' : 'ready';
  if (state === 'ready' && row.state !== 'ready') recordEvent(db, row.id, 'matched', cause);
  return state === row.state ? row : changeCase(db, row, { state });
}

const ownEvents: Partial<Record<ExceptionKind, TimelineKind>> = {
  posting_refused: 'posting_refused',
  posted_withdrawn: 'reversal_needed'
};

export function raise(db: Database, row: Pick<CaseRow, 'id'>, finding: Finding, cause: Cause) {
  // Version 7 ids begin with the time, so sorting by id follows the order in which the exceptions
  // were raised.
  const id = newId();
  db.insert('ap_exceptions', {
    ...finding,
    id,
    case_id: row.id,
    occurrences: JSON.stringify([{ at: cause.at, actual: finding.actual }] satisfies Occurrence[]),
    opened_at: cause.at
  });
  // Only the time is passed on, not the user: what turns up during somebody's recheck isn't
  // recorded as that person's deed.
  recordEvent(
    db,
    row.id,
    ownEvents[finding.kind] ?? 'exception_found',
    { at: cause.at },
    noteOf(finding.kind, finding.item_name || finding.actual || finding.expected, id)
  );
}

export function occurAgain(db: Database, exception: ExceptionRow, actual: string, at: string) {
  // The newest comes first, so the cut below drops the oldest.
  const occurrences = [{ at, actual }, ...(JSON.parse(exception.occurrences) as Occurrence[])];
  db.update('ap_exceptions', exception.id, {
    actual,
    // One more than is shown tells that there were others.
    occurrences: JSON.stringify(occurrences.slice(0, keptOccurrences + 1))
  });
}

/**
 * `isAccepted` decides what a later match does with the same finding: true keeps it settled, false
 * lets it be raised again.
 */
export function resolve(db: Database, exception: ExceptionRow, cause: Cause, isAccepted = false) {
  db.update('ap_exceptions', exception.id, { resolved_at: cause.at, is_accepted: isAccepted });
  recordEvent(
    db,
    exception.case_id,
    'exception_resolved',
    cause,
    noteOf(exception.kind, exception.item_name || exception.expected, exception.id)
  );
}

export const noteOf = (exception: ExceptionKind, note: string, id: string) => ({
  exception,
  note,
  references: [{ type: 'exception', id }]
});
