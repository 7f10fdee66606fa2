import type { InvoiceDraftData } from '#contract/invoices.ts';
import type { PrintedInvoice } from '#pdf-templates/printed-invoice.ts';
import { unitSymbol } from '#domain/exchange-units.ts';
import { isInvoiceCancelled } from '#domain/invoice-status.ts';
import type { InvoiceStyle } from '#domain/invoice-style.ts';
import { listAccounts } from '../bank-accounts/accounts.ts';
import { findPrintedLogo } from '../company/logo.ts';
import type { CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { pdf } from '../core/pdf.ts';
import type { Service } from '../core/service.ts';
import { exemptionReasons } from '../reference/exemption-reasons.ts';
import { readXmlFile } from './documents.ts';
import { numberOf, sellerOf } from './seller.ts';
import { readContents, type InvoiceRow } from './store.ts';

export const drawInvoicePdf = (db: Database, company: Pick<CompanyAccess, 'region'>, row: InvoiceRow) =>
  pdf.generateInvoice(printedInvoice(db, company, row));

/** The invoice on paper, in the style of the company that issued it. */
export function printedInvoice(
  db: Database,
  { region }: Pick<CompanyAccess, 'region'>,
  row: InvoiceRow
): PrintedInvoice {
  const data = readContents(db, row.id);
  const isReceived = row.sales_type === 'purchase';
  const seller = sellerOf(db, row, data.invoice);
  const accounts = isReceived ? [] : listAccounts(db, row.company_id);
  return {
    ...printedContents(data),
    seller,
    account: accounts.find((account) => numberOf(account) === seller.account_number),
    ...findLook(db, isReceived ? { pib: seller.pib } : { id: row.company_id }),
    isDomestic: region === 'rs' && !row.is_foreign,
    author: isReceived ? '' : row.created_by,
    isCancelled: isInvoiceCancelled(row)
  };
}

/** What came as an e-invoice alone, as it says itself. */
export async function drawXmlFile(service: Service, { region }: Pick<CompanyAccess, 'region'>, hash: string) {
  const read = await readXmlFile(service, hash);
  if (!read) return;
  const { invoice, seller } = read;
  return pdf.generateInvoice({
    ...printedContents(read),
    seller,
    ...findLook(service.db, { pib: seller.pib }),
    isDomestic: region === 'rs' && !invoice.is_foreign
  });
}

function printedContents({ invoice, items, stated }: InvoiceDraftData) {
  const reason = exemptionReasons.find(({ Key }) => Key === invoice.tax_exemption_reason);
  return {
    invoice,
    items: items.map((item) => ({ ...item, jm: unitSymbol(item.jm) })),
    stated,
    exemptionReason: reason?.Text ?? invoice.tax_exemption_reason
  };
}

/** A received invoice looks as its seller wants it to look, where he works here too. */
function findLook(db: Database, issuer: { id?: string; pib?: string }) {
  const company = db.one<{ id: string; invoice_style: string | null }>(
    'SELECT id, invoice_style FROM companies WHERE id = :id OR pib = :pib',
    { id: issuer.id ?? null, pib: issuer.pib || null }
  );
  return {
    style: company?.invoice_style ? (JSON.parse(company.invoice_style) as InvoiceStyle) : null,
    logo: company && findPrintedLogo(db, company.id)
  };
}
