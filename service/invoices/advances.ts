import type { InvoiceForm } from '#contract/invoices.ts';
import { takeFromAdvance } from '#domain/advances.ts';
import type { InvoiceTotals } from '#domain/invoice-lines.ts';
import { isInvoiceCancelled } from '#domain/invoice-status.ts';
import { takesAdvances } from '#domain/invoice-types.ts';
import { fromCents, moneyText, rounded, toCents, withoutTax, type Amount } from '#domain/money.ts';
import { isSamePartner } from '#domain/partner-check.ts';
import { foldText } from '#domain/search-text.ts';
import { defaultTaxCategory } from '#domain/tax.ts';
import type { Database } from '../core/database.ts';
import { Refusal } from '../core/refusal.ts';
import type { PreparedInvoice } from './prepare.ts';
import { readContents, type InvoiceRow } from './store.ts';

type Advance = InvoiceRow & { tax_category: string; tax: string; amount: number; used: number };

/** A part of an advance that an invoice is about to take. */
export type Deduction = { advance: Advance; cents: number };

const advanceSql = `SELECT invoices.*, tax_category, tax, amount, used
  FROM invoices JOIN advances ON advances.invoice_id = invoices.id`;

/** What an invoice means to take of advances; a draft takes it only when it is issued. */
export const wantedAdvances = ({ invoice, type }: Pick<PreparedInvoice, 'invoice' | 'type'>) =>
  takesAdvances(type) && invoice.has_avans !== false
    ? (invoice.applied_advances ?? []).filter(({ total }) => toCents(total) > 0)
    : [];

/** The advances that an invoice wants to take, once it is sure that it may. */
export function findDeductions(db: Database, companyId: string, prepared: PreparedInvoice): Deduction[] {
  const { invoice, totals } = prepared;
  const deductions = wantedAdvances(prepared).map(({ id, total }) => {
    const cents = toCents(total);
    const advance = db.one<Advance>(
      `${advanceSql} WHERE invoices.id = :id AND company_id = :companyId AND sales_type = 'sales'`,
      { id, companyId }
    );
    if (!advance) throw new Refusal(422, 'ADVANCE_UNKNOWN', 'This advance does not exist');
    refuseUnusable(advance, invoice, cents);
    if (!hasOneRate(db, advance))
      throw new Refusal(
        422,
        'ADVANCE_OF_SEVERAL_RATES',
        'An advance of several tax rates can not be deducted'
      );
    return { advance, cents };
  });
  if (new Set(deductions.map(({ advance }) => advance.id)).size < deductions.length) {
    throw new Refusal(422, 'ADVANCE_TWICE', 'An invoice can take an advance only once');
  }
  // A correction comes to less than nothing, and takes no advances.
  if (deductions.length > 0 && sumOf(deductions) > toCents(totals.total_to_pay)) {
    throw new Refusal(422, 'ADVANCE_ABOVE_TOTAL', 'The advances are higher than the invoice');
  }
  return deductions;
}

const sumOf = (deductions: readonly Deduction[]) => deductions.reduce((sum, { cents }) => sum + cents, 0);

function refuseUnusable(advance: Advance, invoice: InvoiceForm, cents: number) {
  const details = { id: advance.id, invoice_number: advance.invoice_number };
  if (isInvoiceCancelled(advance) || advance.e_invoice_status === 'Rejected') {
    throw new Refusal(409, 'ADVANCE_INACTIVE', 'This advance was cancelled or rejected', { details });
  }
  if (!isAdvanceOf(advance, invoice)) {
    throw new Refusal(422, 'ADVANCE_OF_ANOTHER_BUYER', 'This advance was paid by another buyer', { details });
  }
  if (advance.currency !== invoice.currency) {
    throw new Refusal(422, 'ADVANCE_IN_ANOTHER_CURRENCY', 'This advance was paid in another currency', {
      details
    });
  }
  const remaining = advance.amount - advance.used;
  if (cents > remaining) {
    throw new Refusal(409, 'ADVANCE_USED_UP', 'There is not so much left of this advance', {
      details: { ...details, remaining_amount: moneyText(fromCents(remaining)) }
    });
  }
}

/** Other programs write advances of several rates. Invoices deduct one at one rate, so they can't take these. */
const hasOneRate = (db: Database, { id }: Advance) => (readContents(db, id).stated?.groups.length ?? 1) <= 1;

type Buyer = Pick<InvoiceForm, 'client_pib' | 'client_jmbg' | 'client_firm_name'>;

function isAdvanceOf(advance: Advance, buyer: Buyer) {
  const payer = { pib: advance.client_pib, jmbg: advance.client_jmbg };
  if (payer.pib || payer.jmbg)
    return isSamePartner(payer, { pib: buyer.client_pib, jmbg: buyer.client_jmbg });
  return foldText(advance.client_firm_name) === foldText(buyer.client_firm_name);
}

