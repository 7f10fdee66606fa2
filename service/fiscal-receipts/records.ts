import type { FiscalReceipt, FiscalReceiptDetail, ReceiptPurpose } from '#contract/fiscal-receipts.ts';
import { fromCents, moneyText } from '#domain/money.ts';
import type { CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { notFound } from '../core/refusal.ts';
import { addsUp } from './intake.ts';

export type ReceiptRow = {
  id: string;
  company_id: string;
  issued_at: string;
  issued_on: string;
  vendor_name: string;
  vendor_tin: string;
  buyer_tin: string;
  buyer_raw: string;
  invoice_number: string;
  pfr_number: string;
  cashier: string;
  location_name: string;
  address: string;
  journal: string;
  items: string;
  payments: string;
  verification_url: string;
  total_amount: number;
  currency: string;
  ai_category: string;
  purpose: ReceiptPurpose;
  note: string;
  is_warranty: number;
  warranty_years: number | null;
  warranty_until: string | null;
  picture_hash: string | null;
  is_pending: number;
  version: number;
};

type Company = Pick<CompanyAccess, 'id' | 'pib'>;

/** Lists do without the long texts. */
export const listColumns = `id, issued_at, issued_on, vendor_name, vendor_tin, buyer_tin, buyer_raw, invoice_number,
  pfr_number, cashier, location_name, address, items, total_amount, currency, ai_category, purpose, note, is_warranty,
  warranty_years, warranty_until, is_pending`;
export type ListedRow = Omit<
  ReceiptRow,
  'company_id' | 'journal' | 'payments' | 'verification_url' | 'picture_hash' | 'version'
>;

export const itemsOf = ({ items }: Pick<ReceiptRow, 'items'>) =>
  JSON.parse(items) as FiscalReceiptDetail['items'];
export const money = (cents: number) => moneyText(fromCents(cents));

export const toReceipt = (row: ListedRow, company: Company): FiscalReceipt => ({
  id: row.id,
  issued_at: row.issued_at,
  vendor_name: row.vendor_name,
  vendor_tin: row.vendor_tin,
  buyer_tin: row.buyer_tin,
  buyer_raw: row.buyer_raw,
  is_valid: row.buyer_tin !== '' && row.buyer_tin === company.pib,
  invoice_number: row.invoice_number,
  pfr_number: row.pfr_number,
  cashier: row.cashier,
  location_name: row.location_name,
  address: row.address,
  item_names: itemsOf(row).map(({ name }) => name),
  ai_category: row.ai_category,
  purpose: row.purpose,
  note: row.note,
  is_warranty: Boolean(row.is_warranty),
  warranty_years: row.warranty_years,
  warranty_until: row.warranty_until,
  total_amount: money(row.total_amount),
  currency: row.currency,
  is_pending: Boolean(row.is_pending)
});

export function findReceipt(db: Database, companyId: string, id: string) {
  const row = db.one<ReceiptRow>('SELECT * FROM fiscal_receipts WHERE id = :id AND company_id = :companyId', {
    id,
    companyId
  });
  if (!row) throw notFound('This receipt');
  return row;
}

export function readReceiptDetail(db: Database, company: Company, id: string): FiscalReceiptDetail {
  const row = findReceipt(db, company.id, id);
  const items = itemsOf(row);
  return {
    ...toReceipt(row, company),
    version: row.version,
    journal: row.journal,
    items,
    adds_up: items.length === 0 || addsUp({ items, total_amount: row.total_amount }),
    payments: JSON.parse(row.payments) as FiscalReceiptDetail['payments'],
    verification_url: row.verification_url,
    has_picture: row.picture_hash !== null
  };
}
