import { setImmediate as nextTurn } from 'node:timers/promises';
import type { InvoiceForm } from '#contract/invoices.ts';
import { isPaidOnTheSpot } from '#domain/advances.ts';
import { fromCents, sumOf, toCents } from '#domain/money.ts';
import { defineStep, type Database } from '../core/database.ts';
import { defineJob } from '../core/jobs.ts';
import type { Service } from '../core/service.ts';
import { applyAdvance, describeDeduction, findHeld, returnAdvances } from './advances.ts';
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

/** The company on the other side, and which side that is. */
type Partner = Pick<InvoiceRow, 'sales_type' | 'client_pib' | 'client_sort_name'>;
type Standing = Pick<InvoiceRow, 'id' | 'invoice_date' | 'currency'>;
type Named = Pick<InvoiceRow, 'id' | 'invoice_number'>;

/** Advances of which something is left. */
const openSql = `FROM invoices JOIN advances ON advances.invoice_id = invoices.id
  WHERE company_id = :companyId AND type = '386' AND used < amount
    AND status IN ('sent', 'not_sef', 'received') AND e_invoice_status NOT IN ('Rejected', 'Storno')`;

/** Whoever has no tax number goes by his name. */
const isOfPartner = `sales_type = :sales_type AND client_pib = :client_pib
  AND (client_pib <> '' OR client_sort_name = :client_sort_name)`;

/**
 * Of an invoice that was written elsewhere we know the sum that was paid before. It has taken that from the advances that
 * it names; where it names none, from the partner's oldest that were written elsewhere, too, unless it was paid on the
 * spot. Whichever was imported first, but for received ones that name none: these may be posted when an advance comes, so
 * only `received` itself takes any.
 */
export function takePrepaid(
  db: Database,
  companyId: string,
  at: string,
  partner: Partner,
  received?: string
) {
  const { sales_type, client_pib, client_sort_name } = partner;
  const values = { companyId, sales_type, client_pib, client_sort_name };
  const advances = db.all<Standing & Named & { is_imported: number }>(
    `SELECT id, invoice_number, invoice_date, currency, EXISTS (
       SELECT 1 FROM invoice_contents WHERE invoice_id = id AND request_data ->> '$.stated.total' IS NOT NULL
     ) AS is_imported ${openSql} AND ${isOfPartner} ORDER BY invoice_date, id`,
    values
  );
  if (advances.length === 0) return;
  const invoices = db.all<Standing & { named: string; rest: number; means: string | null; payable: number }>(
    `SELECT id, invoice_date, currency, total_to_pay AS payable,
       request_data ->> '$.invoice.payment_means_code' AS means, prepaid - (
       SELECT coalesce(SUM(amount), 0) FROM invoice_links WHERE invoice_id = invoices.id AND link_type = 'advance_applied'
     ) AS rest, (
       SELECT json_group_array(value ->> 'invoice_number') FROM json_each(request_data, '$.invoice.source_invoices')
     ) AS named
     FROM invoices JOIN invoice_contents ON invoice_contents.invoice_id = id
     WHERE company_id = :companyId AND ${isOfPartner}
       -- A company has many of these, a partner only some.
       AND +type = '380' AND +status IN ('not_sef', 'received') AND e_invoice_id IS NULL AND prepaid > 0 AND rest > 0
       -- Of some received ones, what they name is still to be read.
       AND means IS NOT NULL
     -- Whoever tells what he took of each comes first; then as they were numbered, in whatever order the files came.
     ORDER BY coalesce(json_array_length(request_data, '$.invoice.applied_advances'), 0) = 0, named = '[]', invoice_date, length(invoice_number), invoice_number`,
    values
  );
  for (const { id, invoice_date: day, currency, rest, means, payable, ...invoice } of invoices) {
    const named = JSON.parse(invoice.named) as string[];
    const isLate = received !== undefined && received !== id;
    if (named.length === 0 && (isLate || isPaidOnTheSpot(means, payable))) continue;
    const meant = advances.filter(
      (advance) =>
        advance.currency === currency &&
        (named.length > 0
          ? named.includes(advance.invoice_number)
          : advance.is_imported && advance.invoice_date <= day)
    );
    take(db, { id, rest, isLate }, meant, at);
  }
}

export async function takeAllPrepaid(service: Service, companyId: string) {
  const { db } = service;
  const partners = db.all<Partner>(`SELECT DISTINCT sales_type, client_pib, client_sort_name ${openSql}`, {
    companyId
  });
  for (const partner of partners) {
    if (service.closed) return;
    db.transaction(() => takePrepaid(db, companyId, new Date().toISOString(), partner));
    await nextTurn();
  }
}

