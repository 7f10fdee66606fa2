import type { InvoiceForm, InvoiceItem } from '#contract/invoices.ts';
import type { ApDraft, BlockingReason, DraftRow } from '#contract/payables.ts';
import type { Region } from '#contract/shapes.ts';
import { splitPrepaid } from '#domain/advances.ts';
import { countryCodeOf } from '#domain/countries.ts';
import type { ExpenseCategory } from '#domain/expense-categories.ts';
import { computeTotals, type StatedTotals } from '#domain/invoice-lines.ts';
import { isCorrectionNote, takesAdvances } from '#domain/invoice-types.ts';
import {
  exact,
  fromCents,
  minus,
  moneyText,
  percentOf,
  toCents,
  toNumber,
  type Amount
} from '#domain/money.ts';
import { isUnitOfServices } from '#domain/units.ts';
import type { Database } from '../core/database.ts';
import { expenseCategoryOf } from '../invoices/expense-category.ts';
import { readContents, type InvoiceRow } from '../invoices/store.ts';
import { charts, type Account } from './chart.ts';
import { fingerprintOf } from './fingerprint.ts';
import { openExceptions } from './matching.ts';
import { isWithdrawn, type CaseRow } from './store.ts';

/** In cents; below zero it stands on the other side. */
type Entry = { account: Account; cents: number };

/** Hours of work are none of these, whatever their name or the rest of the invoice says. */
const things: (ExpenseCategory | '')[] = ['', 'goods', 'materials', 'equipment', 'fuel', 'office'];

/** The posting of an invoice: what it was spent on and its tax, against what is owed to the supplier. */
export function draftPosting(db: Database, row: CaseRow): ApDraft {
  const invoice = db.one<InvoiceRow>('SELECT * FROM invoices WHERE id = :id', { id: row.invoice_id })!;
  const { invoice: form, items, stated } = readContents(db, row.invoice_id);
  const company = db.one<{ region: Region; country: string }>(
    'SELECT region, country FROM companies WHERE id = :id',
    { id: row.company_id }
  )!;
  const chart = charts[company.region];
  const isAbroad = comesFromAbroad(invoice, company.country);
  const isCredit = invoice.type === '381';
  const isAdvance = invoice.type === '386' || correctsAdvance(db, invoice, form);
  const taxAccount = (rate: Amount, ofAdvance: boolean) => {
    const [usual, other] = ofAdvance ? chart.taxOfAdvances : chart.taxOfInvoices;
    return toNumber(exact(rate)) === 20 ? usual : other;
  };
  // Below zero where more was paid before than the invoice charges.
  const asked = isCredit ? Math.abs(row.amount) : row.amount;
  const costs = new Entries();
  const taxes = new Entries();
  const averageDiscount = invoice.is_foreign ? form.average_discount : undefined;
  const remaining = minus(exact(100), exact(averageDiscount));
  for (const item of items) {
    const cost = isAdvance ? chart.advances : accountOf(item, invoice, chart);
    costs.add(cost, toCents(percentOf(exact(item.total), remaining)));
    // Nobody gives back here what another country has taken.
    if (isAbroad) taxes.add(cost, toCents(percentOf(exact(item.pdv), remaining)));
  }
  const isDomestic = company.region === 'rs' && !invoice.is_foreign;
  const { groups, pdv } = stated ?? computeTotals(items, { isDomestic, averageDiscount });
  if (!isAbroad) for (const { rate, tax } of groups) taxes.add(taxAccount(rate, isAdvance), toCents(tax));
  // What was paid before leaves the advances, and so does its tax where an advance invoice had brought that.
  const paid = new Entries();
  let charged = asked;
  for (const { total, price = total, tax, isInvoiced } of paidBefore(db, invoice, form, stated)) {
    const [net, all] = [toCents(price), toCents(total)];
    paid.add(chart.advances, net);
    paid.add(isInvoiced && !isAbroad ? taxAccount(tax, true) : chart.advances, all - net);
    charged += all;
  }
  // The tax is what the invoice says; what rounds the sum to whole coins is none.
  taxes.comeTo(toCents(pdv));
  costs.comeTo(charged - toCents(pdv));

  const owed = isAbroad ? chart.foreignSuppliers : chart.suppliers;
  const booked = new Entries();
  for (const { account, cents } of [...costs.all, ...taxes.all]) booked.add(account, cents);
  for (const { account, cents } of paid.all) booked.add(account, -cents);
  booked.add(owed, -asked);
  const rows = booked.all
    .filter(({ cents }) => cents !== 0)
    .map(({ account, cents }) => rowOf(account, isCredit ? -cents : cents));
  const total = (side: 'debit' | 'credit') => rows.reduce((cents, entry) => cents + toCents(entry[side]), 0);
  const document = {
    rows,
    debit: money(total('debit')),
    credit: money(total('credit')),
    currency: row.currency
  };
  const reasons = findReasons(db, row, document.debit === document.credit);
  return {
    ...document,
    fingerprint: fingerprintOf({ invoice: row.invoice_id, ...document }),
    blocking_reasons: reasons,
    has_confirmable_allocation: reasons.length === 0
  };
}

