import type { InvoiceItem } from '#contract/invoices.ts';
import type { ApDraft, BlockingReason, DraftRow } from '#contract/payables.ts';
import type { ExpenseCategory } from '#domain/expense-categories.ts';
import { fromCents, moneyText, toCents } from '#domain/money.ts';
import type { Database } from '../core/database.ts';
import { expenseCategoryOf } from '../invoices/expense-category.ts';
import { readContents, type InvoiceRow } from '../invoices/store.ts';
import { fingerprintOf } from './fingerprint.ts';
import { openExceptions } from './matching.ts';
import { isWithdrawn, type CaseRow } from './store.ts';

type Account = [number: string, name: string];
/** In cents. */
type Entry = { account: Account; cents: number };

/** The official chart of accounts, as far as received invoices reach into it. */
const expenses: Record<ExpenseCategory, Account> = {
  goods: ['132', 'Roba u prometu na veliko'],
  materials: ['101', 'Materijal'],
  equipment: ['023', 'Postrojenja i oprema'],
  maintenance: ['532', 'Troškovi usluga održavanja'],
  transport: ['531', 'Troškovi transportnih usluga'],
  telecom: ['531', 'Troškovi transportnih usluga'],
  fuel: ['513', 'Troškovi goriva i energije'],
  utilities: ['513', 'Troškovi goriva i energije'],
  rent: ['533', 'Troškovi zakupnina'],
  office: ['512', 'Troškovi ostalog materijala'],
  professional_services: ['550', 'Troškovi neproizvodnih usluga'],
  marketing: ['535', 'Troškovi reklame i propagande']
};
const otherServices: Account = ['539', 'Troškovi ostalih usluga'];
/** What is charged by time is a service, whatever it is called. */
const unitsOfTime = ['MIN', 'HUR', 'DAY', 'WEE', 'MON', 'ANN'];
const advances: Account = ['150', 'Plaćeni avansi'];
const taxAtUsualRate: Account = ['270', 'PDV u primljenim fakturama po opštoj stopi'];
const taxAtOtherRate: Account = ['271', 'PDV u primljenim fakturama po posebnoj stopi'];
const suppliers: Account = ['435', 'Dobavljači u zemlji'];
const foreignSuppliers: Account = ['436', 'Dobavljači u inostranstvu'];

/** The posting of an invoice: what it was spent on and its tax, against what is owed to the supplier. */
export function draftPosting(db: Database, row: CaseRow): ApDraft {
  const invoice = db.one<InvoiceRow>('SELECT * FROM invoices WHERE id = :id', { id: row.invoice_id })!;
  const { items } = readContents(db, row.invoice_id);
  const spent = new Map<string, Entry>();
  const taxes = new Map<string, Entry>();
  const book = (to: Map<string, Entry>, account: Account, cents: number) => {
    const cost = to.get(account[0])?.cents ?? 0;
    to.set(account[0], { account, cents: cost + cents });
  };
  for (const item of items) {
    book(spent, invoice.type === '386' ? advances : accountOf(item, invoice), toCents(item.total));
    if (toCents(item.pdv))
      book(taxes, String(item.tax) === '20' ? taxAtUsualRate : taxAtOtherRate, toCents(item.pdv));
  }
  // What an advance has paid leaves the invoice with its tax, which was deducted when the advance came.
  const paidBefore = sumOf(spent) - invoice.total_amount;
  const isRounding = Math.abs(paidBefore) <= items.length;
  if (isRounding) addTo(spent, -paidBefore);
  addTo(taxes, row.amount - invoice.total_amount - sumOf(taxes));

  const isCredit = invoice.type === '381';
  const owed = invoice.is_foreign ? foreignSuppliers : suppliers;
  const rows = [
    ...[...spent.values(), ...taxes.values()].map(({ account, cents }) => rowOf(account, cents, isCredit)),
    ...(!isRounding && paidBefore > 0 ? [rowOf(advances, paidBefore, !isCredit)] : []),
    rowOf(owed, row.amount, !isCredit)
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

function accountOf(item: InvoiceItem, invoice: InvoiceRow) {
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
