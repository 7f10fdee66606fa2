import { setImmediate as nextTurn } from 'node:timers/promises';
import { fromCents } from '#domain/money.ts';
import { defineStep, type Database } from '../core/database.ts';
import { defineJob } from '../core/jobs.ts';
import { applyAdvance, describeDeduction, findHeld, returnAdvances, type Deduction } from './advances.ts';
import { amountsOfStated, linkCorrected, readContents, type InvoiceRow } from './store.ts';

type Corrected = Pick<InvoiceRow, 'id' | 'invoice_number'> & { note: string; note_type: string };

/**
 * Notes that were written elsewhere name by its number what they correct. Either may have been imported first: without
 * `imported`, all are looked through.
 */
export function linkNotes(db: Database, companyId: string, at: string, imported?: { id: string }[]) {
  const found = db.all<Corrected>(
    `SELECT notes.id AS note, notes.type AS note_type, named.id, named.invoice_number
     FROM invoices AS notes JOIN invoice_contents ON invoice_id = notes.id
       CROSS JOIN json_each(request_data, '$.invoice.source_invoices') AS source
       CROSS JOIN invoices AS named ON named.invoice_number = source.value ->> 'invoice_number'
         AND named.company_id = notes.company_id AND named.sales_type = 'sales'
     WHERE notes.company_id = :companyId AND notes.sales_type = 'sales' AND notes.type IN ('381', '383')
       AND notes.status = 'not_sef' AND request_data ->> '$.stated.total' IS NOT NULL
       AND (:ids IS NULL OR EXISTS (SELECT 1 FROM json_each(:ids) WHERE value IN (notes.id, named.id)))
       AND NOT EXISTS (
         SELECT 1 FROM invoice_links WHERE invoice_id = notes.id AND target_id = named.id AND link_type = 'corrects'
       )`,
    { companyId, ids: imported && JSON.stringify(imported.map(({ id }) => id)) }
  );
  for (const [note, corrected] of Map.groupBy(found, (link) => link.note)) {
    linkCorrected(db, note, corrected, at);
    if (corrected[0]!.note_type === '381')
      returnAdvances(db, note, readContents(db, note).stated!, corrected, at);
  }
}

type Buyer = Pick<InvoiceRow, 'client_pib' | 'client_sort_name'>;
type Standing = Pick<InvoiceRow, 'id' | 'invoice_date' | 'currency'>;

/** Advances of which something is left. */
const openSql = `FROM invoices JOIN advances ON advances.invoice_id = invoices.id
  WHERE company_id = :companyId AND sales_type = 'sales' AND type = '386' AND used < amount
    AND status IN ('sent', 'not_sef') AND e_invoice_status <> 'Rejected'`;

/** Whoever has no tax number goes by his name. */
const isOfBuyer = "client_pib = :client_pib AND (client_pib <> '' OR client_sort_name = :client_sort_name)";

/**
 * Of an invoice that was written elsewhere we know the sum that was paid before. It has taken that from the advances that
 * it names; where it names none, from the buyer's oldest that were written elsewhere, too. Whichever was imported first.
 */
export function takePrepaid(db: Database, companyId: string, at: string, buyer: Buyer) {
  const values = { companyId, client_pib: buyer.client_pib, client_sort_name: buyer.client_sort_name };
  const advances = db.all<Standing & { invoice_number: string; is_imported: number }>(
    `SELECT id, invoice_number, invoice_date, currency, EXISTS (
       SELECT 1 FROM invoice_contents WHERE invoice_id = id AND request_data ->> '$.stated.total' IS NOT NULL
     ) AS is_imported ${openSql} AND ${isOfBuyer} ORDER BY invoice_date, id`,
    values
  );
  if (advances.length === 0) return;
  const invoices = db.all<Standing & { named: string; rest: number }>(
    `SELECT id, invoice_date, currency, prepaid - (
       SELECT coalesce(SUM(amount), 0) FROM invoice_links WHERE invoice_id = invoices.id AND link_type = 'advance_applied'
     ) AS rest, (
       SELECT json_group_array(value ->> 'invoice_number') FROM json_each(request_data, '$.invoice.source_invoices')
     ) AS named
     FROM invoices JOIN invoice_contents ON invoice_contents.invoice_id = id
     WHERE company_id = :companyId AND sales_type = 'sales' AND ${isOfBuyer}
       -- A company has many of these, a buyer only some.
       AND +type = '380' AND +status = 'not_sef' AND prepaid > 0 AND rest > 0
     ORDER BY named = '[]', invoice_date, id`,
    values
  );
  for (const { id, invoice_date: day, currency, rest, ...invoice } of invoices) {
    const named = JSON.parse(invoice.named) as string[];
    const meant = advances.filter(
      (advance) =>
        advance.currency === currency &&
        (named.length > 0
          ? named.includes(advance.invoice_number)
          : advance.is_imported && advance.invoice_date <= day)
    );
    take(db, id, findHeld(db, fromCents(rest), meant), at);
  }
}

