import type { InvoiceItem } from '#contract/invoices.ts';
import type { ApDraft, BlockingReason, DraftRow } from '#contract/payables.ts';
import type { Region } from '#contract/shapes.ts';
import { countryCodeOf } from '#domain/countries.ts';
import type { ExpenseCategory } from '#domain/expense-categories.ts';
import { fromCents, moneyText, toCents } from '#domain/money.ts';
import type { Database } from '../core/database.ts';
import { expenseCategoryOf } from '../invoices/expense-category.ts';
import { readContents, type InvoiceRow } from '../invoices/store.ts';
import { charts, type Account } from './chart.ts';
import { fingerprintOf } from './fingerprint.ts';
import { openExceptions } from './matching.ts';
import { isWithdrawn, type CaseRow } from './store.ts';

/** In cents. */
type Entry = { account: Account; cents: number };

/** What is charged by time is a service, whatever it is called. */
const unitsOfTime = ['MIN', 'HUR', 'DAY', 'WEE', 'MON', 'ANN'];

/** The posting of an invoice: what it was spent on and its tax, against what is owed to the supplier. */
export function draftPosting(db: Database, row: CaseRow): ApDraft {
  const invoice = db.one<InvoiceRow>('SELECT * FROM invoices WHERE id = :id', { id: row.invoice_id })!;
  const { items } = readContents(db, row.invoice_id);
  const company = db.one<{ region: Region; country: string }>(
    'SELECT region, country FROM companies WHERE id = :id',
    { id: row.company_id }
  )!;
  const chart = charts[company.region];
  const isAbroad = comesFromAbroad(invoice, company.country);
  const isCredit = invoice.type === '381';
  const asked = Math.abs(row.amount);
  const spent = new Map<string, Entry>();
  const taxes = new Map<string, Entry>();
  const book = (to: Map<string, Entry>, account: Account, cents: number) => {
    const booked = to.get(account[0])?.cents ?? 0;
    to.set(account[0], { account, cents: booked + cents });
  };
  for (const item of items) {
    const cost = invoice.type === '386' ? chart.advances : accountOf(item, invoice, chart);
    book(spent, cost, toCents(item.total));
    const deducted = String(item.tax) === '20' ? chart.taxAtUsualRate : chart.taxAtOtherRate;
    // Nobody gives back here what another country has taken.
    if (toCents(item.pdv)) book(taxes, isAbroad ? cost : deducted, toCents(item.pdv));
  }
  // What an advance has paid leaves the invoice with its tax, which was deducted when the advance came.
  const paidBefore = sumOf(spent) - invoice.total_amount;
  const isRounding = Math.abs(paidBefore) <= items.length;
  if (isRounding) addTo(spent, -paidBefore);
  addTo(taxes, asked - invoice.total_amount - sumOf(taxes));

  for (const { account, cents } of taxes.values()) book(spent, account, cents);

  const owed = isAbroad ? chart.foreignSuppliers : chart.suppliers;
  const rows = [
    ...[...spent.values()].map(({ account, cents }) => rowOf(account, cents, isCredit)),
    ...(!isRounding && paidBefore > 0 ? [rowOf(chart.advances, paidBefore, !isCredit)] : []),
    rowOf(owed, asked, !isCredit)
  ].filter(({ debit, credit }) => debit !== credit);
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

/** Everything that came past the exchange is marked as foreign, also what a supplier at home has sent by mail. */
function comesFromAbroad({ client_country: country, is_foreign: isForeign }: InvoiceRow, own: string) {
  const supplier = countryCodeOf(country);
  return supplier ? supplier !== own : Boolean(isForeign);
}

function accountOf(item: InvoiceItem, invoice: InvoiceRow, { expenses, otherServices }: typeof charts.rs) {
  const category = expenseCategoryOf([item]) || (invoice.expense_category as ExpenseCategory | '');
  if (category) return expenses[category];
  return unitsOfTime.includes(item.jm) ? otherServices : expenses.materials;
}

const sumOf = (entries: Map<string, Entry>) =>
  [...entries.values()].reduce((sum, { cents }) => sum + cents, 0);

/** Differences go to the largest entry, where they weigh least. */
function addTo(entries: Map<string, Entry>, cents: number) {
  const largest = [...entries.values()].sort((a, b) => b.cents - a.cents)[0];
  if (largest) largest.cents += cents;
}

const money = (cents: number) => moneyText(fromCents(cents));

function rowOf([account, name]: Account, cents: number, isCredit: boolean): DraftRow {
  const [debit, credit] = isCredit ? [0, cents] : [cents, 0];
  return { account, name, debit: money(debit), credit: money(credit) };
}

function findReasons(db: Database, row: CaseRow, isBalanced: boolean): BlockingReason[] {
  if (row.state === 'posting' || row.state === 'posted') return ['already_confirmed'];
  const reasons: BlockingReason[] = [];
  if (isWithdrawn(db, row)) reasons.push('invoice_withdrawn');
  if (openExceptions(db, row.id).length > 0) reasons.push('open_exceptions');
  else if (row.state !== 'awaiting_approval') reasons.push('not_submitted');
  if (!isBalanced) reasons.push('amounts_differ');
  return reasons;
}
