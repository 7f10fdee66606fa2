import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import '../exchange/clock.ts';
import '../invoices/events.ts';
import { askForReversal, findPosting, retryPosting, unavailable } from './posting.ts';
import { changeCase, recordEvent, type CaseRow } from './store.ts';

during('invoice.cancelled', (db, { invoiceId, companyId }) => {
  const row = db.one<CaseRow>(
    'SELECT * FROM ap_cases WHERE invoice_id = :invoiceId AND company_id = :companyId',
    { invoiceId, companyId }
  );
  if (row) closeCase(db, row, new Date().toISOString(), 'Storno');
});
during('exchange.moved', (db, { id, status, changed_at: at, reason }) => {
  if (status !== 'Rejected') return;
  const rows = db.all<CaseRow>(
    `SELECT ap_cases.* FROM ap_cases JOIN invoices ON invoices.id = invoice_id
     WHERE e_invoice_id = :id AND sales_type = 'purchase'`,
    { id }
  );
  for (const row of rows) closeCase(db, row, at, reason);
});

/** What was posted stays so until somebody has reversed it, though its supplier may cancel meanwhile what was rejected. */
export function closeCase(db: Database, row: CaseRow, at: string, reason: string) {
  if (row.state === 'closed') return;
  recordEvent(db, row.id, 'closed', { at }, { note: reason });
  if (row.state === 'posted') return askForReversal(db, row, at);
  if (row.state === 'posting' || row.state === 'reversal') return;
  // An answer that was lost may have been a yes: the next attempt asks.
  if (row.state === 'posting_failed' && findPosting(db, row.id)?.attempt_error === unavailable) {
    return retryPosting(db, row, { at });
  }
  changeCase(db, row, { state: 'closed' });
}
