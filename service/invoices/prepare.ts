import type { InvoiceDraftData, InvoiceForm, InvoiceItem, NewInvoiceItem } from '#contract/invoices.ts';
import type { Region } from '#contract/shapes.ts';
import { invoiceCurrencies } from '#domain/currencies.ts';
import { validateInvoiceLine } from '#domain/invoice-line-check.ts';
import { computeLine, computeTotals, findLineFault, type InvoiceTotals } from '#domain/invoice-lines.ts';
import { invoiceTypeOf, type InvoiceType } from '#domain/invoice-types.ts';
import { exact, isAbove, isPayable, rounded } from '#domain/money.ts';
import { requiredFields } from '#domain/required-fields.ts';
import { normalizeUnitCode } from '#domain/units.ts';
import type { CompanyAccess } from '../core/access.ts';
import { Refusal } from '../core/refusal.ts';

/** An invoice as the service has computed it, whatever amounts the form had shown. */
export type PreparedInvoice = InvoiceDraftData & {
  type: InvoiceType;
  isForeign: boolean;
  /** Follows the rules of the national exchange, though it may not go there. */
  isDomestic: boolean;
  region: Region;
  totals: InvoiceTotals;
};

export function prepareInvoice(
  { region }: Pick<CompanyAccess, 'region'>,
  form: InvoiceForm,
  lines: readonly NewInvoiceItem[]
): PreparedInvoice {
  refuseImpossible(form, lines);
  const isForeign = form.is_foreign === true || form.type === 'f380' || form.type === 'fp380';
  const isDomestic = region === 'rs' && !isForeign;
  const items: InvoiceItem[] = lines.map((line) =>
    computeLine({ ...line, jm: isDomestic ? normalizeUnitCode(line.jm) : line.jm.trim() }, { isDomestic })
  );
  const totals = computeTotals(items, {
    isDomestic,
    averageDiscount: isForeign ? form.average_discount : undefined
  });
  const amounts = [
    totals.total_to_pay,
    ...items.map((item) => item.total_with_pdv),
    ...(form.applied_advances ?? []).flatMap(({ price, total }) => [rounded(price), rounded(total)])
  ];
  if (!amounts.every(isPayable)) {
    throw new Refusal(422, 'AMOUNT_TOO_HIGH', 'The amount is too high', { details: { field: 'items' } });
  }
  const { seller: _seller, ...own } = form;
  return {
    type: invoiceTypeOf(form.type),
    isForeign,
    isDomestic,
    region,
    totals,
    invoice: { ...own, is_foreign: isForeign, total_to_pay: totals.total_to_pay },
    items
  };
}

const days = [
  'invoice_date',
  'promet_date',
  'invoice_due_date',
  'avans_payment_date',
  'period_from',
  'period_to'
] as const;

/** What was mistyped is no draft either. */
function refuseImpossible(form: InvoiceForm, lines: readonly NewInvoiceItem[]) {
  const mistyped = days.find((field) => form[field] && (form[field] < '1990' || form[field] >= '2100'));
  if (mistyped) refuse(`There can be no such day: ${form[mistyped]}`, { field: mistyped });
  const faulty = lines.findIndex(({ jm_price: price }) => price < 0);
  if (faulty >= 0) {
    refuse('A price can not be negative', { field: `items.${faulty}`, fault: 'price_negative' });
  }
}

/** A draft may wait incomplete; an invoice may not. */
export function refuseIncomplete({
  type,
  invoice,
  items,
  totals,
  isDomestic,
  isForeign,
  region
}: PreparedInvoice) {
  const isExempt = isDomestic && totals.groups.some(({ rate }) => rate === 0);
  const missing = requiredFields(invoice, { isExempt }).find((field) =>
    field === 'source_invoices'
      ? !invoice[field]?.length || invoice[field].some(({ invoice_number: number }) => !number.trim())
      : !invoice[field]?.trim()
  );
  if (missing) refuse(`The invoice lacks its ${missing}`, { field: missing });
  const { period_from: begin, period_to: end } = invoice;
  if (begin && end && end < begin) refuse('The period ends before it begins', { field: 'period_to' });
  if (!(invoiceCurrencies as readonly string[]).includes(invoice.currency)) {
    refuse(`Invoices can't be written in ${invoice.currency}`, { field: 'currency' });
  }
  const country = invoice.client_country ?? '';
  if (isForeign && (!country || (country === 'RS' && region === 'rs'))) {
    refuse('A buyer abroad needs a country that is not the own', { field: 'client_country' });
  }
  const discount = exact(invoice.average_discount);
  if (isForeign && (isAbove(discount, exact(100)) || isAbove(exact(0), discount))) {
    refuse('The discount lies outside 0 to 100 percent', { field: 'average_discount' });
  }
  if (items.length === 0) refuse('The invoice has no lines', { field: 'items' });
  // Invoices deduct an advance at one rate.
  if (type === '386' && totals.groups.length > 1) {
    throw new Refusal(422, 'ADVANCE_OF_SEVERAL_RATES', 'An advance invoice has one tax rate', {
      details: { field: 'items' }
    });
  }
  for (const [index, line] of items.entries()) {
    const fault = findLineFault(line, { isDomestic }) ?? (isDomestic && validateInvoiceLine(line).errors[0]);
    if (fault) refuse(`Line ${index + 1} is not valid: ${fault}`, { field: `items.${index}`, fault });
  }
}

function refuse(message: string, details: { field: string; fault?: string }): never {
  throw new Refusal(422, 'INVOICE_INVALID', message, { details });
}
