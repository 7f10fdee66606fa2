import { v7 as newId } from 'uuid';
import type { IncomingInvoiceDraft } from '#contract/incoming-invoices.ts';
import type { InvoiceDraftData, InvoiceItem, Seller } from '#contract/invoices.ts';
import { advancesTold } from '#domain/advances.ts';
import { countryCodes } from '#domain/countries.ts';
import { isValidTaxIdentifier, normalizeTaxIdentifier } from '#domain/company-identifiers.ts';
import { findReviewFaults, invoiceLineOf, totalsOfReviewed } from '#domain/incoming-invoices.ts';
import { computeLine } from '#domain/invoice-lines.ts';
import { isPayable } from '#domain/money.ts';
import { foldText } from '#domain/search-text.ts';
import type { CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { Refusal } from '../core/refusal.ts';
import { openAdvance } from '../invoices/advances.ts';
import { takePrepaid } from '../invoices/relations.ts';
import { addInvoice, amountsOfStated, attachFile, columnsOf, type Cause } from '../invoices/store.ts';
import { keepPartner } from '../partners/partners.ts';
import type { CandidateRow } from './candidates.ts';
import { typeOfSource } from './source.ts';

type Company = Pick<CompanyAccess, 'id' | 'name' | 'pib' | 'region'>;

/** Puts a reviewed invoice into the company's books, with its document. Answers the invoice's id. */
export function importCandidate(db: Database, company: Company, candidate: CandidateRow, cause: Cause) {
  const draft = JSON.parse(candidate.invoice!) as IncomingInvoiceDraft;
  const [field] = Object.keys(findReviewFaults(draft, company.region));
  if (field) {
    throw new Refusal(422, 'INVOICE_INVALID', 'The invoice is not complete', { details: { field } });
  }
  refuseDouble(db, company.id, draft);

  const items = draft.items.map(toInvoiceItem);
  const stated = totalsOfReviewed(draft);
  if (!isPayable(stated.total_to_pay)) {
    throw new Refusal(422, 'AMOUNT_TOO_HIGH', 'The amount is too high', { details: { field: 'items' } });
  }
  const seller = sellerOf(db, company.id, draft);
  const data = { ...contentsOf(company, draft, items, seller), stated };
  const id = newId();
  const columns = columnsOf(data, amountsOfStated(stated, data.invoice.applied_advances), {
    client_firm_name: seller.name,
    client_pib: seller.pib,
    client_mb: '',
    client_jmbg: '',
    client_country: seller.country
  });
  addInvoice(db, cause, data, {
    id,
    company_id: company.id,
    sales_type: 'purchase',
    ...columns,
    expense_category: draft.expense_category,
    status: 'received'
  });
  // The accounting system knows the company's partners only.
  keepPartner(db, company.id, { firm_name: seller.name, pib: seller.pib, country: seller.country });
  if (draft.type === '386') openAdvance(db, id, stated);
  takePrepaid(db, company.id, cause.at, { sales_type: 'purchase', ...columns }, id);
  attachFile(
    db,
    { id, company_id: company.id },
    {
      name: candidate.file_name,
      type: typeOfSource(candidate.file_name),
      size: candidate.file_size,
      hash: candidate.file_hash,
      is_source: 1
    }
  );
  return id;
}

/** Numbers and names are compared as people read them; a supplier without a tax number is known by his name. */
function refuseDouble(db: Database, companyId: string, draft: IncomingInvoiceDraft) {
  const number = foldText(draft.invoice_number);
  const [name, pib] = [foldText(draft.client_firm_name), draft.client_pib.trim()];
  const known = db
    .all<{ id: string; invoice_number: string }>(
      `SELECT id, invoice_number FROM invoices
       WHERE company_id = :companyId AND sales_type = 'purchase'
         AND (client_sort_name = :name OR (client_pib = :pib AND :pib <> ''))`,
      { companyId, name, pib }
    )
    .find((invoice) => foldText(invoice.invoice_number) === number);
  if (!known) return;
  throw new Refusal(
    409,
    'ALREADY_THERE',
    `Invoice ${known.invoice_number} of this supplier is in the books already`,
    {
      details: { invoice_id: known.id }
    }
  );
}

function toInvoiceItem(item: IncomingInvoiceDraft['items'][number]): InvoiceItem {
  const { name, jm } = item;
  const line = invoiceLineOf(item);
  return computeLine(
    {
      name: name.trim(),
      jm,
      ...line,
      jm_price: Number(line.jm_price),
      quantity: Number(line.quantity),
      tax: String(line.tax)
    } as InvoiceItem,
    { isDomestic: false }
  );
}

function sellerOf(
  db: Database,
  companyId: string,
  { client_firm_name, client_pib, account_number }: IncomingInvoiceDraft
): Seller {
  const { country: own } = db.one<{ country: string }>(
    'SELECT country FROM companies WHERE id = :companyId',
    {
      companyId
    }
  )!;
  // At home the country is often left out.
  const isHome = isValidTaxIdentifier(normalizeTaxIdentifier(client_pib, own), own);
  return {
    name: client_firm_name.trim(),
    pib: client_pib.trim(),
    mb: '',
    address: '',
    city: '',
    zip: '',
    country: countryOf(client_pib) ?? countryOf(account_number) ?? (isHome ? own : ''),
    email: '',
    account_number: account_number.trim()
  };
}

/** Tax numbers and international accounts begin with their country; Greece writes its tax numbers in its own way. */
function countryOf(number: string) {
  const prefix = number.trim().slice(0, 2).toUpperCase().replace('EL', 'GR');
  return countryCodes.includes(prefix) ? prefix : undefined;
}

/** The buyer is the company itself. */
function contentsOf(
  company: Company,
  draft: IncomingInvoiceDraft,
  items: InvoiceItem[],
  seller: Seller
): InvoiceDraftData {
  return {
    invoice: {
      type: draft.type,
      is_foreign: true,
      invoice_number: draft.invoice_number.trim(),
      invoice_date: draft.invoice_date,
      invoice_due_date: draft.invoice_due_date,
      currency: draft.currency.trim().toUpperCase(),
      source_invoices: draft.source_invoices,
      applied_advances: advancesTold(draft.advances, draft.stated?.prepaid),
      payment_means_code: draft.payment_means_code,
      client_firm_name: company.name,
      client_pib: company.pib,
      seller
    },
    items
  };
}
