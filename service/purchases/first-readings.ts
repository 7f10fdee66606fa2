import type { IncomingInvoiceDraft } from '#contract/incoming-invoices.ts';
import { defineStep, type Database } from '../core/database.ts';

defineStep(
  '2027-01-01 purchases: what a machine has read first is kept',
  `ALTER TABLE incoming_invoices ADD COLUMN first_reading TEXT;
   ALTER TABLE incoming_invoices ADD COLUMN imported_at TEXT;
   CREATE INDEX incoming_invoices_confirmed ON incoming_invoices (imported_at, id) WHERE first_reading IS NOT NULL;`
);

type Confirmed = { read: IncomingInvoiceDraft; confirmed: IncomingInvoiceDraft };

const partSize = 100;

/** What was read, and what people had made of it when they put it into the books; some at a time. */
export function* readingsConfirmedIn(db: Database, since: string, until: string): Generator<Confirmed[]> {
  let last = { at: since, id: '' };
  while (true) {
    const rows = db.all<{ id: string; at: string; first_reading: string; invoice: string }>(
      `SELECT id, imported_at AS at, first_reading, invoice FROM incoming_invoices
       WHERE first_reading IS NOT NULL AND (imported_at, id) > (:at, :id) AND imported_at < :until
       ORDER BY imported_at, id LIMIT :partSize`,
      { ...last, until, partSize }
    );
    if (rows.length === 0) return;
    last = { at: rows.at(-1)!.at, id: rows.at(-1)!.id };
    yield rows.map(({ first_reading: read, invoice }) => ({
      read: JSON.parse(read) as IncomingInvoiceDraft,
      confirmed: JSON.parse(invoice) as IncomingInvoiceDraft
    }));
  }
}
