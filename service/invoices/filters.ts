import type { InvoiceSearch } from '#contract/invoices.ts';
import { exchangeStatuses } from '#domain/invoice-status.ts';
import { toCents } from '#domain/money.ts';
import { foldText } from '#domain/search-text.ts';
import type { Database } from '../core/database.ts';

/** The filters whose choices are counted, and everything else. */
export type FilterName = 'type' | 'status' | 'company' | 'others';
export type Filter = { name: FilterName; condition: string; values: Record<string, string | number> };

/** What a search asks for, as conditions on the invoices' table. */
export function readFilters(db: Database, companyId: string, search: InvoiceSearch): Filter[] {
  const filters: Filter[] = [
    {
      name: 'others',
      condition: 'company_id = :companyId AND sales_type = :salesType',
      values: { companyId, salesType: search.sales_type }
    }
  ];
  const add = (name: FilterName, condition: string, value?: string | number) => {
    if (value === undefined || value === '') return;
    const key = `value${filters.length}`;
    filters.push({ name, condition: condition.replaceAll('?', `:${key}`), values: { [key]: value } });
  };

  if (search.type === 'foreign') add('others', 'is_foreign = ?', 1);
  else if (search.type !== 'all') add('type', 'type = ?', search.type);
  if (search.exclude_foreign) add('others', 'is_foreign = ?', 0);
  if (search.currency_scope) {
    const isHome = search.currency_scope === 'domestic';
    add('others', `currency ${isHome ? '=' : '<>'} ?`, homeCurrency(db, companyId));
  }
  add('company', '(client_firm_name = ? OR client_pib = ?)', search.company);
  addStatuses(search.status ?? '');
  add('others', 'invoice_date >= ?', search.date_from);
  add('others', 'invoice_date <= ?', search.date_to);
  add('others', 'total_to_pay >= ?', inCents(search.amount_min));
  add('others', 'total_to_pay <= ?', inCents(search.amount_max));
  add('others', 'expense_category = ?', search.expense_category);
  for (const word of foldText(search.search ?? '').split(' '))
    add('others', 'instr(search_text, ?) > 0', word);
  return filters;

  function addStatuses(text: string) {
    const words = text.split(',').filter(Boolean);
    if (words.length === 0) return;
    // Beside a word of the exchange, "sent" and "received" say only where to look.
    const isNarrowed = words.some(isExchangeWord);
    const wanted = words.filter((word) => !(isNarrowed && ['sent', 'received'].includes(word)));
    add(
      'status',
      '(status IN (SELECT value FROM json_each(?)) OR e_invoice_status IN (SELECT value FROM json_each(?)))',
      JSON.stringify(wanted)
    );
  }
}

const isExchangeWord = (word: string) => (exchangeStatuses as readonly string[]).includes(word);
const inCents = (amount?: number) => (amount === undefined ? undefined : toCents(amount));

function homeCurrency(db: Database, companyId: string) {
  const company = db.one<{ region: string; default_currency: string }>(
    'SELECT region, default_currency FROM companies WHERE id = :companyId',
    { companyId }
  )!;
  return company.region === 'rs' ? 'RSD' : company.default_currency;
}
