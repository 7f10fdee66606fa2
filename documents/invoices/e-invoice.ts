import type { Element } from '@xmldom/xmldom';
import { descendants, elementsOf, parseXml } from '../xml-tree.ts';
import { daysIn } from '../reading/days.ts';
import type { LineReading } from './lines.ts';
import type { InvoiceReading } from './read-invoice.ts';
import { plain } from './sheet.ts';
import type { DocumentKind } from './title.ts';

/** Where the two standards keep what we need; ways of which the first that leads anywhere counts. */
type Paths = Record<
  | 'type'
  | 'number'
  | 'issueDate'
  | 'dueDate'
  | 'terms'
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
  | 'lines'
  | 'extras',
  string
> & {
  line: Record<'name' | 'quantity' | 'price' | 'priceFor' | 'tax' | 'taxAmount' | 'total' | 'status', string>;
  /** What the whole document takes off or adds. */
  extra: Record<'isCharge' | 'amount' | 'percent' | 'reason' | 'tax', string>;
};

const ubl: Paths = {
  type: 'InvoiceTypeCode|CreditNoteTypeCode',
  number: 'ID',
  issueDate: 'IssueDate',
  dueDate: 'DueDate|PaymentMeans/PaymentDueDate|PaymentTerms/PaymentDueDate',
  terms: 'PaymentTerms/Note',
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
    priceFor: 'Price/BaseQuantity',
    tax: 'Item/ClassifiedTaxCategory/Percent|TaxTotal/TaxSubtotal/TaxCategory/Percent',
    taxAmount: 'TaxTotal/TaxAmount',
    total: 'LineExtensionAmount',
    status: ''
  },
  extras: 'AllowanceCharge',
  extra: {
    isCharge: 'ChargeIndicator',
    amount: 'Amount',
    percent: 'MultiplierFactorNumeric',
    reason: 'AllowanceChargeReason',
    tax: 'TaxCategory/Percent'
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
  terms: `${settlement}/SpecifiedTradePaymentTerms/Description`,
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
    priceFor: 'SpecifiedLineTradeAgreement/NetPriceProductTradePrice/BasisQuantity',
    tax: 'SpecifiedLineTradeSettlement/ApplicableTradeTax/RateApplicablePercent',
    taxAmount: '',
    total: 'SpecifiedLineTradeSettlement/SpecifiedTradeSettlementLineMonetarySummation/LineTotalAmount',
    status: 'AssociatedDocumentLineDocument/LineStatusReasonCode'
  },
  extras: `${settlement}/SpecifiedTradeAllowanceCharge|${settlement}/SpecifiedLogisticsServiceCharge`,
  extra: {
    isCharge: 'ChargeIndicator/Indicator',
    amount: 'ActualAmount|AppliedAmount',
    percent: 'CalculationPercent',
    reason: 'Reason|Description',
    tax: 'CategoryTradeTax/RateApplicablePercent|AppliedTradeTax/RateApplicablePercent'
  }
};

/** The first edition of that standard, which many programs still write, has other names for the same. */
const earlierNames: [string, string][] = [
  ['SupplyChainTradeTransaction', 'SpecifiedSupplyChainTradeTransaction'],
  ['ExchangedDocument', 'HeaderExchangedDocument'],
  ['ApplicableHeaderTrade', 'ApplicableSupplyChainTrade'],
  ['SpecifiedLineTrade', 'SpecifiedSupplyChainTrade'],
  ['SettlementHeaderMonetary', 'SettlementMonetary'],
  ['SettlementLineMonetary', 'SettlementMonetary'],
  ['RateApplicablePercent', 'ApplicablePercent']
];
const earlierCii = JSON.parse(
  earlierNames.reduce((paths, [name, earlier]) => paths.replaceAll(name, earlier), JSON.stringify(cii))
) as Paths;

