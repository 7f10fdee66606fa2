import { joinTaxGroups, mostRounded, type StatedTotals, type TaxGroup } from '#domain/invoice-lines.ts';
import { rounded, sumOf } from '#domain/money.ts';
import { taxCategoryForRate } from '#domain/tax.ts';
import { daysIn } from '../reading/days.ts';
import type { LineReading } from './lines.ts';
import { parseInvoiceXml, type XmlElement } from './parse-xml.ts';
import type { InvoiceReading } from './read-invoice.ts';
import { plain } from './sheet.ts';
import type { DocumentKind } from './title.ts';

/** An e-invoice as it stands, whichever of the two standards it follows. Texts are empty where it says nothing. */
export type EInvoice = {
  /** By the list that both standards use: "380" for an invoice. */
  type: string;
  kind: DocumentKind;
  number: string;
  issueDate: string;
  dueDate: string;
  deliveryDate: string;
  periodFrom: string;
  periodTo: string;
  /** The code of the day on which the tax arises. */
  taxPoint: string;
  currency: string;
  note: string;
  contract: string;
  paymentMeans: string;
  account: string;
  reference: string;
  /** Why some of it isn't taxed. */
  exemption: string;
  seller: EInvoiceParty;
  buyer: EInvoiceParty;
  /** The earlier invoices that it names: those that it corrects, or whose sums it takes off. */
  corrects: { number: string; date: string }[];
  /** What it says to have taken of advances, by their tax. */
  advances: (TaxGroup & { number: string })[];
  /** Also what the whole document takes off, which is below zero, or adds. */
  lines: EInvoiceLine[];
  totals?: StatedTotals;
  attachments: { name: string; type: string; base64: string }[];
};

export type EInvoiceParty = Record<PartyField, string> & {
  /** All that it is known by elsewhere, such as a public buyer's number. */
  ids: string[];
};

export type EInvoiceLine = {
  name: string;
  description: string;
  sellerCode: string;
  buyerCode: string;
  unit: string;
  quantity: number;
  /** Of one. */
  price: number;
  /** Of the discount, which may be one of several. */
  percent?: number;
  category: string;
  tax?: number;
  total: number;
};

type Field =
  | 'type'
  | 'number'
  | 'issueDate'
  | 'dueDate'
  | 'terms'
  | 'deliveryDate'
  | 'periodFrom'
  | 'periodTo'
  | 'taxPoint'
  | 'note'
  | 'contract'
  | 'currency'
  | 'paymentMeans'
  | 'account'
  | 'reference'
  | 'seller'
  | 'buyer'
  | 'corrects'
  | 'advances'
  | 'net'
  | 'tax'
  | 'gross'
  | 'prepaid'
  | 'rounding'
  | 'payable'
  | 'taxGroups'
  | 'lines'
  | 'extras'
  | 'attachments';
type PartyField = 'name' | 'taxId' | 'registration' | 'address' | 'city' | 'zip' | 'country' | 'email';

/** Where the two standards keep what we need; ways of which the first that leads anywhere counts. */
type Paths = Record<Field, string> & {
  party: Record<PartyField | 'endpoint' | 'ids', string>;
  corrected: Record<'number' | 'date', string>;
  advance: Record<'number' | 'paid' | 'taxGroups', string>;
  taxGroup: Record<'base' | 'tax' | 'rate' | 'category' | 'reasonCode' | 'reason', string>;
  attachment: Record<'name' | 'content', string>;
  line: Record<
    | 'name'
    | 'description'
    | 'sellerCode'
    | 'buyerCode'
    | 'quantity'
    | 'price'
    | 'priceFor'
    | 'percent'
    | 'category'
    | 'tax'
    | 'taxAmount'
    | 'total'
    | 'status',
    string
  >;
  /** What the whole document takes off or adds. */
  extra: Record<'isCharge' | 'amount' | 'percent' | 'reason' | 'category' | 'tax', string>;
};

/** Serbia's own addition, which its rules and its examples spell differently. */
const serbianAdvances = ['InvoicedPrepaymentAmount', 'InvoicedPrepaymentAmmount']
  .map((name) => `UBLExtensions/UBLExtension/ExtensionContent/SrbDtExt/${name}`)
  .join('|');

