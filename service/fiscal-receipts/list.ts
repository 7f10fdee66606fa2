import type { FiscalReceiptListQuery, FiscalSpendingSummary } from '#contract/fiscal-receipts.ts';
import { foldText } from '#domain/search-text.ts';
import type { CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { listColumns, money, toReceipt, type ListedRow } from './records.ts';

type Company = Pick<CompanyAccess, 'id' | 'pib'>;

const orders: Record<string, string> = {
  issued_at: 'issued_on :way, issued_at :way',
  vendor_name: 'vendor_name COLLATE NOCASE :way, issued_at DESC',
  ai_category: 'ai_category :way, issued_at DESC',
  total_amount: 'total_amount :way, issued_at DESC'
};

/** One page of a company's receipts, and what all that match come to. */
export function listReceipts(db: Database, company: Company, query: FiscalReceiptListQuery) {
  const { sort = '-issued_at', limit = 25, offset = 0 } = query;
  const { where, values } = matching(company, query);
  const order = orders[sort.replace('-', '')]!.replaceAll(':way', sort.startsWith('-') ? 'DESC' : 'ASC');
  const rows = db.all<ListedRow>(
    `SELECT ${listColumns} FROM fiscal_receipts WHERE ${where} ORDER BY ${order}, id LIMIT :limit OFFSET :offset`,
    { ...values, limit, offset }
  );
  const sums = db.all<{ currency: string; amount: number; count: number }>(
    `SELECT currency, SUM(total_amount) AS amount, COUNT(*) AS count FROM fiscal_receipts WHERE ${where}
     GROUP BY currency ORDER BY count DESC`,
    values
  );
  return {
    receipts: rows.map((row) => toReceipt(row, company)),
    total: sums.reduce((total, { count }) => total + count, 0),
    sums: sums.map(({ currency, amount }) => ({ currency, amount: money(amount) }))
  };
}

function matching(company: Company, query: FiscalReceiptListQuery & { currency?: string }) {
  const conditions = ['company_id = :companyId'];
  const values: Record<string, string> = { companyId: company.id };
  const narrow = (condition: string, name = '', value = '') => {
    conditions.push(condition);
    if (name) values[name] = value;
  };
  if (query.date_from) narrow('issued_on >= :from', 'from', query.date_from);
  if (query.date_to) narrow('issued_on < :to', 'to', query.date_to);
  if (query.vendor_tin) narrow('vendor_tin = :tin', 'tin', query.vendor_tin);
  if (query.category) narrow('ai_category = :category', 'category', query.category);
  if (query.currency) narrow('currency = :currency', 'currency', query.currency);
  if (query.warranty_only) narrow('is_warranty = 1');
  if (query.valid_only) narrow("buyer_tin = :pib AND buyer_tin <> ''", 'pib', company.pib);
  const words = foldText(query.q ?? '')
    .split(/\s+/)
    .filter(Boolean);
  for (const [place, word] of words.entries()) {
    narrow(`instr(search_text, :word${place}) > 0`, `word${place}`, word);
  }
  return { where: conditions.join(' AND '), values };
}

export function listVendors(db: Database, { id }: Company) {
  return {
    vendors: db.all<{ vendor_name: string; vendor_tin: string; count: number }>(
      `SELECT MAX(vendor_name) AS vendor_name, vendor_tin, COUNT(*) AS count FROM fiscal_receipts
       WHERE company_id = :id AND vendor_tin <> '' GROUP BY vendor_tin ORDER BY vendor_name COLLATE NOCASE`,
      { id }
    ),
    categories: db
      .all<{ ai_category: string }>(
        "SELECT DISTINCT ai_category FROM fiscal_receipts WHERE company_id = :id AND ai_category <> ''",
        { id }
      )
      .map(({ ai_category: category }) => category)
  };
}

const listedShares = 8;

/** What the receipts of a period come to, in one currency: amounts of different ones have no sum. */
export function summarise(
  db: Database,
  company: Company,
  query: { date_from?: string; date_to?: string; currency?: string }
): FiscalSpendingSummary {
  const currency = query.currency ?? 'RSD';
  const { where, values } = matching(company, { ...query, currency });
  const shares = (column: string, limit = listedShares) =>
    db.all<{ name: string; gross: number }>(
      `SELECT ${column} AS name, SUM(total_amount) AS gross FROM fiscal_receipts WHERE ${where}
       GROUP BY ${column} ORDER BY gross DESC, name LIMIT :limit`,
      { ...values, limit }
    );
  const purposes = new Map(shares('purpose').map(({ name, gross }) => [name, gross]));
  const ofPurpose = (purpose: string) => money(purposes.get(purpose) ?? 0);
  return {
    currency,
    count: db.one<{ count: number }>(`SELECT COUNT(*) AS count FROM fiscal_receipts WHERE ${where}`, values)!
      .count,
    by_deductible: {
      business: ofPurpose('business'),
      personal: ofPurpose('personal'),
      mixed: ofPurpose('mixed'),
      unclassified: ofPurpose('')
    },
    by_vendor: shares('vendor_name').map(({ name, gross }) => ({ vendor_name: name, gross: money(gross) })),
    by_category: shares('ai_category').map(({ name, gross }) => ({ category: name, gross: money(gross) }))
  };
}
