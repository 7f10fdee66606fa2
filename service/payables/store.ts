/*
 * Keeps the cases of received invoices and the timeline of each. openCase makes a case and its
 * first event, changeCase moves it under a version check, and recordEvent adds to a chain in which
 * each event carries the fingerprint of the one before. changeCase writes no event, so callers
 * that want the step on the timeline call recordEvent as well. isWithdrawn looks at the invoice
 * rather than the case, because the case doesn't hold the invoice's status.
 */
import { v7 as newId } from 'uuid';
import type { ExceptionKind, PayableState, TimelineKind } from '#contract/payables.ts';
import { isInvoiceCancelled } from '#domain/invoice-status.ts';
import { foldText } from '#domain/search-text.ts';
import type { Database } from '../core/database.ts';
import { Refusal } from '../core/refusal.ts';
import { readContents, type InvoiceRow } from '../invoices/store.ts';
import { fingerprintOf } from './fingerprint.ts';

export type CaseRow = {
  id: string;
  company_id: string;
  invoice_id: string;
  state: PayableState;
  assignee_id: string | null;
  invoice_number: string;
  supplier_name: string;
  supplier_pib: string;
  due_date: string;
  /** In cents; a credit note lowers what is owed, so it is below zero. */
  amount: number;
  currency: string;
  opened_at: string;
  /**
   * The version this row was read at. changeCase passes it on, so a row serves for one change and
   * the returned one for the next.
   */
  version: number;
};

/** Who did something, and when; nobody for what happens by itself. */
export type Cause = { at: string; userId?: string; userName?: string };

export type EventRow = {
  id: number;
  case_id: string;
  at: string;
  kind: TimelineKind;
  user_name: string;
  exception_kind: ExceptionKind | null;
  note: string;
  /**
   * JSON text of the references, '[]' when there are none.
   */
  refers_to: string;
  /**
   * Fingerprint of the event before it in the same case, empty for the first.
   */
  previous: string;
  fingerprint: string;
};

export function findCase(db: Database, companyId: string, id: string) {
  // A case of another company gets the same 404 as one that doesn't exist.
  const row = db.one<CaseRow>('SELECT * FROM ap_cases WHERE id = :id AND company_id = :companyId', {
    id,
    companyId
  });
  if (!row) throw new Refusal(404, 'AP_CASE_NOT_FOUND', "This case doesn't exist");
  return row;
}

/**
 * Only builds the refusal; the caller has to throw it.
 */
export const blocked = (why: string) => new Refusal(409, 'AP_OPERATION_BLOCKED', why);

/**
 * These states clear is_open and change the first character of place from 0 to 1. In ascending
 * text order open cases come first, the earliest due date leading and '0~' for no date at their
 * end. Settled ones follow with the latest first: 2025-03-15 gives 179749684, and 2025-04-01 the
 * smaller 179749598.
 */
const settled: PayableState[] = ['posted', 'closed'];

/** Where lists show a case. */
const placeOf = (state: PayableState, due: string) =>
  settled.includes(state) ? `1${99_999_999 - Number(due.replaceAll('-', '') || 0)}` : `0${due || '~'}`;

/** Each received invoice has one case; it opens with the fingerprint of what arrived. */
export function openCase(db: Database, invoice: InvoiceRow, at: string) {
  // A second call for the same invoice returns the case it has and records nothing.
  const known = db.one<{ id: string }>('SELECT id FROM ap_cases WHERE invoice_id = :id', { id: invoice.id });
  if (known) return known.id;
  const id = newId();
  // The invoice's client fields hold the supplier here. The amount of a 381 is made negative
  // through Math.abs, so a total of 500 and one of -500 both give -500.
  db.insert('ap_cases', {
    id,
    company_id: invoice.company_id,
    invoice_id: invoice.id,
    state: 'matching',
    invoice_number: invoice.invoice_number,
    supplier_name: invoice.client_firm_name,
    supplier_pib: invoice.client_pib,
    due_date: invoice.invoice_due_date,
    amount: invoice.type === '381' ? -Math.abs(invoice.total_to_pay) : invoice.total_to_pay,
    currency: invoice.currency,
    search_text: foldText(`${invoice.invoice_number} ${invoice.client_firm_name} ${invoice.client_pib}`),
    place: placeOf('matching', invoice.invoice_due_date),
    is_open: true,
    opened_at: at
  });
  const input = fingerprintOf(readContents(db, invoice.id));
  const references = [
    { type: 'invoice', id: invoice.id },
    { type: 'case_input', id: input }
  ];
  recordEvent(db, id, 'received', { at }, { references });
  return id;
}

export function changeCase(
  db: Database,
  row: CaseRow,
  changes: Partial<Pick<CaseRow, 'state' | 'assignee_id'>>
) {
  // A change of assignee alone keeps the state, and place and is_open are worked out from it
  // again.
  const { state = row.state } = changes;
  db.updateVersion('ap_cases', row.id, row.version, {
    ...changes,
    place: placeOf(state, row.due_date),
    is_open: !settled.includes(state)
  });
  return findCase(db, row.company_id, row.id);
}

type Reference = { type: string; id: string };
type Details = { exception?: ExceptionKind; note?: string; references?: Reference[] };

/** What the fingerprint of an event covers: the one before it too, so that none can be changed or left out later. */
export const checkpointOf = (event: Omit<EventRow, 'id' | 'case_id' | 'fingerprint'>) => ({
  kind: event.kind,
  at: event.at,
  user: event.user_name,
  note: [event.exception_kind, event.note].filter(Boolean).join(': '),
  references: JSON.parse(event.refers_to) as Reference[],
  previous: event.previous
});

export function recordEvent(
  db: Database,
  caseId: string,
  kind: TimelineKind,
  { at, userName = '' }: Cause,
  { exception, note = '', references = [] }: Details = {}
) {
  // The last event is found by id, not by at, since the chain follows the order of writing and at
  // comes from the caller.
  const last = db.one<{ fingerprint: string }>(
    'SELECT fingerprint FROM ap_events WHERE case_id = :caseId ORDER BY id DESC LIMIT 1',
    { caseId }
  );
  const event = {
    at,
    kind,
    user_name: userName,
    exception_kind: exception ?? null,
    note,
    refers_to: JSON.stringify(references),
    previous: last?.fingerprint ?? ''
  };
  // The fingerprint covers what checkpointOf picks, with exception and note joined, as in
  // 'posting_refused: PERIOD_CLOSED'. Another shape there would no longer match the fingerprints
  // already stored.
  db.insert('ap_events', { case_id: caseId, ...event, fingerprint: fingerprintOf(checkpointOf(event)) });
}

/** Nobody pays what its supplier has cancelled or the company has rejected. */
export function isWithdrawn(db: Database, { invoice_id: id }: Pick<CaseRow, 'invoice_id'>) {
  // Read anew on each call, so the answer can differ before and after a posting.
  const invoice = db.one<InvoiceRow>('SELECT status, e_invoice_status FROM invoices WHERE id = :id', { id })!;
  return isInvoiceCancelled(invoice) || invoice.e_invoice_status === 'Rejected';
}