/** What the invoice's record keeps of its advances: with net part, category and rate, for preview and PDF. */
export function describeDeduction(db: Database, { advance, cents }: Deduction) {
  const { id, invoice_number, amount, used } = advance;
  const balance = balanceOf(db, advance);
  const part = takeFromAdvance(fromCents(cents), { ...advance, ...balance });
  // Of several rates, each part of an advance has its share.
  const price = hasOneRate(db, advance)
    ? part.price
    : rounded((Number(balance.remaining_net) * cents) / (amount - used));
  return { id, invoice_number, ...part, price };
}

/** What invoices have left of an advance. Of its net sum, each has taken what stands in it. */
export function balanceOf(db: Database, { id, tax, amount, used, total_amount }: Advance) {
  // What a received one says was paid already is the advance itself.
  const { stated } = readContents(db, id);
  const net = stated ? toCents(stated.total) : total_amount;
  const taken = db.all<{ total: number; price: number | null }>(
    `SELECT amount AS total, (
       SELECT SUM(value ->> 'price') FROM json_each(request_data, '$.invoice.applied_advances')
       WHERE value ->> 'id' = target_id
     ) AS price
     FROM invoice_links JOIN invoice_contents USING (invoice_id)
     WHERE target_id = :id AND link_type = 'advance_applied' AND released_at IS NULL`,
    { id }
  );
  const netTaken = taken.reduce(
    (sum, { total, price }) => sum + toCents(price ?? withoutTax(fromCents(total), tax)),
    0
  );
  return {
    remaining_amount: moneyText(fromCents(amount - used)),
    remaining_net: moneyText(fromCents(net - netTaken))
  };
}

/** From now on the invoice is an advance that others can take from. */
export function openAdvance(db: Database, invoiceId: string, { groups, total_to_pay }: InvoiceTotals) {
  const [group] = groups;
  db.insert('advances', {
    invoice_id: invoiceId,
    tax_category: group?.category ?? defaultTaxCategory,
    tax: String(group?.rate ?? 0),
    // A correction received nothing.
    amount: Math.max(0, toCents(total_to_pay))
  });
}

export function applyAdvance(db: Database, invoiceId: string, advanceId: string, cents: number, at: string) {
  db.run('UPDATE advances SET used = used + :cents WHERE invoice_id = :advanceId', { advanceId, cents });
  db.insert('invoice_links', {
    invoice_id: invoiceId,
    link_type: 'advance_applied',
    target_kind: 'invoice',
    target_id: advanceId,
    amount: cents,
    created_at: at
  });
}

/** What of a sum the advances among these invoices still hold. */
export function findHeld(db: Database, sum: Amount, invoices: { id: string }[]): Deduction[] {
  let left = toCents(sum);
  return invoices.flatMap(({ id }) => {
    const advance = db.one<Advance>(`${advanceSql} WHERE invoices.id = :id`, { id });
    const cents = Math.min(left, advance ? advance.amount - advance.used : 0);
    if (!advance || cents <= 0) return [];
    left -= cents;
    return { advance, cents };
  });
}

/** What a credit note returns to the buyer of his advances, no invoice can take any more. */
export function returnAdvances(
  db: Database,
  noteId: string,
  { total_to_pay: total }: InvoiceTotals,
  corrected: { id: string }[],
  at: string
) {
  for (const { advance, cents } of findHeld(db, total, corrected)) {
    applyAdvance(db, noteId, advance.id, cents, at);
  }
}

/** Gives back what a cancelled invoice had taken. */
export function releaseAdvances(db: Database, invoiceId: string, at: string) {
  const taken = db.all<{ id: number; target_id: string; amount: number }>(
    `SELECT id, target_id, amount FROM invoice_links
     WHERE invoice_id = :invoiceId AND link_type = 'advance_applied' AND released_at IS NULL`,
    { invoiceId }
  );
  for (const { id, target_id: advanceId, amount } of taken) {
    db.run('UPDATE advances SET used = used - :amount WHERE invoice_id = :advanceId', { advanceId, amount });
    db.run('UPDATE invoice_links SET released_at = :at WHERE id = :id', { id, at });
  }
}

/** An advance that invoices still use can't be taken away from under them. */
export function refuseUsedAdvance(db: Database, invoiceId: string) {
  const used = db.one('SELECT 1 FROM advances WHERE invoice_id = :invoiceId AND used > 0', { invoiceId });
  if (used) throw new Refusal(409, 'ADVANCE_IN_USE', 'Invoices use this advance; cancel those first');
}

/** The advances of a buyer that his invoices can take, those with a balance first. */
export function listAdvancesOf(db: Database, companyId: string, buyer: Buyer, currency?: string) {
  return db
    .all<Advance>(
      `${advanceSql}
       WHERE company_id = :companyId AND type = '386' AND client_pib IN (:pib, '')
         AND sales_type = 'sales' AND status IN ('sent', 'not_sef') AND e_invoice_status <> 'Rejected'
         AND (:currency IS NULL OR currency = :currency)
       ORDER BY used >= amount, invoice_date DESC, invoices.id DESC`,
      { companyId, currency: currency || null, pib: buyer.client_pib ?? '' }
    )
    .filter((advance) => isAdvanceOf(advance, buyer) && hasOneRate(db, advance));
}