/**
 * The advances that the invoice has taken, and what else was paid before. Its tax came with an advance invoice, too, if it
 * names one that isn't in the books, or those that are come to as much; otherwise it was paid by card or in cash.
 */
function paidBefore(db: Database, invoice: InvoiceRow, form: InvoiceForm, stated?: StatedTotals) {
  const { applied_advances: known = [] } = form;
  const named = takesAdvances(invoice.type) ? findNamed(db, invoice, form) : [];
  const isInvoiced =
    named.includes(undefined) ||
    named.reduce((sum, advance) => sum + (advance?.amount ?? 0), 0) >= invoice.prepaid;
  return [
    ...known.map((advance) => ({ ...advance, isInvoiced: true })),
    ...(stated ? splitPrepaid(stated, known) : []).map((part) => ({ ...part, isInvoiced }))
  ];
}

/** The supplier's earlier invoices that this one names, and what came in as advances; nothing for those that aren't in the books. */
const findNamed = (
  db: Database,
  { company_id, client_pib, client_sort_name }: InvoiceRow,
  { source_invoices: named = [] }: InvoiceForm
) =>
  named.map(({ invoice_number: number }) =>
    db.one<Pick<InvoiceRow, 'type'> & { amount: number | null }>(
      `SELECT type, amount FROM invoices LEFT JOIN advances ON invoice_id = id
       WHERE company_id = :company_id AND sales_type = 'purchase' AND invoice_number = :number
         AND client_pib = :client_pib AND (client_pib <> '' OR client_sort_name = :client_sort_name)`,
      { company_id, client_pib, client_sort_name, number }
    )
  );

/** A credit or debit note over an advance changes what was paid in advance, and no cost. */
const correctsAdvance = (db: Database, invoice: InvoiceRow, form: InvoiceForm) =>
  isCorrectionNote(invoice.type) &&
  (form.odobrenje_type === 'avans' || findNamed(db, invoice, form).some((named) => named?.type === '386'));

/** Everything that came past the exchange is marked as foreign, also what a supplier at home has sent by mail. */
function comesFromAbroad({ client_country: country, is_foreign: isForeign }: InvoiceRow, own: string) {
  const supplier = countryCodeOf(country);
  return supplier ? supplier !== own : Boolean(isForeign);
}

function accountOf(item: InvoiceItem, invoice: InvoiceRow, { expenses, otherServices }: typeof charts.rs) {
  const category = expenseCategoryOf([item]) || (invoice.expense_category as ExpenseCategory | '');
  if (isUnitOfServices(item.jm) && things.includes(category)) return otherServices;
  return expenses[category || 'materials'];
}

/** What is booked, by account. */
class Entries {
  readonly #byNumber = new Map<string, Entry>();

  get all() {
    return [...this.#byNumber.values()];
  }

  add(account: Account, cents: number) {
    const entry = this.#byNumber.get(account[0]) ?? { account, cents: 0 };
    this.#byNumber.set(account[0], { account, cents: entry.cents + cents });
  }

  /** What rounding has left goes to the largest entry, where it weighs least. */
  comeTo(sum: number) {
    const [largest] = this.all.toSorted((a, b) => b.cents - a.cents);
    if (largest) this.add(largest.account, sum - this.all.reduce((all, { cents }) => all + cents, 0));
  }
}

const money = (cents: number) => moneyText(fromCents(cents));

function rowOf([account, name]: Account, cents: number): DraftRow {
  return { account, name, debit: money(Math.max(0, cents)), credit: money(Math.max(0, -cents)) };
}

function findReasons(db: Database, row: CaseRow, isBalanced: boolean): BlockingReason[] {
  if (['posting', 'posted', 'reversal'].includes(row.state)) return ['already_confirmed'];
  // Whatever else is missing needn't be done any more.
  if (isWithdrawn(db, row)) return ['invoice_withdrawn'];
  const reasons: BlockingReason[] = [];
  if (openExceptions(db, row.id).length > 0) reasons.push('open_exceptions');
  else if (row.state !== 'awaiting_approval') reasons.push('not_submitted');
  if (!isBalanced) reasons.push('amounts_differ');
  return reasons;
}
