import { IsDate } from 'typebox/format';
import type { InvoiceDraftData, NewInvoiceItem, Seller } from '#contract/invoices.ts';
import { takeFromAdvance } from '#domain/advances.ts';
import { invoiceTypes, type InvoiceType } from '#domain/invoice-types.ts';
import { exact, isAbove, isPayable, toCents, toNumber } from '#domain/money.ts';
import { taxCategoryForRate } from '#domain/tax.ts';
import { parseXml, type XmlElement } from './parse-xml.ts';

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
  const root = parseXml(xml);
  if (!root || !['Invoice', 'CreditNote'].includes(root.name)) return;

  const type = textAt(root, `${root.name}TypeCode`) as InvoiceType;
  const supplier = childOf(root, 'AccountingSupplierParty', 'Party');
  const customer = childOf(root, 'AccountingCustomerParty', 'Party');
  const number = textAt(root, 'ID');
  const date = textAt(root, 'IssueDate');
  const currency = textAt(root, 'DocumentCurrencyCode') || 'RSD';
  const items = childrenOf(root, `${root.name}Line`).map(readLine);
  const advances = readAdvances(textAt(root, 'LegalMonetaryTotal', 'PrepaidAmount'), items);
  const totalAmount = advances.reduce(
    (rest, { price }) => rest - toCents(price),
    toCents(textAt(root, 'LegalMonetaryTotal', 'TaxExclusiveAmount'))
  );
  const totalToPay = toCents(textAt(root, 'LegalMonetaryTotal', 'PayableAmount'));
  if (!invoiceTypes.includes(type) || !supplier || !customer || !number) return;
  if (!IsDate(date) || !/^[A-Z]{3}$/.test(currency)) return;
  if (!isPayable(totalAmount / 100) || !isPayable(totalToPay / 100)) return;

  const buyer = readParty(customer);
  const seller = readParty(supplier);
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
      is_foreign: buyer.country !== seller.country,
      average_discount: textAt(root, 'AllowanceCharge', 'MultiplierFactorNumeric'),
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

function readLine(line: XmlElement): NewInvoiceItem {
  const quantity = childOf(line, 'InvoicedQuantity') ?? childOf(line, 'CreditedQuantity');
  const tax = textAt(line, 'Item', 'ClassifiedTaxCategory', 'Percent') || '0';
  const percent = textAt(line, 'AllowanceCharge', 'MultiplierFactorNumeric');
  const code = textAt(line, 'Item', 'ClassifiedTaxCategory', 'ID');
  return {
    name: textAt(line, 'Item', 'Name'),
    sifra: textAt(line, 'Item', 'SellersItemIdentification', 'ID'),
    buyers_item_id: textAt(line, 'Item', 'BuyersItemIdentification', 'ID'),
    description: textAt(line, 'Item', 'Description'),
    jm: quantity?.attributes.unitCode ?? '',
    quantity: toNumber(exact(quantity?.text)),
    jm_price: toNumber(exact(textAt(line, 'Price', 'PriceAmount'))),
    // Elsewhere "S" stands for every standard rate, and other codes for deliveries without tax.
    tax_category: taxCategoryForRate(tax, code),
    tax: String(Number(tax) || 0),
    discount_pct: percent,
    allowance_charge_amount: percent ? '' : textAt(line, 'AllowanceCharge', 'Amount')
  };
}

function readParty(party: XmlElement): Omit<Seller, 'account_number'> {
  return {
    name: textAt(party, 'PartyLegalEntity', 'RegistrationName') || textAt(party, 'PartyName', 'Name'),
    pib:
      textAt(party, 'PartyTaxScheme', 'CompanyID').replace(/^(RS|BA|ME|MK)(?=\d)/, '') ||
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
