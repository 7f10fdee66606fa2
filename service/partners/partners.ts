import { v7 as newId } from 'uuid';
import type { InvoiceForm } from '#contract/invoices.ts';
import { Partner, type searchPartners } from '#contract/partners.ts';
import type { Query } from '#contract/endpoint.ts';
import { foldText } from '#domain/search-text.ts';
import { Conditions } from '../core/conditions.ts';
import type { Database } from '../core/database.ts';
import { readRows } from '../core/pieces.ts';
import { notFound } from '../core/refusal.ts';
import { searchTextOf } from './search-text.ts';

type NewPartner = Partial<Omit<Partner, 'id' | 'company_id' | 'version'>> & { firm_name: string };

const columns = Object.keys(Partner.properties).join(', ');

export const listPartnersOf = (db: Database, companyId: string) =>
  readRows<Partner>(
    db,
    { columns, table: 'partners', which: 'company_id = :companyId ORDER BY firm_name, rowid' },
    { companyId }
  );

export function searchPartnersOf(
  db: Database,
  companyId: string,
  { search = '', ids, is_abroad: isAbroad, limit = 20 }: Query<typeof searchPartners>
) {
  const text = foldText(search);
  const isThere = isAbroad === undefined ? 'TRUE' : `country ${isAbroad ? 'NOT IN' : 'IN'} ('', 'RS')`;
  if (ids !== undefined) {
    return db.all<Partner>(
      `SELECT ${columns} FROM partners
       WHERE id IN (SELECT value FROM json_each(:ids)) AND +company_id = :companyId AND ${isThere} LIMIT :limit`,
      { ids: JSON.stringify(ids.split(',')), companyId, limit }
    );
  }
  const { sql, values } = new Conditions({ companyId, text })
    .add('company_id = :companyId')
    .add(isThere)
    .addWords(search);
  return db.all<Partner>(
    `SELECT ${columns} FROM partners WHERE rowid IN (
       SELECT rowid FROM partners INDEXED BY partners_by_text
       WHERE ${sql}
       ORDER BY instr(search_text, :text) <> 1, search_text LIMIT :limit)
     ORDER BY instr(search_text, :text) <> 1, search_text, id`,
    { ...values, limit }
  );
}

export function findPartner(db: Database, companyId: string, id: string) {
  const partner = db.one<Partner>(
    `SELECT ${columns} FROM partners WHERE id = :id AND company_id = :companyId`,
    {
      id,
      companyId
    }
  );
  if (!partner) throw notFound('This partner');
  return partner;
}

export function storePartner(db: Database, companyId: string, partner: NewPartner) {
  const id = newId();
  db.insert('partners', { id, company_id: companyId, ...partner, search_text: searchTextOf(partner) });
  return findPartner(db, companyId, id);
}

/** Buyers abroad can't be typed into a domestic company's register; they come into it by their first invoice. */
export const keepForeignBuyer = (db: Database, companyId: string, form: InvoiceForm) =>
  keepPartner(db, companyId, {
    pib: form.client_pib ?? '',
    jmbg: form.client_jmbg ?? '',
    firm_name: form.client_firm_name,
    client_type: form.client_type ?? 'legal',
    mb: form.client_mb ?? '',
    address: form.client_address ?? '',
    city: form.client_city ?? '',
    zip: form.client_zip ?? '',
    country: form.client_country ?? '',
    email: form.client_email ?? ''
  });

/** Whoever isn't in the register yet is added to it. */
export function keepPartner(db: Database, companyId: string, partner: NewPartner) {
  const { pib = '', jmbg = '', firm_name: name } = partner;
  const isKnown = db.one(
    `SELECT 1 FROM partners WHERE company_id = :companyId AND CASE
       WHEN :pib <> '' THEN pib = :pib WHEN :jmbg <> '' THEN pib = '' AND jmbg = :jmbg
       ELSE firm_name = :name END`,
    { companyId, pib, jmbg, name }
  );
  if (!isKnown) storePartner(db, companyId, partner);
}
