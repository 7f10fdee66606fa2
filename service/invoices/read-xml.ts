import { IsDate } from 'typebox/format';
import type { InvoiceDraftData, NewInvoiceItem, Seller } from '#contract/invoices.ts';
import { takeFromAdvance } from '#domain/advances.ts';
import { invoiceTypes, type InvoiceType } from '#domain/invoice-types.ts';
import { computeLine, computeTotals, isCorrection } from '#domain/invoice-lines.ts';
import {
  exact,
  fromCents,
  isAbove,
  isPayable,
  minus,
  moneyText,
  times,
  toCents,
  toNumber
} from '#domain/money.ts';
import { spreadDiscount } from '#domain/spread-discount.ts';
import { taxCategoryForRate } from '#domain/tax.ts';
import { parseInvoiceXml, type XmlElement } from './parse-xml.ts';

export type EInvoice = Pick<InvoiceDraftData, 'invoice'> & {
  items: NewInvoiceItem[];
  seller: Seller;
  /** In cents, as the invoice itself states them. */
  totalAmount: number;
  totalToPay: number;
  attachments: { name: string; type: string; content: Buffer }[];
};

/** Reads an e-invoice's XML; nothing for what is none. */
export function readInvoiceXml(xml: string): EInvoice | undefined {
  const root = parseInvoiceXml(xml);
  if (!root || !['Invoice', 'CreditNote'].includes(root.name)) return;

  const type = textAt(root, `${root.name}TypeCode`) as InvoiceType;
  const supplier = childOf(root, 'AccountingSupplierParty', 'Party');
  const customer = childOf(root, 'AccountingCustomerParty', 'Party');
  const number = textAt(root, 'ID');
  const date = textAt(root, 'IssueDate');
  const currency = textAt(root, 'DocumentCurrencyCode') || 'RSD';
  const buyer = customer && readParty(customer);
  const seller = supplier && readParty(supplier);
  const isForeign = buyer?.country !== seller?.country;
  const { items, discount } = readItems(root, isForeign);
  const advances = readAdvances(textAt(root, 'LegalMonetaryTotal', 'PrepaidAmount'), items);
  const totalAmount = advances.reduce(
    (rest, { price }) => rest - toCents(price),
    toCents(textAt(root, 'LegalMonetaryTotal', 'TaxExclusiveAmount'))
  );
  const totalToPay = toCents(textAt(root, 'LegalMonetaryTotal', 'PayableAmount'));
  if (!invoiceTypes.includes(type) || !seller || !buyer || !number) return;
  if (!IsDate(date) || !/^[A-Z]{3}$/.test(currency)) return;
  if (!isPayable(totalAmount / 100) || !isPayable(totalToPay / 100)) return;

  const dayAt = (...path: string[]) => (IsDate(textAt(root, ...path)) ? textAt(root, ...path) : '');
  return {
    invoice: {
      type,
      invoice_number: number,
      invoice_date: date,
      promet_date: dayAt('Delivery', 'ActualDeliveryDate'),
      invoice_due_date: dayAt('DueDate'),
      currency,
      note: textAt(root, 'Note'),
      broj_ugovora: textAt(root, 'ContractDocumentReference', 'ID'),
      payment_means_code: textAt(root, 'PaymentMeans', 'PaymentMeansCode'),
      client_type: 'legal',
      client_firm_name: buyer.name,
      client_pib: buyer.pib,
      client_mb: buyer.mb,
      client_address: buyer.address,
      client_city: buyer.city,
      client_zip: buyer.zip,
      client_country: buyer.country,
      client_email: buyer.email,
      is_foreign: isForeign,
      average_discount: discount,
      tax_exemption_reason: readExemption(root),
      applied_advances: advances
    },
    items,
    seller: { ...seller, account_number: textAt(root, 'PaymentMeans', 'PayeeFinancialAccount', 'ID') },
    totalAmount,
    totalToPay,
    attachments: childrenOf(root, 'AdditionalDocumentReference').flatMap(readAttachment)
  };
}

/** The national reason; invoices abroad tell it in words, beside the code that all countries know. */
const readExemption = (root: XmlElement) =>
  childrenOf(childOf(root, 'TaxTotal') ?? root, 'TaxSubtotal')
    .map((group) => {
      const code = textAt(group, 'TaxCategory', 'TaxExemptionReasonCode');
      const words = textAt(group, 'TaxCategory', 'TaxExemptionReason');
      return code.startsWith('VATEX') ? words || code : code || words;
    })
    .find(Boolean);

/** The invoice names the sum alone; it was taxed as what it is taken from. */
const readAdvances = (prepaid: string, [item]: NewInvoiceItem[]) =>
  item && isAbove(exact(prepaid)) ? [{ id: '', ...takeFromAdvance(prepaid, item) }] : [];

/** An item and what it comes to in cents, as the invoice itself says; `percent` where it is a share of others. */
type Part = { item: NewInvoiceItem; total: number; percent?: string };

/**
 * Our lines have one discount each, and only invoices abroad one over all. Whatever else an invoice takes off lowers the
 * lines of its rate, and what it adds is a line, so that they come to the total that it asks for.
 */
