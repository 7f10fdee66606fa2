import type { FiscalReceiptListQuery, FiscalSpendingSummary } from '#contract/fiscal-receipts.ts';
import type { CompanyAccess } from '../core/access.ts';
import { Conditions, folded } from '../core/conditions.ts';
import type { Database } from '../core/database.ts';
import { rowsWithWords } from '../core/word-index.ts';
import { listColumns, money, toReceipt, type ListedRow } from './records.ts';
import { sumsBy, type Share } from './sums.ts';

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
  const { sql: where, values } = matching(db, company, query);
  const order = orders[sort.replace('-', '')]!.replaceAll(':way', sort.startsWith('-') ? 'DESC' : 'ASC');
  const rows = db.all<ListedRow>(
    `SELECT ${listColumns} FROM fiscal_receipts WHERE ${where} ORDER BY ${order}, id LIMIT :limit OFFSET :offset`,
    { ...values, limit, offset }
  );
  const sums =
    keptSums(db, company, query) ??
    db.all<Sum>(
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

type Sum = { currency: string; amount: number; count: number };

/** A company without a number has bought nothing under it. */
const buyerOf = ({ pib }: Company) => pib || 'none';

/** The sums of a period's receipts, or of those that one choice leaves of them. Others have to be added up. */
function keptSums(db: Database, company: Company, query: FiscalReceiptListQuery): Sum[] | undefined {
  const chosen = Object.entries({
    vendor_tin: query.vendor_tin,
    category: query.category,
    buyer: query.valid_only && buyerOf(company)
  }).filter(([, name]) => name) as [Share, string][];
  if (query.q?.trim() || query.warranty_only || chosen.length > 1) return;
  const [share, name] = chosen[0] ?? ['purpose'];
  const sums = new Map<string, Sum>();
  for (const { currency, gross, count } of sumsBy(db, company.id, share, query, { name })) {
    const known = sums.get(currency) ?? { currency, amount: 0, count: 0 };
    sums.set(currency, { currency, amount: known.amount + gross, count: known.count + count });
  }
  return [...sums.values()].sort((one, other) => other.count - one.count);
}

function matching(db: Database, company: Company, query: FiscalReceiptListQuery) {
  return new Conditions()
    .add('company_id = ?', company.id)
    .add('issued_on >= ?', query.date_from)
    .add('issued_on < ?', query.date_to)
    .add('vendor_tin = ?', query.vendor_tin)
    .add('ai_category = ?', query.category)
    .add('is_warranty = 1', query.warranty_only)
    .add('buyer_tin = ?', query.valid_only && buyerOf(company))
    .add('rowid IN (SELECT value FROM json_each(?))', rowsWithWords(db, 'fiscal_receipts', query.q))
    .addWords(query.q);
}

export function listVendors(db: Database, { id }: Company) {
  return {
    vendors: db.all<{ vendor_name: string; vendor_tin: string; count: number }>(
      `SELECT (SELECT vendor_name FROM fiscal_receipts WHERE company_id = :id AND vendor_tin = name
            ORDER BY issued_on DESC, issued_at DESC LIMIT 1) AS vendor_name,
         name AS vendor_tin, SUM(count) AS count
       FROM fiscal_receipt_sums
       WHERE company_id = :id AND share = 'vendor_tin' AND period >= 'y' AND name <> ''
       GROUP BY name ORDER BY ${folded('vendor_name')}`,
      { id }
    ),
    categories: sumsBy(db, id, 'category', {})
      .map(({ name }) => name)
      .filter(Boolean)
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
  const by = (share: Share) => sumsBy(db, company.id, share, query, { currency, limit: listedShares });
  const purposes = by('purpose');
  const ofPurpose = (purpose: string) => money(purposes.find(({ name }) => name === purpose)?.gross ?? 0);
  return {
    currency,
    count: purposes.reduce((sum, { count }) => sum + count, 0),
    by_deductible: {
      business: ofPurpose('business'),
      personal: ofPurpose('personal'),
      mixed: ofPurpose('mixed'),
      unclassified: ofPurpose('')
    },
    by_vendor: by('vendor').map(({ name, gross }) => ({ vendor_name: name, gross: money(gross) })),
    by_category: by('category').map(({ name, gross }) => ({ category: name, gross: money(gross) }))
  };
}
