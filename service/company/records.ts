import type { CompanyData } from '#contract/company.ts';
import type { Database } from '../core/database.ts';
import { notFound } from '../core/refusal.ts';

export function findCompany(db: Database, id: string): CompanyData {
  const row = db.one<Omit<CompanyData, 'invoice_style'> & { invoice_style: string | null }>(
    `SELECT id, name, pib, mb, jbkjs, address, city, zip, country, phone, email, owner_name, owner_last_name, region,
       default_currency, invoice_style, version
     FROM companies WHERE id = :id`,
    { id }
  );
  if (!row) throw notFound('This company');
  const style = row.invoice_style;
  return { ...row, invoice_style: style ? (JSON.parse(style) as Record<string, unknown>) : null };
}