const ubl: Paths = {
  type: 'InvoiceTypeCode|CreditNoteTypeCode',
  number: 'ID',
  issueDate: 'IssueDate',
  dueDate: 'DueDate|PaymentMeans/PaymentDueDate|PaymentTerms/PaymentDueDate',
  terms: 'PaymentTerms/Note',
  deliveryDate: 'Delivery/ActualDeliveryDate',
  periodFrom: 'InvoicePeriod/StartDate',
  periodTo: 'InvoicePeriod/EndDate',
  taxPoint: 'InvoicePeriod/DescriptionCode',
  note: 'Note',
  contract: 'ContractDocumentReference/ID',
  currency: 'DocumentCurrencyCode',
  paymentMeans: 'PaymentMeans/PaymentMeansCode',
  account: 'PaymentMeans/PayeeFinancialAccount/ID',
  reference: 'PaymentMeans/PaymentID',
  seller: 'AccountingSupplierParty/Party',
  buyer: 'AccountingCustomerParty/Party',
  party: {
    name: 'PartyLegalEntity/RegistrationName|PartyName/Name',
    taxId: 'PartyTaxScheme/CompanyID',
    registration: 'PartyLegalEntity/CompanyID',
    address: 'PostalAddress/StreetName',
    city: 'PostalAddress/CityName',
    zip: 'PostalAddress/PostalZone',
    country: 'PostalAddress/Country/IdentificationCode',
    email: 'Contact/ElectronicMail',
    endpoint: 'EndpointID',
    ids: 'PartyIdentification/ID'
  },
  corrects: 'BillingReference/InvoiceDocumentReference',
  corrected: { number: 'ID', date: 'IssueDate' },
  advances: serbianAdvances,
  advance: { number: 'ID', paid: '', taxGroups: 'TaxTotal/TaxSubtotal' },
  net: 'LegalMonetaryTotal/TaxExclusiveAmount',
  tax: 'TaxTotal/TaxAmount',
  gross: 'LegalMonetaryTotal/TaxInclusiveAmount',
  prepaid: 'LegalMonetaryTotal/PrepaidAmount',
  rounding: 'LegalMonetaryTotal/PayableRoundingAmount',
  payable: 'LegalMonetaryTotal/PayableAmount',
  taxGroups: 'TaxTotal/TaxSubtotal',
  taxGroup: {
    base: 'TaxableAmount',
    tax: 'TaxAmount',
    rate: 'TaxCategory/Percent',
    category: 'TaxCategory/ID',
    reasonCode: 'TaxCategory/TaxExemptionReasonCode',
    reason: 'TaxCategory/TaxExemptionReason'
  },
  attachments: 'AdditionalDocumentReference',
  attachment: { name: 'ID', content: 'Attachment/EmbeddedDocumentBinaryObject' },
  lines: 'InvoiceLine|CreditNoteLine',
  line: {
    name: 'Item/Name',
    description: 'Item/Description',
    sellerCode: 'Item/SellersItemIdentification/ID',
    buyerCode: 'Item/BuyersItemIdentification/ID',
    quantity: 'InvoicedQuantity|CreditedQuantity',
    price: 'Price/PriceAmount',
    priceFor: 'Price/BaseQuantity',
    percent: 'AllowanceCharge/MultiplierFactorNumeric',
    category: 'Item/ClassifiedTaxCategory/ID',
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
    category: 'TaxCategory/ID',
    tax: 'TaxCategory/Percent'
  }
};