function take(db: Database, id: string, deductions: Deduction[], at: string) {
  const { invoice, stated } = readContents(db, id);
  if (!stated || deductions.length === 0) return;
  const applied = [
    ...(invoice.applied_advances ?? []),
    ...deductions.map((deduction) => describeDeduction(db, deduction))
  ];
  db.run(
    `UPDATE invoice_contents SET request_data = json_set(request_data, '$.invoice.applied_advances', json(:applied))
     WHERE invoice_id = :id`,
    { id, applied: JSON.stringify(applied) }
  );
  db.update('invoices', id, { total_amount: amountsOfStated(stated, applied).totalAmount });
  for (const { advance, cents } of deductions) applyAdvance(db, id, advance.id, cents, at);
}

const earlierImportsJob = 'RELATIONS_OF_IMPORTED_INVOICES';

// Imported advances lacked what they call prepaid, which is the advance itself, and invoices took nothing of them.
defineStep(
  '2027-01-13 invoices: imported advances hold what was paid, and lack what was taken',
  `UPDATE invoices SET total_amount = round(net * 100), total_to_pay = round(payable * 100) + prepaid, prepaid = 0
     FROM (SELECT invoice_id, request_data ->> '$.stated.total' AS net, request_data ->> '$.stated.payable' AS payable
           FROM invoice_contents)
     WHERE invoice_id = id AND sales_type = 'sales' AND type = '386' AND prepaid <> 0 AND net IS NOT NULL;
   UPDATE invoice_contents SET request_data = json_set(request_data,
       '$.stated.payable', round(request_data ->> '$.stated.payable' + request_data ->> '$.stated.prepaid', 2),
       '$.stated.prepaid', 0)
     WHERE invoice_id IN (SELECT id FROM invoices WHERE sales_type = 'sales' AND type = '386')
       AND request_data ->> '$.stated.prepaid' <> 0;
   DELETE FROM invoice_links WHERE link_type = 'corrects'
     AND invoice_id IN (SELECT id FROM invoices WHERE type = '380') AND target_id IN (SELECT invoice_id FROM advances);
   INSERT INTO jobs (id, type, company_id, line, status, can_stop, input, created_at, start_at)
     SELECT '${earlierImportsJob}-' || company_id, '${earlierImportsJob}', company_id, company_id, 'queued', 0, '{}', at, at
     FROM (SELECT DISTINCT company_id FROM invoices WHERE sales_type = 'sales' AND status = 'not_sef'),
       (SELECT strftime('%Y-%m-%dT%H:%M:%fZ', 'now') AS at)`
);

defineJob(
  earlierImportsJob,
  async ({ service, companyId }) => {
    const { db } = service;
    const now = () => new Date().toISOString();
    db.transaction(() => linkNotes(db, companyId!, now()));
    const buyers = db.all<Buyer>(`SELECT DISTINCT client_pib, client_sort_name ${openSql}`, { companyId });
    for (const buyer of buyers) {
      if (service.closed) return;
      db.transaction(() => takePrepaid(db, companyId!, now(), buyer));
      await nextTurn();
    }
  },
  { canStop: false }
);
