import type { InvoiceSearch } from '#contract/invoices.ts';
import { exchangeStatuses } from '#domain/invoice-status.ts';
import { toCents } from '#domain/money.ts';
import { foldText } from '#domain/search-text.ts';
import type { Database } from '../core/database.ts';

/**
 * Beside the invoices themselves, their sums are kept: for each day and for each other company. `known` says which of
 * the two can answer a condition.
 */
export type Filter = {
  /** The filters whose choices are counted. */
  name?: 'type' | 'status' | 'company';
  known: 'everywhere' | 'by day' | 'by party' | 'nowhere';
  condition: string;
  values: Record<string, string | number>;
};

/** What a search asks for, as conditions on the invoices' table. */
export function readFilters(db: Database, companyId: string, search: Omit<InvoiceSearch, 'page'>): Filter[] {
  const filters: Filter[] = [
    {
      known: 'everywhere',
      condition: 'company_id = :companyId AND sales_type = :salesType',
      values: { companyId, salesType: search.sales_type }
    }
  ];
  const add = (
    { known = 'everywhere', name }: Partial<Filter>,
    condition: string,
    value?: string | number
  ) => {
    if (value === undefined || value === '') return;
    const key = `value${filters.length}`;
    filters.push({
      name,
      known,
      condition: condition.replaceAll('?', `:${key}`),
      values: { [key]: value }
    });
  };

  if (search.type === 'foreign') add({}, 'is_foreign = ?', 1);
  else if (search.type !== 'all') add({ name: 'type' }, 'type = ?', search.type);
  if (search.exclude_foreign) add({}, 'is_foreign = ?', 0);
  if (search.currency_scope && isDivided(db, companyId)) {
    add({}, `currency ${search.currency_scope === 'domestic' ? '=' : '<>'} ?`, 'RSD');
  }
  add({ name: 'company', known: 'by party' }, '(client_firm_name = ? OR client_pib = ?)', search.company);
  addStatuses(search.status ?? '');
  add({ known: 'by day' }, 'invoice_date >= ?', search.date_from);
  add({ known: 'by day' }, 'invoice_date <= ?', search.date_to);
  add({ known: 'nowhere' }, 'total_to_pay >= ?', inCents(search.amount_min));
  add({ known: 'nowhere' }, 'total_to_pay <= ?', inCents(search.amount_max));
  add({}, 'expense_category = ?', search.expense_category);
  return filters;

  function addStatuses(text: string) {
    const words = text.split(',').filter(Boolean);
    if (words.length === 0) return;
    // Beside a word of the exchange, "sent" and "received" say only where to look.
    const isNarrowed = words.some(isExchangeWord);
    const wanted = words.filter((word) => !(isNarrowed && ['sent', 'received'].includes(word)));
    add(
      { name: 'status' },
      '(status IN (SELECT value FROM json_each(?)) OR e_invoice_status IN (SELECT value FROM json_each(?)))',
      JSON.stringify(wanted)
    );
  }
}

/** The words of a search text; each must be found in an invoice's number, or in the other company's name or tax number. */
export const wordsOf = (text = '') => foldText(text).split(' ').filter(Boolean);

const isExchangeWord = (word: string) => (exchangeStatuses as readonly string[]).includes(word);
const inCents = (amount?: number) => (amount === undefined ? undefined : toCents(amount));

/** In Serbia invoices in dinars have a list of their own; elsewhere one list shows them all. */
const isDivided = (db: Database, companyId: string) =>
  db.one("SELECT 1 FROM companies WHERE id = :companyId AND region = 'rs'", { companyId }) !== undefined;
