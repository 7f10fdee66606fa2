import type { Element } from '@xmldom/xmldom';
import { childNamed, descendants, elementsOf, parseXml } from '../xml-tree.ts';
import type { LineReading } from './lines.ts';
import type { InvoiceReading } from './read-invoice.ts';
import type { DocumentKind } from './title.ts';

/** Where the two standards keep what we need; ways of which the first that leads anywhere counts. */
type Paths = Record<
  | 'type'
  | 'number'
  | 'issueDate'
  | 'dueDate'
  | 'supplier'
  | 'supplierTaxId'
  | 'buyer'
  | 'buyerTaxId'
  | 'account'
  | 'reference'
  | 'currency'
  | 'net'
  | 'tax'
  | 'gross'
  | 'lines',
  string
> & { line: Record<'name' | 'quantity' | 'price' | 'tax' | 'total', string> };

const ubl: Paths = {
  type: 'InvoiceTypeCode|CreditNoteTypeCode',
  number: 'ID',
  issueDate: 'IssueDate',
  dueDate: 'DueDate|PaymentMeans/PaymentDueDate',
  supplier:
    'AccountingSupplierParty/Party/PartyLegalEntity/RegistrationName|AccountingSupplierParty/Party/PartyName/Name',
  supplierTaxId: 'AccountingSupplierParty/Party/PartyTaxScheme/CompanyID',
  buyer:
    'AccountingCustomerParty/Party/PartyLegalEntity/RegistrationName|AccountingCustomerParty/Party/PartyName/Name',
  buyerTaxId: 'AccountingCustomerParty/Party/PartyTaxScheme/CompanyID',
  account: 'PaymentMeans/PayeeFinancialAccount/ID',
  reference: 'PaymentMeans/PaymentID',
  currency: 'DocumentCurrencyCode',
  net: 'LegalMonetaryTotal/TaxExclusiveAmount',
  tax: 'TaxTotal/TaxAmount',
  gross: 'LegalMonetaryTotal/TaxInclusiveAmount',
  lines: 'InvoiceLine|CreditNoteLine',
  line: {
    name: 'Item/Name',
    quantity: 'InvoicedQuantity|CreditedQuantity',
    price: 'Price/PriceAmount',
    tax: 'Item/ClassifiedTaxCategory/Percent',
    total: 'LineExtensionAmount'
  }
};

const transaction = 'SupplyChainTradeTransaction';
const agreement = `${transaction}/ApplicableHeaderTradeAgreement`;
const settlement = `${transaction}/ApplicableHeaderTradeSettlement`;
const sums = `${settlement}/SpecifiedTradeSettlementHeaderMonetarySummation`;
const cii: Paths = {
  type: 'ExchangedDocument/TypeCode',
  number: 'ExchangedDocument/ID',
  issueDate: 'ExchangedDocument/IssueDateTime/DateTimeString',
  dueDate: `${settlement}/SpecifiedTradePaymentTerms/DueDateDateTime/DateTimeString`,
  supplier: `${agreement}/SellerTradeParty/Name`,
  supplierTaxId: `${agreement}/SellerTradeParty/SpecifiedTaxRegistration/ID`,
  buyer: `${agreement}/BuyerTradeParty/Name`,
  buyerTaxId: `${agreement}/BuyerTradeParty/SpecifiedTaxRegistration/ID`,
  account: `${settlement}/SpecifiedTradeSettlementPaymentMeans/PayeePartyCreditorFinancialAccount/IBANID`,
  reference: `${settlement}/PaymentReference`,
  currency: `${settlement}/InvoiceCurrencyCode`,
  net: `${sums}/TaxBasisTotalAmount`,
  tax: `${sums}/TaxTotalAmount`,
  gross: `${sums}/GrandTotalAmount`,
  lines: `${transaction}/IncludedSupplyChainTradeLineItem`,
  line: {
    name: 'SpecifiedTradeProduct/Name',
    quantity: 'SpecifiedLineTradeDelivery/BilledQuantity',
    price: 'SpecifiedLineTradeAgreement/NetPriceProductTradePrice/ChargeAmount',
    tax: 'SpecifiedLineTradeSettlement/ApplicableTradeTax/RateApplicablePercent',
    total: 'SpecifiedLineTradeSettlement/SpecifiedTradeSettlementLineMonetarySummation/LineTotalAmount'
  }
};