/** What was read of a received invoice once it was in the books. */
export function keepReferences(
  db: Database,
  id: string,
  references: Pick<InvoiceForm, 'source_invoices' | 'payment_means_code'>
) {
  db.run(
    `UPDATE invoice_contents SET request_data = json_patch(request_data, json_object('invoice', json(:references)))
     WHERE invoice_id = :id`,
    { id, references: JSON.stringify(references) }
  );
}

type Taker = { id: string; rest: number; isLate: boolean };

function take(db: Database, { id, rest, isLate }: Taker, meant: Named[], at: string) {
  const { invoice, stated } = readContents(db, id);
  const known = invoice.applied_advances ?? [];
  const isTold = known.some((advance) => advance.is_told || !advance.id);
  /** Of what the invoice itself tells of an advance, which holds also where others have left less. */
  const untaken = (advance: Named) => {
    const told = known.filter((part) => !part.id && part.invoice_number === advance.invoice_number);
    return toCents(sumOf(told.map(({ total }) => total))) - takenOf(db, id, advance);
  };
  const deductions = isTold
    ? meant.flatMap((advance) => findHeld(db, fromCents(untaken(advance)), [advance]))
    : findHeld(db, fromCents(rest), meant);
  if (!stated || deductions.length === 0) return;
  // What came before its advance may be posted already, and stays as it was read.
  if (!isLate) {
    const whole = deductions.filter(({ advance, cents }) => untaken(advance) === cents);
    const idOf = (number?: string) =>
      whole.find(({ advance }) => advance.invoice_number === number)?.advance.id;
    const applied = isTold
      ? known.map((part) => ({ ...part, id: part.id || (idOf(part.invoice_number) ?? '') }))
      : [...known, ...deductions.map((deduction) => describeDeduction(db, deduction))];
    db.run(
      `UPDATE invoice_contents SET request_data = json_set(request_data, '$.invoice.applied_advances', json(:applied))
       WHERE invoice_id = :id`,
      { id, applied: JSON.stringify(applied) }
    );
    db.update('invoices', id, { total_amount: amountsOfStated(stated, applied).totalAmount });
  }
  for (const { advance, cents } of deductions) applyAdvance(db, id, advance.id, cents, at);
}

const takenOf = (db: Database, invoiceId: string, { id: advanceId }: Named) =>
  db.one<{ cents: number }>(
    `SELECT coalesce(SUM(amount), 0) AS cents FROM invoice_links
     WHERE invoice_id = :invoiceId AND target_id = :advanceId AND link_type = 'advance_applied'`,
    { invoiceId, advanceId }
  )!.cents;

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

// Until then, what was paid on the spot took the buyer's oldest advances, too.
const wronglyTaken = `SELECT invoice_links.id FROM invoice_links JOIN invoices ON invoices.id = invoice_id
  JOIN invoice_contents USING (invoice_id)
  WHERE link_type = 'advance_applied' AND sales_type = 'sales' AND type = '380' AND status = 'not_sef'
    AND total_to_pay = 0 AND request_data ->> '$.stated.total' IS NOT NULL
    AND coalesce(json_array_length(request_data, '$.invoice.source_invoices'), 0) = 0
    AND request_data ->> '$.invoice.payment_means_code' IN ('10', '48', '54', '55', '68')`;
defineStep(
  '2027-01-16 invoices: what was paid on the spot takes no advance',
  `CREATE TEMP TABLE wrong_links AS SELECT * FROM invoice_links WHERE id IN (${wronglyTaken});
   UPDATE advances SET used = used - taken
     FROM (SELECT target_id, SUM(amount) AS taken FROM wrong_links WHERE released_at IS NULL GROUP BY target_id)
     WHERE invoice_id = target_id;
   UPDATE invoices SET total_amount = 0 WHERE id IN (SELECT invoice_id FROM wrong_links);
   UPDATE invoice_contents SET request_data = json_remove(request_data, '$.invoice.applied_advances')
     WHERE invoice_id IN (SELECT invoice_id FROM wrong_links);
   DELETE FROM invoice_links WHERE id IN (SELECT id FROM wrong_links);
   DROP TABLE wrong_links`
);

defineJob(
  earlierImportsJob,
  async ({ service, companyId }) => {
    const { db } = service;
    db.transaction(() => linkNotes(db, companyId!, new Date().toISOString()));
    await takeAllPrepaid(service, companyId!);
  },
  { canStop: false }
);