const transaction = 'SupplyChainTradeTransaction';
const agreement = `${transaction}/ApplicableHeaderTradeAgreement`;
const settlement = `${transaction}/ApplicableHeaderTradeSettlement`;
const sums = `${settlement}/SpecifiedTradeSettlementHeaderMonetarySummation`;
const means = `${settlement}/SpecifiedTradeSettlementPaymentMeans`;
const cii: Paths = {
  type: 'ExchangedDocument/TypeCode',
  number: 'ExchangedDocument/ID',
  issueDate: 'ExchangedDocument/IssueDateTime/DateTimeString',
  dueDate: `${settlement}/SpecifiedTradePaymentTerms/DueDateDateTime/DateTimeString`,
  terms: `${settlement}/SpecifiedTradePaymentTerms/Description`,
  deliveryDate: `${transaction}/ApplicableHeaderTradeDelivery/ActualDeliverySupplyChainEvent/OccurrenceDateTime/DateTimeString`,
  periodFrom: `${settlement}/BillingSpecifiedPeriod/StartDateTime/DateTimeString`,
  periodTo: `${settlement}/BillingSpecifiedPeriod/EndDateTime/DateTimeString`,
  taxPoint: '',
  note: 'ExchangedDocument/IncludedNote/Content',
  contract: `${agreement}/ContractReferencedDocument/IssuerAssignedID`,
  currency: `${settlement}/InvoiceCurrencyCode`,
  paymentMeans: `${means}/TypeCode`,
  account: `${means}/PayeePartyCreditorFinancialAccount/IBANID`,
  reference: `${settlement}/PaymentReference`,
  seller: `${agreement}/SellerTradeParty`,
  buyer: `${agreement}/BuyerTradeParty`,
  party: {
    name: 'Name',
    taxId: 'SpecifiedTaxRegistration/ID',
    registration: 'SpecifiedLegalOrganization/ID',
    address: 'PostalTradeAddress/LineOne',
    city: 'PostalTradeAddress/CityName',
    zip: 'PostalTradeAddress/PostcodeCode',
    country: 'PostalTradeAddress/CountryID',
    email: 'DefinedTradeContact/EmailURIUniversalCommunication/URIID',
    endpoint: 'URIUniversalCommunication/URIID',
    ids: 'ID'
  },
  corrects: `${settlement}/InvoiceReferencedDocument`,
  corrected: { number: 'IssuerAssignedID', date: 'FormattedIssueDateTime/DateTimeString' },
  advances: `${settlement}/SpecifiedAdvancePayment`,
  advance: {
    number: 'InvoiceSpecifiedReferencedDocument/IssuerAssignedID',
    paid: 'PaidAmount',
    taxGroups: 'IncludedTradeTax'
  },
  net: `${sums}/TaxBasisTotalAmount`,
  tax: `${sums}/TaxTotalAmount`,
  gross: `${sums}/GrandTotalAmount`,
  prepaid: `${sums}/TotalPrepaidAmount`,
  rounding: `${sums}/RoundingAmount`,
  payable: `${sums}/DuePayableAmount`,
  taxGroups: `${settlement}/ApplicableTradeTax`,
  taxGroup: {
    base: 'BasisAmount',
    tax: 'CalculatedAmount',
    rate: 'RateApplicablePercent',
    category: 'CategoryCode',
    reasonCode: 'ExemptionReasonCode',
    reason: 'ExemptionReason'
  },
  attachments: `${agreement}/AdditionalReferencedDocument`,
  attachment: { name: 'IssuerAssignedID', content: 'AttachmentBinaryObject' },
  lines: `${transaction}/IncludedSupplyChainTradeLineItem`,
  line: {
    name: 'SpecifiedTradeProduct/Name',
    description: 'SpecifiedTradeProduct/Description',
    sellerCode: 'SpecifiedTradeProduct/SellerAssignedID',
    buyerCode: 'SpecifiedTradeProduct/BuyerAssignedID',
    quantity: 'SpecifiedLineTradeDelivery/BilledQuantity',
    price: 'SpecifiedLineTradeAgreement/NetPriceProductTradePrice/ChargeAmount',
    priceFor: 'SpecifiedLineTradeAgreement/NetPriceProductTradePrice/BasisQuantity',
    percent: 'SpecifiedLineTradeSettlement/SpecifiedTradeAllowanceCharge/CalculationPercent',
    category: 'SpecifiedLineTradeSettlement/ApplicableTradeTax/CategoryCode',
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
    category: 'CategoryTradeTax/CategoryCode|AppliedTradeTax/CategoryCode',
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

/** Of the many kinds that both standards know. */
const kindCodes: Record<string, DocumentKind> = {
  325: 'proforma',
  383: 'debit-note',
  386: 'advance',
  527: 'debit-note',
  ...Object.fromEntries(
    [81, 83, 261, 262, 296, 308, 381, 396, 420, 458, 532].map((code) => [code, 'credit-note' as const])
  )
};

/** Invoices, credit and debit notes that the buyer writes in his supplier's name. */
export const isWrittenByBuyer = (type = '') => ['389', '261', '527'].includes(type);

/** Reads an e-invoice of either standard, also one in an envelope; undefined for other XML. */
export function parseEInvoice(xml: string): EInvoice | undefined {
  const document = parseInvoiceXml(xml);
  const invoice = document && findInvoice(document);
  if (!invoice) return;
  const paths = pathsByRoot[invoice.name]!;
  const text = (field: Field) => textAt(invoice, paths[field]);
  const day = (field: Field) => readDay(text(field));
  const type = text('type') || (invoice.name === 'CreditNote' ? '381' : '');
  const party = (field: 'seller' | 'buyer') => readParty(nodesAt(invoice, paths[field])[0], paths.party);
  const groups = nodesAt(invoice, paths.taxGroups);
  return {
    type,
    kind: kindCodes[type] ?? (invoice.name === 'CreditNote' ? 'credit-note' : 'invoice'),
    number: text('number'),
    issueDate: day('issueDate'),
    // Of the days that the terms name in words, the sooner ones are for who takes a discount.
    dueDate: day('dueDate') || (daysNamed(textsAt(invoice, paths.terms)).at(-1) ?? ''),
    deliveryDate: day('deliveryDate'),
    periodFrom: day('periodFrom'),
    periodTo: day('periodTo'),
    taxPoint: text('taxPoint'),
    currency: text('currency'),
    note: text('note'),
    contract: text('contract'),
    paymentMeans: text('paymentMeans'),
    account: text('account'),
    reference: text('reference'),
    exemption: groups.map((group) => readExemption(group, paths.taxGroup)).find(Boolean) ?? '',
    seller: party('seller'),
    buyer: party('buyer'),
    corrects: readEarlier(invoice, paths),
    advances: nodesAt(invoice, paths.advances).flatMap((advance) => readAdvance(advance, paths)),
    lines: [
      ...nodesAt(invoice, paths.lines).flatMap((line) => readLine(line, paths.line) ?? []),
      ...paths.extras
        .split('|')
        .flatMap((way) => nodesAt(invoice, way))
        .map((extra) => readExtra(extra, paths.extra))
    ],
    totals: readTotals(invoice, paths),
    attachments: nodesAt(invoice, paths.attachments).flatMap((reference) => {
      const [file] = nodesAt(reference, paths.attachment.content);
      if (!file) return [];
      const { filename, mimeCode = '' } = file.attributes;
      const name = filename || textAt(reference, paths.attachment.name);
      return { name, type: mimeCode, base64: file.text };
    })
  };
}

function findInvoice(element: XmlElement): XmlElement | undefined {
  if (Object.hasOwn(pathsByRoot, element.name)) return element;
  for (const child of element.children) {
    const invoice = findInvoice(child);
    if (invoice) return invoice;
  }
}

/** The day that is written there, wherever its time zone lies. */
const readDay = (text: string) => text.replace(/^(\d{4})-?(\d\d)-?(\d\d)(T.*|Z|[+-]\d\d:\d\d)?$/, '$1-$2-$3');
const daysNamed = (terms: string[]) =>
  terms.flatMap((text) => [...daysIn(plain(text.slice(0, 1000)))].map(({ day }) => day)).sort();

function readParty(party: XmlElement | undefined, { ids, taxId, endpoint, ...paths }: Paths['party']) {
  const texts = (path: string) => (party ? textsAt(party, path) : []);
  const taxIds = texts(taxId);
  const [address] = party ? nodesAt(party, endpoint) : [];
  // The electronic address may be a mail address or whatever else; 9948 stands for Serbian tax numbers.
  const addressId = address?.attributes.schemeID === '9948' ? address.text.trim() : '';
  const fields = Object.fromEntries(
    Object.entries(paths).map(([field, path]) => [field, texts(path)[0] ?? ''])
  ) as Record<keyof typeof paths, string>;
  return {
    ...fields,
    // Of several tax numbers, the one with a country is for VAT.
    taxId: taxIds.find((id) => /^[A-Z]{2}/.test(id)) ?? taxIds[0] ?? addressId,
    ids: texts(ids)
  };
}

/** The national reason; invoices abroad tell it in words, beside the code that all countries know. */
function readExemption(group: XmlElement, paths: Paths['taxGroup']) {
  const [code, words] = [textAt(group, paths.reasonCode), textAt(group, paths.reason)];
  return code.startsWith('VATEX') ? words || code : code || words;
}

/** Danish invoices have the tax where all others have the sum without it. */
const withoutTaxOf = (net?: number, tax?: number, gross?: number) =>
  tax !== undefined && net === tax && gross !== undefined && gross !== sumOf([net, tax])
    ? sumOf([gross, -tax])
    : net;

function readTaxGroup(group: XmlElement, paths: Paths['taxGroup']): TaxGroup {
  const rate = numberAt(group, paths.rate) ?? 0;
  return {
    category: taxCategoryForRate(rate, textAt(group, paths.category)),
    rate,
    base: numberAt(group, paths.base) ?? 0,
    tax: numberAt(group, paths.tax) ?? 0
  };
}

/** Not all programs name an advance among the earlier invoices, too. */
function readEarlier(invoice: XmlElement, { corrects, corrected, advances, advance }: Paths) {
  const named = nodesAt(invoice, corrects).map((earlier) => ({
    number: textAt(earlier, corrected.number),
    date: readDay(textAt(earlier, corrected.date))
  }));
  const taken = nodesAt(invoice, advances).map((node) => textAt(node, advance.number));
  const isNew = (number: string) => number !== '' && !named.some((earlier) => earlier.number === number);
  return [...named, ...[...new Set(taken)].filter(isNew).map((number) => ({ number, date: '' }))];
}

/** Germany's final invoices tell what was paid and the tax in it, but seldom the sum without it. */
function readAdvance(advance: XmlElement, { advance: paths, taxGroup }: Paths): EInvoice['advances'] {
  const groups = nodesAt(advance, paths.taxGroups).map((group) => readTaxGroup(group, taxGroup));
  const [only] = groups;
  const paid = numberAt(advance, paths.paid);
  if (only && groups.length === 1 && paid !== undefined) only.base = sumOf([paid, -only.tax]);
  return groups.map((group) => ({ number: textAt(advance, paths.number), ...group }));
}

/** Nothing for what names no sum. */
function readTotals(invoice: XmlElement, paths: Paths): StatedTotals | undefined {
  const currency = textAt(invoice, paths.currency);
  // The tax is often told in the seller's own currency, too.
  const isOwn = ({ attributes }: XmlElement) => [undefined, '', currency].includes(attributes.currencyID);
  const amountAt = (path: string) => {
    const nodes = nodesAt(invoice, path);
    return numberIn(nodes.find(isOwn) ?? nodes[0]);
  };
  const [tax, rounding] = [amountAt(paths.tax), amountAt(paths.rounding) ?? 0];
  const [payable, stated] = [amountAt(paths.payable), amountAt(paths.gross)];
  const groups = nodesAt(invoice, paths.taxGroups)
    .filter((group) => nodesAt(group, paths.taxGroup.tax).every(isOwn))
    .map((group) => readTaxGroup(group, paths.taxGroup));
  // The shortest form of an invoice names only what is left to pay.
  const isShort = groups.length === 0 && nodesAt(invoice, paths.lines).length === 0;
  const paid = isShort && stated !== undefined && payable !== undefined ? sumOf([stated, -payable]) : 0;
  const prepaid = amountAt(paths.prepaid) ?? Math.max(0, paid);
  const net = withoutTaxOf(amountAt(paths.net), tax, stated);
  // Earlier editions have rounded the sum with tax, too.
  const isRounded = rounding !== 0 && stated === sumOf([net, tax, rounding]);
  const gross =
    (isRounded ? sumOf([stated, -rounding]) : stated) ??
    (payable === undefined ? net && sumOf([net, tax]) : sumOf([payable, prepaid, -rounding]));
  if (gross === undefined) return;
  const total = rounded(net ?? gross);
  // The tax holds as it is told, also where the sum was rounded on its own.
  const reckoned = sumOf([gross, -total]);
  const isTold = net !== undefined && tax !== undefined && Math.abs(sumOf([reckoned, -tax])) < mostRounded;
  const pdv = isTold ? rounded(tax) : reckoned;
  if (groups.length === 0) {
    const rate = total && Math.round((pdv / total) * 100);
    groups.push({ rate, category: taxCategoryForRate(rate, ''), base: total, tax: pdv });
  }
  return {
    groups: joinTaxGroups(groups),
    total,
    pdv,
    total_to_pay: sumOf([total, pdv]),
    prepaid: rounded(prepaid),
    payable: rounded(payable ?? sumOf([gross, -prepaid, rounding]))
  };
}

/** Lines that only head a group, or tell something, are counted by others. */
const uncounted = ['GROUP', 'INFORMATION'];

/** Its own total is right: what the line takes off or adds stands between the price and that. */
function readLine(line: XmlElement, paths: Paths['line']): EInvoiceLine | undefined {
  if (uncounted.includes(textAt(line, paths.status))) return;
  const [unit] = nodesAt(line, paths.quantity);
  const total = numberAt(line, paths.total);
  // A heading among the lines.
  if (!numberIn(unit) && !total) return;
  const quantity = numberIn(unit) || 1;
  // Screws have a price for a hundred of them.
  const price = (numberAt(line, paths.price) ?? 0) / (numberAt(line, paths.priceFor) || 1);
  return {
    name: textAt(line, paths.name),
    description: textAt(line, paths.description),
    sellerCode: textAt(line, paths.sellerCode),
    buyerCode: textAt(line, paths.buyerCode),
    unit: unit?.attributes.unitCode ?? '',
    quantity,
    price,
    percent: numberAt(line, paths.percent),
    category: textAt(line, paths.category),
    // Some name the usual rate of the goods where they charge none.
    tax: numberAt(line, paths.taxAmount) === 0 ? 0 : numberAt(line, paths.tax),
    total: total ?? rounded(quantity * price)
  };
}

function readExtra(extra: XmlElement, paths: Paths['extra']): EInvoiceLine {
  const amount = numberAt(extra, paths.amount) ?? 0;
  const isCharge = !/^(false|0)$/.test(textAt(extra, paths.isCharge));
  const percent = numberAt(extra, paths.percent);
  // Of an invoice below zero, so are its charges.
  const total = isCharge ? amount : -amount;
  return {
    // Nobody has to name a discount.
    name:
      textAt(extra, paths.reason) ||
      [total < 0 ? '−' : '+', percent && `${percent}%`].filter(Boolean).join(' '),
    description: '',
    sellerCode: '',
    buyerCode: '',
    unit: '',
    quantity: total < 0 ? -1 : 1,
    price: Math.abs(amount),
    percent: isCharge ? undefined : percent,
    category: textAt(extra, paths.category),
    tax: numberAt(extra, paths.tax),
    total
  };
}

/** The same as what is read on paper, only surer. */
export function readEInvoice(xml: string): InvoiceReading | undefined {
  const invoice = parseEInvoice(xml);
  if (!invoice) return;
  const { kind, seller, buyer, lines } = invoice;
  const said = <Value>(value: Value | undefined) =>
    value === undefined || value === '' ? undefined : { value, confidence: 1 };
  // What asks for less than nothing gives something back, and some programs write credit notes below zero, too.
  const sign = invoice.totals && invoice.totals.total_to_pay < 0 ? -1 : 1;
  const totals = invoice.totals && withSign(invoice.totals, sign);
  return {
    confidence: 1,
    type: invoice.type,
    kind: { value: sign < 0 && kind !== 'proforma' ? 'credit-note' : kind, confidence: 1 },
    number: said(invoice.number),
    issueDate: said(invoice.issueDate),
    dueDate: said(invoice.dueDate),
    supplier: said(seller.name),
    supplierTaxId: said(seller.taxId),
    buyer: said(buyer.name),
    buyerTaxId: said(buyer.taxId),
    account: said(invoice.account),
    reference: said(invoice.reference),
    paymentMeans: invoice.paymentMeans,
    earlier: said(invoice.corrects.map(({ number }) => number)),
    advances: said(invoice.advances),
    currency: said(invoice.currency),
    net: said(totals?.total),
    tax: said(totals?.pdv),
    gross: said(totals?.total_to_pay),
    totals,
    lines: lines.map((line) => readingOf(line, sign))
  };
}

function withSign({ groups, total, pdv, total_to_pay, prepaid, payable }: StatedTotals, sign: number) {
  const signed = (amount: number) => amount && amount * sign;
  return {
    groups: groups.map((group) => ({ ...group, base: signed(group.base), tax: signed(group.tax) })),
    total: signed(total),
    pdv: signed(pdv),
    total_to_pay: signed(total_to_pay),
    prepaid: signed(prepaid),
    payable: signed(payable)
  };
}

const readingOf = (line: EInvoiceLine, sign: number): LineReading => ({
  name: line.name,
  quantity: Math.abs(line.quantity),
  unit: line.unit,
  price: Math.abs(line.price),
  discount: line.percent ?? 0,
  tax: line.tax,
  total: line.total * sign,
  confidence: 1
});

/** The nodes of the first way that leads anywhere, through all that bear the same name. */
function nodesAt(node: XmlElement, paths: string): XmlElement[] {
  for (const path of paths.split('|')) {
    const nodes = path
      .split('/')
      .reduce(
        (from, name) => from.flatMap(({ children }) => children.filter((child) => child.name === name)),
        [node]
      );
    if (nodes.length > 0) return nodes;
  }
  return [];
}

const textsAt = (node: XmlElement, path: string) => nodesAt(node, path).map(({ text }) => text.trim());
const textAt = (node: XmlElement, path: string) => textsAt(node, path)[0] ?? '';

function numberIn(node: XmlElement | undefined) {
  const text = node?.text.trim();
  return text && Number.isFinite(Number(text)) ? Number(text) : undefined;
}
const numberAt = (node: XmlElement, path: string) => numberIn(nodesAt(node, path)[0]);
