import { translate } from '#core/language.svelte.ts';
import { isReadable } from '#core/typed-number.ts';
import { findLineFault, type PlainLineFault } from '#domain/invoice-lines.ts';
import { validateInvoiceLine, type LineFault } from '#domain/invoice-line-check.ts';
import type { InvoiceLine, InvoiceLines } from './invoice-lines.svelte.ts';

const texts = {
  name_required: 'invoices.itemMustHaveName',
  price_negative: 'invoices.itemPriceMustBePositive',
  price_positive: 'invoices.itemPriceMustBePositive',
  tax_range: 'invoices.itemTaxOutOfRange',
  quantity_positive: 'invoices.itemQuantityMustBePositive',
  quantity_n_exact: 'invoices.itemQuantityMustBePositive',
  discount_range: 'invoices.itemDiscountOutOfRange',
  allowance_too_large: 'invoices.itemDiscountExceedsTotal',
  tax_category_invalid: 'invoices.itemTaxInvalid',
  tax_rate_invalid: 'invoices.itemTaxInvalid',
  unit_required: 'invoices.itemUnitInvalid',
  unit_invalid: 'invoices.itemUnitInvalid'
} as const satisfies Record<PlainLineFault | LineFault, string>;

/** The texts of a line that are numbers. */
const typedNumbers = ['quantity', 'jm_price', 'discount_pct', 'allowance_charge_amount', 'tax'] as const;

/**
 * What is wrong with the first line that can't stay as it is, in words that name it. With `units` given, the line
 * must also suit the e-invoice exchange.
 */
export function findLinesFault({ rows, rules }: InvoiceLines, units?: Iterable<string>) {
  const nameOf = (line: InvoiceLine, index: number) => line.name.trim() || `#${index + 1}`;
  for (const [index, line] of rows.entries()) {
    const fault = findLineFault(line, rules) ?? (units && validateInvoiceLine(line, units).errors[0]);
    if (fault) return translate(texts[fault], { values: { item: nameOf(line, index) } });
  }
  for (const [index, line] of rows.entries()) {
    const unreadable = typedNumbers.find((field) => !isReadable(line[field]));
    if (!unreadable) continue;
    const values = { item: nameOf(line, index), value: String(line[unreadable]) };
    return unreadable === 'jm_price'
      ? translate('invoices.itemPriceMustBeNumber', { values })
      : translate('invoices.itemValueMustBeNumber', { values });
  }
}
