import {
  readFields,
  type FieldReading,
  type IncomingInvoiceDraft,
  type IncomingItem,
  type ReadField
} from '#contract/incoming-invoices.ts';
import type { Region } from '#contract/shapes.ts';
import type { LineReading } from '#documents/invoices/lines.ts';
import type { InvoiceReading } from '#documents/invoices/read-invoice.ts';
import type { Place, Reading } from '#documents/invoices/sheet.ts';
import { recomputeCandidateLine, totalsOfLines } from '#domain/incoming-invoices.ts';
import {
  isContradictory,
  mostRounded,
  type InvoiceTotals,
  type StatedTotals
} from '#domain/invoice-lines.ts';
import {
  exact,
  minus,
  moneyText,
  percentOf,
  rounded,
  sumOf,
  times,
  toCents,
  toNumber,
  withoutTax
} from '#domain/money.ts';
import { foldText } from '#domain/search-text.ts';
import { spreadDiscount } from '#domain/spread-discount.ts';
import { categoryOfLines } from './category.ts';

const types = { 'credit-note': '381', 'debit-note': '383', advance: '386' } as const;
/** What the rules for spending say is right more often than not. */
const categoryConfidence = 0.7;
const lowConfidence = 0.75;

type Recipient = { name: string; region?: Region };

/** What was read, as the form for reviewing it has it. The same form is empty where nothing could be read. */
export function draftOf(read: InvoiceReading, company: Recipient): IncomingInvoiceDraft {
  const kind = read.kind?.value ?? 'invoice';
  const isInvoice = kind === 'invoice' || kind in types;
  const { items, unsureLines } = readItems(read);
  const category = categoryOfLines(items);
  const { groups, total, pdv } = totalsOfLines(items);
  const own = read.totals ?? printedTotals(read, { groups, total, pdv });
  const stated = own && { ...own, lines: { groups, total, pdv } };
  const readings: Record<ReadField, Reading<string | number> | undefined> = {
    // A proforma or an order asks for no booking: the reviewer decides.
    type: read.kind && !isInvoice ? { ...read.kind, confidence: 0 } : undefined,
    client_firm_name: read.supplier,
    client_pib: read.supplierTaxId,
    invoice_number: read.number,
    invoice_date: read.issueDate,
    invoice_due_date: read.dueDate,
    currency: read.currency,
    account_number: read.account,
    total_read: read.gross
  };
  const text = (reading: Reading<string> | undefined) => reading?.value ?? '';
  return {
    type: kind in types ? types[kind as keyof typeof types] : '380',
    client_firm_name: text(read.supplier),
    client_pib: text(read.supplierTaxId),
    invoice_number: text(read.number),
    invoice_date: text(read.issueDate),
    invoice_due_date: text(read.dueDate),
    currency: text(read.currency),
    account_number: text(read.account),
    total_read: read.gross ? moneyText(read.gross.value) : '',
    stated,
    ...referencesOf(read),
    confidence: read.confidence,
    expense_category: category,
    expense_category_confidence: category ? categoryConfidence : 0,
    expense_category_source: category ? 'rules' : '',
    readings: Object.fromEntries(
      readFields.flatMap((field) => (readings[field] ? [[field, fieldReading(readings[field])]] : []))
    ),
    items,
    warnings: [
      ...(read.currency?.value === 'RSD' && company.region !== 'eu'
        ? ['currency_rsd_requires_review_for_foreign_invoice']
        : []),
      ...(read.supplier ? [] : ['supplier_identity_missing_duplicate_check_limited']),
      ...(read.supplier && foldText(read.supplier.value) === foldText(company.name)
        ? ['extracted_supplier_matches_buyer_check_parties']
        : []),
      ...(read.lines.length === 0 ? ['no_line_items_extracted'] : []),
      ...(stated && isContradictory(stated, read.currency?.value) ? ['amount_to_pay_contradicts_total'] : []),
      ...(read.confidence < lowConfidence ? ['low_extraction_confidence'] : []),
      ...(category ? [] : ['expense_category_needs_review']),
      ...unsureLines.map((line) => `line_${line}_tax_category_normalized`)
    ]
  };
}

/** On paper, too, the tax may be rounded line by line. It holds where the sums prove each other. */
function printedTotals(
  { net, tax, gross }: InvoiceReading,
  { groups, total, pdv }: Pick<InvoiceTotals, 'groups' | 'total' | 'pdv'>
): StatedTotals | undefined {
  if (!net || !tax || !gross || sumOf([net.value, tax.value]) !== rounded(gross.value)) return;
  const lacks = [sumOf([net.value, -total]), sumOf([tax.value, -pdv])].map(Math.abs);
  if (lacks.every((lack) => lack === 0) || lacks.some((lack) => lack >= mostRounded)) return;
  const payable = rounded(gross.value);
  return { groups, total: net.value, pdv: tax.value, total_to_pay: payable, prepaid: 0, payable };
}

/** What tells whether something paid before was an advance. */
const referencesOf = ({ earlier, advances, paymentMeans = '' }: InvoiceReading) => ({
  advances: (advances?.value ?? [])
    .slice(0, 500)
    .map((advance) => ({ ...advance, number: advance.number.slice(0, 100) })),
  source_invoices: (earlier?.value ?? [])
    .slice(0, 500)
    .map((number) => ({ invoice_number: number.slice(0, 100) })),
  payment_means_code: paymentMeans.slice(0, 10)
});