const pathsByRoot: Record<string, Paths> = {
  Invoice: ubl,
  CreditNote: ubl,
  CrossIndustryInvoice: cii,
  CrossIndustryDocument: earlierCii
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
  const paths = pathsByRoot[invoice.localName!]!;
  const said = <Value>(value: Value | undefined) =>
    value === undefined || value === '' ? undefined : { value, confidence: 1 };
  const text = (path: string) => said(textsAt(invoice, path)[0]);
  const day = (path: string) => said(textsAt(invoice, path)[0]?.replace(/^(\d{4})(\d\d)(\d\d)$/, '$1-$2-$3'));
  const currency = textsAt(invoice, paths.currency)[0];
  // The tax is often told in the supplier's own currency, too.
  const amountAt = (path: string) => {
    const nodes = nodesAt(invoice, path);
    const own = nodes.find((node) => [null, '', currency].includes(node.getAttribute('currencyID')));
    return numberIn(own ?? nodes[0]);
  };
  const [net, tax, gross] = [amountAt(paths.net), amountAt(paths.tax), amountAt(paths.gross)];
  // Some programs write a credit note as an invoice below zero.
  const sign = (gross ?? 0) < 0 ? -1 : 1;
  const amount = (value: number | undefined) => said(value && value * sign);
  const kind = kindCodes[textsAt(invoice, paths.type)[0] ?? ''] ?? 'invoice';
  const lines = [
    ...nodesAt(invoice, paths.lines).flatMap((line) => readLine(line, paths.line) ?? []),
    ...paths.extras
      .split('|')
      .flatMap((way) => nodesAt(invoice, way))
      .map((extra) => readExtra(extra, paths.extra))
  ];
  // Of several tax numbers, the one with a country is for VAT.
  const taxId = (path: string) => {
    const ids = textsAt(invoice, path);
    return said(ids.find((id) => /^[A-Z]{2}/.test(id)) ?? ids[0]);
  };
  return {
    confidence: 1,
    kind: { value: sign < 0 && kind === 'invoice' ? 'credit-note' : kind, confidence: 1 },
    number: text(paths.number),
    issueDate: day(paths.issueDate),
    // Of the days that the terms name in words, the sooner ones are for who takes a discount.
    dueDate: day(paths.dueDate) ?? said(daysNamed(textsAt(invoice, paths.terms)).at(-1)),
    supplier: text(paths.supplier),
    supplierTaxId: taxId(paths.supplierTaxId),
    buyer: text(paths.buyer),
    buyerTaxId: taxId(paths.buyerTaxId),
    account: text(paths.account),
    reference: text(paths.reference),
    currency: text(paths.currency),
    net: amount(net),
    tax: amount(tax),
    gross: amount(gross),
    lines: lines.map((line) => ({ ...line, total: line.total * sign }))
  };
}

const daysNamed = (terms: string[]) =>
  terms.flatMap((text) => [...daysIn(plain(text.slice(0, 1000)))].map(({ day }) => day)).sort();

function findInvoice(xml: string) {
  try {
    const root = parseXml(xml).documentElement;
    return (
      root &&
      [root, ...descendants(root)].find(({ localName }) => Object.hasOwn(pathsByRoot, localName ?? ''))
    );
  } catch {
    // The printed text is still there to be read.
  }
}

/** Lines that only head a group, or tell something, are counted by others. */
const uncounted = ['GROUP', 'INFORMATION'];

/** Its own total is right: what the line takes off or adds stands between the price and that. */
function readLine(line: Element, paths: Paths['line']): LineReading | undefined {
  if (uncounted.includes(textsAt(line, paths.status)[0] ?? '')) return;
  const unit = nodesAt(line, paths.quantity)[0];
  const total = numberAt(line, paths.total);
  // A heading among the lines.
  if (!numberIn(unit) && !total) return;
  const quantity = numberIn(unit) || 1;
  // Screws have a price for a hundred of them.
  const price = (numberAt(line, paths.price) ?? 0) / (numberAt(line, paths.priceFor) || 1);
  return {
    name: textsAt(line, paths.name)[0] ?? '',
    quantity: Math.abs(quantity),
    unit: unit?.getAttribute('unitCode') ?? '',
    price: Math.abs(price),
    discount: 0,
    // Some name the usual rate of the goods where they charge none.
    tax: numberAt(line, paths.taxAmount) === 0 ? 0 : numberAt(line, paths.tax),
    total: total ?? quantity * price,
    confidence: 1
  };
}

function readExtra(extra: Element, paths: Paths['extra']): LineReading {
  const amount = numberAt(extra, paths.amount) ?? 0;
  const isCharge = !/^(false|0)$/.test(textsAt(extra, paths.isCharge)[0] ?? '');
  return {
    name: textsAt(extra, paths.reason)[0] ?? '',
    quantity: 1,
    unit: '',
    price: Math.abs(amount),
    discount: isCharge ? 0 : (numberAt(extra, paths.percent) ?? 0),
    tax: numberAt(extra, paths.tax),
    total: isCharge ? amount : -amount,
    confidence: 1
  };
}

/** The nodes of the first way that leads anywhere, through all that bear the same name. */
function nodesAt(node: Element, paths: string): Element[] {
  for (const path of paths.split('|')) {
    const nodes = path
      .split('/')
      .reduce((from, name) => from.flatMap(elementsOf).filter(({ localName }) => localName === name), [node]);
    if (nodes.length > 0) return nodes;
  }
  return [];
}

const textIn = (node: Element | undefined) => (node?.textContent ?? '').trim();
const textsAt = (node: Element, path: string) => nodesAt(node, path).map(textIn);

function numberIn(node: Element | undefined) {
  const text = textIn(node);
  return text && Number.isFinite(Number(text)) ? Number(text) : undefined;
}
const numberAt = (node: Element, path: string) => numberIn(nodesAt(node, path)[0]);
