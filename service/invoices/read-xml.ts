import type { InvoiceDraftData, InvoiceForm, InvoiceItem, Seller } from '#contract/invoices.ts';
import {
  parseEInvoice,
  type EInvoice,
  type EInvoiceLine,
  type EInvoiceParty
} from '#documents/invoices/e-invoice.ts';
import { decodeText } from '#documents/reading/plain-text.ts';
import { advancesTold } from '#domain/advances.ts';
import { isInvoiceDay } from '#domain/incoming-invoices.ts';
import { computeLine } from '#domain/invoice-lines.ts';
import type { InvoiceType } from '#domain/invoice-types.ts';
import { exact, minus, moneyText, percentOf, rounded, sumOf, times, toCents } from '#domain/money.ts';
import { taxCategoryForRate } from '#domain/tax.ts';
import { normalizeUnitCode } from '#domain/units.ts';

/** An e-invoice that another program has written, as our records hold invoices, with its own sums. */
export type ForeignInvoice = Omit<InvoiceDraftData, 'invoice'> & {
  invoice: Omit<InvoiceForm, 'seller'>;
  seller: Seller;
  /** What it calls itself, by the list of the standards: many of its kinds aren't ours. */
  kindCode: string;
  attachments: { name: string; type: string; content: Buffer }[];
};

/** Made for a worker thread; nothing for what is no e-invoice. */
export function readInvoiceXml(file: Uint8Array): ForeignInvoice | undefined {
  const read = parseEInvoice(decodeText(file));
  if (!read) return;
  const day = (text: string) => (isInvoiceDay(text) ? text : '');
  const [seller, buyer] = [partyOf(read.seller), partyOf(read.buyer)];
  const isPrivate = buyer.country === 'RS' && !buyer.pib && !buyer.mb;
  return {
    kindCode: read.type,
    invoice: {
      type: typeOf(read),
      invoice_number: read.number,
      invoice_date: day(read.issueDate),
      promet_date: day(read.deliveryDate),
      invoice_due_date: day(read.dueDate),
      period_from: day(read.periodFrom),
      period_to: day(read.periodTo),
      nastanak_pdv: read.taxPoint,
      currency: read.currency || 'RSD',
      note: read.note,
      broj_ugovora: read.contract,
      payment_means_code: read.paymentMeans,
      client_type: isPrivate ? 'individual' : 'legal',
      client_firm_name: buyer.name,
      client_pib: buyer.pib,
      client_mb: buyer.mb,
      client_jbkjs: read.buyer.ids.map((id) => /^JBKJS:\s*(\d+)$/.exec(id)?.[1]).find(Boolean),
      client_address: buyer.address,
      client_city: buyer.city,
      client_zip: buyer.zip,
      client_country: buyer.country,
      client_email: buyer.email,
      is_foreign: buyer.country !== seller.country,
      tax_exemption_reason: read.exemption,
      source_invoices: read.corrects.map(({ number, date }) => ({
        invoice_number: number,
        invoice_date: day(date)
      })),
      applied_advances: advancesTold(read.advances, read.totals?.prepaid),
      total_to_pay: read.totals?.total_to_pay
    },
    items: read.lines.map(itemOf),
    stated: totalsOf(read),
    seller: { ...seller, account_number: read.account },
    attachments: read.attachments.map(({ name, type, base64 }) => ({
      name: name || 'prilog',
      type: /^[\w.+-]+\/[\w.+-]+$/.exec(type)?.[0] ?? 'application/octet-stream',
      content: Buffer.from(base64, 'base64')
    }))
  };
}

/** What an advance invoice calls prepaid is the advance itself: the buyer has paid it, and later invoices take it off. */
const totalsOf = ({ kind, totals }: EInvoice) =>
  kind === 'advance' && totals
    ? { ...totals, prepaid: 0, payable: sumOf([totals.payable, totals.prepaid]) }
    : totals;

function typeOf({ kind }: EInvoice): InvoiceType {
  const types = { 'credit-note': '381', 'debit-note': '383', advance: '386', proforma: 'p380' } as const;
  return kind in types ? types[kind as keyof typeof types] : '380';
}

const partyOf = ({ taxId, registration, ids: _ids, country, ...party }: EInvoiceParty) => ({
  ...party,
  pib: taxId.replace(/^(RS|BA|ME|MK)(?=\d)/, ''),
  mb: registration,
  country: country || 'RS'
});

/** The line with the discount, or else the price, by which it comes to its own total. */
function itemOf({ total, price, quantity, percent, ...line }: EInvoiceLine): InvoiceItem {
  const tax = String(line.tax ?? 0);
  const item = {
    name: line.name,
    sifra: line.sellerCode,
    buyers_item_id: line.buyerCode,
    description: line.description,
    jm: normalizeUnitCode(line.unit) || 'C62',
    quantity,
    jm_price: price,
    // Elsewhere "S" stands for every standard rate, and other codes for deliveries without tax.
    tax_category: taxCategoryForRate(tax, line.category),
    tax
  };
  const pdv = rounded(percentOf(exact(total), exact(tax)));
  const amounts = { total, pdv, total_with_pdv: sumOf([total, pdv]) };
  const discount = rounded(minus(times(exact(price), exact(quantity)), exact(total)));
  if (discount === 0) return { ...item, ...amounts, discount };
  if (discount < 0 || total < 0) return { ...item, jm_price: total / quantity, ...amounts, discount: 0 };
  const isOfPercent = toCents(computeLine({ ...item, discount_pct: percent }).total) === toCents(total);
  return {
    ...item,
    ...(isOfPercent ? { discount_pct: percent } : { allowance_charge_amount: moneyText(discount) }),
    ...amounts,
    discount
  };
}