const fieldReading = (reading: { confidence: number; other?: unknown; place?: Place }): FieldReading => ({
  confidence: reading.confidence,
  other: reading.other === undefined ? '' : String(reading.other),
  place: reading.place ?? null
});

function readItems(read: InvoiceReading) {
  // Beside lines that name their rate, one that names none may be free.
  const usualRate = read.lines.some(({ tax }) => tax !== undefined) ? 0 : rateOf(read);
  const hasTax = (read.tax?.value ?? 0) > 0;
  // Without lines, one takes the whole sum: what it is for is all that has to be typed.
  const lines = read.lines.length > 0 ? read.lines : wholeSum(read);
  const isGross = arePricesGross(lines, read);
  const items = spreadDeductions(lines).map((line): IncomingItem => {
    const tax = line.tax ?? usualRate ?? 0;
    return recomputeCandidateLine({
      name: line.name.slice(0, 500),
      quantity: line.quantity,
      jm: line.unit.slice(0, 40),
      ...(isGross ? priceOf(withoutTaxIn(line, tax)) : priceOf(line)),
      tax: String(tax),
      tax_category: '',
      total: 0,
      pdv: 0,
      reading: fieldReading(line)
    });
  });
  // Some lines name their rate and others don't.
  const isMixed = hasTax && lines.some(({ tax }) => tax !== undefined);
  const unsureLines = isMixed
    ? lines.flatMap(({ tax }, index) => (tax === undefined ? [index + 1] : []))
    : [];
  return { items, unsureLines };
}

/** The one rate of an invoice whose lines name none. */
function rateOf({ net, tax }: InvoiceReading) {
  if (!net?.value || !tax) return;
  const rate = (tax.value / net.value) * 100;
  const lackAt = (short: number) =>
    Math.abs(toCents(percentOf(exact(net.value), exact(short))) - toCents(tax.value)) / 100;
  const isExact = (short: number) => lackAt(short) === 0;
  const usual = [0, 1].map((decimals) => Number(rate.toFixed(decimals)));
  return (
    usual.find(isExact) ??
    // Tax that was rounded line by line, on a sum of which other rates would make more than that.
    usual.find((short, decimals) => lackAt(short) < mostRounded && net.value >= 10 ** (decimals + 1)) ??
    shortest(rate, isExact) ??
    rate
  );
}

const wholeSum = ({ net, gross }: InvoiceReading): LineReading[] => {
  const sum = net ?? gross;
  if (!sum) return [];
  const { value: total, confidence, place } = sum;
  return [{ name: '', quantity: 1, unit: '', price: total, discount: 0, total, confidence, place }];
};

/** On bills for consumers the lines include the tax. */
function arePricesGross(lines: LineReading[], { net, gross, tax }: InvoiceReading) {
  if (!net || !gross || !tax?.value) return false;
  const sum = lines.reduce((total, line) => total + line.total, 0);
  return Math.abs(sum - gross.value) < 0.05 && Math.abs(sum - net.value) >= 0.05;
}

const withoutTaxIn = (line: LineReading, rate: number): LineReading => ({
  ...line,
  price: line.price / (1 + rate / 100),
  total: toNumber(withoutTax(line.total, rate))
});

/** The price and the discount, in percent, by which a line comes to its total to the cent. */
function priceOf({ quantity, price, discount, total }: LineReading) {
  const comesToTotal = (jm_price: number, percent: number) =>
    toCents(percentOf(times(exact(quantity), exact(jm_price)), minus(exact(100), exact(percent)))) ===
    toCents(total);
  // Only what was computed may be written shorter: a printed price stays as it is, and lacks a discount.
  const isPrinted = price === Number(price.toFixed(4));
  const likely = isPrinted ? [price] : shorter(price);
  const asRead = likely.find((short) => comesToTotal(short, discount));
  if (asRead !== undefined) return { jm_price: asRead, discount };
  const percent = price > 0 ? (1 - total / (price * quantity)) * 100 : 0;
  const taken = percent > 0 ? shortest(percent, (short) => comesToTotal(price, short)) : undefined;
  if (taken !== undefined) return { jm_price: price, discount: taken };
  const unitPrice = total / quantity;
  return { jm_price: shortest(unitPrice, (short) => comesToTotal(short, 0)) ?? unitPrice, discount: 0 };
}

/** The number with the fewest decimals near this one that is right. */
const shortest = (value: number, isRight: (short: number) => boolean) => shorter(value).find(isRight);
const shorter = (value: number) =>
  [0, 1, 2, 3, 4, 6, 8, 10].map((decimals) => Number(value.toFixed(decimals)));

/** Invoices can't hold lines below zero: a deduction lowers the lines of its tax rate. */
function spreadDeductions(lines: LineReading[]) {
  const charged = lines.filter(({ total }) => total >= 0).map((line) => ({ ...line }));
  for (const { total, tax, discount } of lines.filter((line) => line.total < 0)) {
    const ofRate = charged.filter((line) => line.tax === tax);
    const lowered = ofRate.length > 0 ? ofRate : charged;
    const remaining = spreadDiscount(
      lowered.map((line) => toCents(line.total)),
      -toCents(total),
      discount
    );
    for (const [index, line] of lowered.entries()) line.total = remaining[index]! / 100;
  }
  return charged;
}