const kindCodes: Record<string, DocumentKind> = {
  325: 'proforma',
  381: 'credit-note',
  383: 'debit-note',
  386: 'advance'
};

/** Reads an e-invoice of either standard, also one in an envelope; undefined for other XML. */
export function readEInvoice(xml: string): InvoiceReading | undefined {
  const invoice = findInvoice(xml);
  if (!invoice) return;
  const paths = invoice.localName === 'CrossIndustryInvoice' ? cii : ubl;
  const said = <Value>(value: Value | undefined) =>
    value === undefined || value === '' ? undefined : { value, confidence: 1 };
  const text = (path: string) => said(textsAt(invoice, path)[0]);
  const day = (path: string) => said(textsAt(invoice, path)[0]?.replace(/^(\d{4})(\d\d)(\d\d)$/, '$1-$2-$3'));
  const amount = (path: string) => said(numberAt(invoice, path));
  // Of several tax numbers, the one with a country is for VAT.
  const taxId = (path: string) => {
    const ids = textsAt(invoice, path);
    return said(ids.find((id) => /^[A-Z]{2}/.test(id)) ?? ids[0]);
  };
  return {
    confidence: 1,
    kind: { value: kindCodes[textsAt(invoice, paths.type)[0] ?? ''] ?? 'invoice', confidence: 1 },
    number: text(paths.number),
    issueDate: day(paths.issueDate),
    dueDate: day(paths.dueDate),
    supplier: text(paths.supplier),
    supplierTaxId: taxId(paths.supplierTaxId),
    buyer: text(paths.buyer),
    buyerTaxId: taxId(paths.buyerTaxId),
    account: text(paths.account),
    reference: text(paths.reference),
    currency: text(paths.currency),
    net: amount(paths.net),
    tax: amount(paths.tax),
    gross: amount(paths.gross),
    lines: nodesAt(invoice, paths.lines).map((line) => readLine(line, paths.line))
  };
}

function findInvoice(xml: string) {
  try {
    const root = parseXml(xml).documentElement;
    return (
      root &&
      [root, ...descendants(root)].find(({ localName }) =>
        /^(Invoice|CreditNote|CrossIndustryInvoice)$/.test(localName ?? '')
      )
    );
  } catch {
    // The printed text is still there to be read.
  }
}

function readLine(line: Element, paths: Paths['line']): LineReading {
  const quantity = nodesAt(line, paths.quantity)[0];
  return {
    name: textsAt(line, paths.name)[0] ?? '',
    quantity: Number(quantity?.textContent) || 1,
    unit: quantity?.getAttribute('unitCode') ?? '',
    price: numberAt(line, paths.price) ?? 0,
    discount: 0,
    tax: numberAt(line, paths.tax),
    total: numberAt(line, paths.total) ?? 0,
    confidence: 1
  };
}

/** The nodes of the first way that leads anywhere. */
function nodesAt(node: Element, paths: string): Element[] {
  for (const path of paths.split('|')) {
    const names = path.split('/');
    const last = names.pop()!;
    const parent = names.reduce<Element | undefined>((from, name) => childNamed(from, name), node);
    const nodes = elementsOf(parent).filter(({ localName }) => localName === last);
    if (nodes.length > 0) return nodes;
  }
  return [];
}

const textsAt = (node: Element, path: string) =>
  nodesAt(node, path).map((found) => (found.textContent ?? '').trim());

function numberAt(node: Element, path: string) {
  const [text] = textsAt(node, path);
  return text ? Number(text) : undefined;
}
