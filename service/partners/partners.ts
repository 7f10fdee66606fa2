import { v7 as newId } from 'uuid';
import type { InvoiceForm } from '#contract/invoices.ts';
import type { Partner } from '#contract/partners.ts';
import type { Database } from '../core/database.ts';
import { notFound } from '../core/refusal.ts';

type NewPartner = Partial<Omit<Partner, 'id' | 'company_id' | 'version'>> & { firm_name: string };

export const listPartnersOf = (db: Database, companyId: string) =>
  db.all<Partner>('SELECT * FROM partners WHERE company_id = :companyId ORDER BY firm_name, id', {
    companyId
  });

export function findPartner(db: Database, companyId: string, id: string) {
  const partner = db.one<Partner>('SELECT * FROM partners WHERE id = :id AND company_id = :companyId', {
    id,
    companyId
  });
  if (!partner) throw notFound('This partner');
  return partner;
}

export function storePartner(db: Database, companyId: string, partner: NewPartner) {
  const id = newId();
  db.insert('partners', { id, company_id: companyId, ...partner });
  return findPartner(db, companyId, id);
}

/** Buyers abroad can't be typed into a domestic company's register; they come into it by their first invoice. */
export function keepForeignBuyer(db: Database, companyId: string, form: InvoiceForm) {
  const buyer = {
    pib: form.client_pib ?? '',
    jmbg: form.client_jmbg ?? '',
    firm_name: form.client_firm_name
  };
  const isKnown = db.one(
    `SELECT 1 FROM partners WHERE company_id = :companyId AND CASE
       WHEN :pib <> '' THEN pib = :pib WHEN :jmbg <> '' THEN pib = '' AND jmbg = :jmbg
       ELSE firm_name = :firm_name END`,
    { companyId, ...buyer }
  );
  if (isKnown) return;
  storePartner(db, companyId, {
    ...buyer,
    client_type: form.client_type ?? 'legal',
    mb: form.client_mb ?? '',
    address: form.client_address ?? '',
    city: form.client_city ?? '',
    zip: form.client_zip ?? '',
    country: form.client_country ?? '',
    email: form.client_email ?? ''
  });
}