function readItems(root: XmlElement, isForeign: boolean) {
  const lines = childrenOf(root, `${root.name}Line`).map(readLine);
  const percent = textAt(root, 'AllowanceCharge', 'MultiplierFactorNumeric');
  if (isForeign && percent) {
    const items = lines.map(withTotal);
    const { total } = computeTotals(items, { isDomestic: false, averageDiscount: percent });
    if (toCents(total) === toCents(textAt(root, 'LegalMonetaryTotal', 'TaxExclusiveAmount')))
      return { items, discount: percent };
  }

  const parts = [...lines, ...childrenOf(root, 'AllowanceCharge').map(readExtra)];
  const isDeduction = ({ item, total }: Part) => total < 0 && !isCorrection(item.tax_category);
  const charged = parts.filter((part) => !isDeduction(part));
  if (charged.length === 0) return { items: lines.map(({ item }) => item), discount: '' };
  for (const { item, total, percent } of parts.filter(isDeduction)) {
    const lowered = charged.filter(({ item: { tax } }) => tax === item.tax);
    const remaining = spreadDiscount(
      lowered.map((part) => part.total),
      -total,
      percent
    );
    for (const [index, part] of lowered.entries()) part.total = remaining[index]!;
  }
  return { items: charged.map(withTotal), discount: '' };
}

/** The item with the discount, or else the price, by which it comes to its total. */
function withTotal({ item, total }: Part): NewInvoiceItem {
  if (toCents(computeLine(item).total) === total) return item;
  const discount = minus(times(exact(item.jm_price), exact(item.quantity)), fromCents(total));
  return isAbove(discount)
    ? { ...item, discount_pct: '', allowance_charge_amount: moneyText(discount) }
    : {
        ...item,
        jm_price: total / 100 / item.quantity,
        discount_pct: '',
        allowance_charge_amount: ''
      };
}

function readExtra(extra: XmlElement): Part {
  const amount = toCents(textAt(extra, 'Amount'));
  const tax = textAt(extra, 'TaxCategory', 'Percent') || '0';
  return {
    item: {
      name: textAt(extra, 'AllowanceChargeReason') || '-',
      jm: 'C62',
      quantity: 1,
      jm_price: amount / 100,
      tax_category: taxCategoryForRate(tax, textAt(extra, 'TaxCategory', 'ID')),
      tax: String(Number(tax) || 0)
    },
    total: textAt(extra, 'ChargeIndicator') === 'true' ? amount : -amount,
    percent: textAt(extra, 'MultiplierFactorNumeric')
  };
}

function readLine(line: XmlElement): Part {
  const quantity = childOf(line, 'InvoicedQuantity') ?? childOf(line, 'CreditedQuantity');
  const tax = textAt(line, 'Item', 'ClassifiedTaxCategory', 'Percent') || '0';
  const percent = textAt(line, 'AllowanceCharge', 'MultiplierFactorNumeric');
  const code = textAt(line, 'Item', 'ClassifiedTaxCategory', 'ID');
  // Screws have a price for a hundred of them.
  const priceFor = Number(textAt(line, 'Price', 'BaseQuantity')) || 1;
  const item: NewInvoiceItem = {
    name: textAt(line, 'Item', 'Name'),
    sifra: textAt(line, 'Item', 'SellersItemIdentification', 'ID'),
    buyers_item_id: textAt(line, 'Item', 'BuyersItemIdentification', 'ID'),
    description: textAt(line, 'Item', 'Description'),
    jm: quantity?.attributes.unitCode ?? '',
    quantity: toNumber(exact(quantity?.text)),
    jm_price: toNumber(exact(textAt(line, 'Price', 'PriceAmount'))) / priceFor,
    // Elsewhere "S" stands for every standard rate, and other codes for deliveries without tax.
    tax_category: taxCategoryForRate(tax, code),
    tax: String(Number(tax) || 0),
    discount_pct: percent,
    allowance_charge_amount: percent ? '' : textAt(line, 'AllowanceCharge', 'Amount')
  };
  return { item, total: toCents(textAt(line, 'LineExtensionAmount') || computeLine(item).total) };
}

function readParty(party: XmlElement): Omit<Seller, 'account_number'> {
  // Of several tax numbers, the one with a country is for VAT.
  const taxIds = childrenOf(party, 'PartyTaxScheme').map((scheme) => textAt(scheme, 'CompanyID'));
  return {
    name: textAt(party, 'PartyLegalEntity', 'RegistrationName') || textAt(party, 'PartyName', 'Name'),
    pib:
      (taxIds.find((id) => /^[A-Z]{2}/.test(id)) ?? taxIds[0] ?? '').replace(/^(RS|BA|ME|MK)(?=\d)/, '') ||
      textAt(party, 'EndpointID'),
    mb: textAt(party, 'PartyLegalEntity', 'CompanyID'),
    address: textAt(party, 'PostalAddress', 'StreetName'),
    city: textAt(party, 'PostalAddress', 'CityName'),
    zip: textAt(party, 'PostalAddress', 'PostalZone'),
    country: textAt(party, 'PostalAddress', 'Country', 'IdentificationCode') || 'RS',
    email: textAt(party, 'Contact', 'ElectronicMail')
  };
}

function readAttachment(reference: XmlElement) {
  const file = childOf(reference, 'Attachment', 'EmbeddedDocumentBinaryObject');
  if (!file) return [];
  return [
    {
      name: file.attributes.filename || textAt(reference, 'ID') || 'prilog',
      type: /^[\w.+-]+\/[\w.+-]+$/.exec(file.attributes.mimeCode ?? '')?.[0] ?? 'application/octet-stream',
      content: Buffer.from(file.text, 'base64')
    }
  ];
}

const childrenOf = (parent: XmlElement, name: string) =>
  parent.children.filter((child) => child.name === name);

function childOf(parent: XmlElement, ...path: string[]): XmlElement | undefined {
  return path.reduce<XmlElement | undefined>((found, name) => found && childrenOf(found, name)[0], parent);
}

const textAt = (parent: XmlElement, ...path: string[]) => childOf(parent, ...path)?.text.trim() ?? '';
