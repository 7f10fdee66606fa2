import type { LineInput } from './invoice-lines.ts';
import { readExact, toNumber, type Amount } from './money.ts';
import { isRateOf, readTaxCategory } from './tax.ts';
import { isUnitCode, normalizeUnitCode } from './units.ts';

export type LineFault =
  | 'price_positive'
  | 'tax_category_invalid'
  | 'tax_rate_invalid'
  | 'quantity_n_exact'
  | 'quantity_positive'
  | 'unit_required'
  | 'unit_invalid';

type CheckedLine = Partial<Pick<LineInput, 'jm_price' | 'quantity' | 'tax_category' | 'tax'>> & {
  jm?: string | null;
};

/** What would make the e-invoice exchange refuse a line. With `allowedUnits` given, only these are units. */
export function validateInvoiceLine(line: CheckedLine, allowedUnits?: Iterable<string> | null) {
  const price = readNumber(line.jm_price);
  const quantity = readNumber(line.quantity);
  const category = line.tax_category?.trim().toUpperCase() ?? '';
  const known = readTaxCategory(category);
  const unitCode = normalizeUnitCode(line.jm);
  const allowed = new Set(allowedUnits);

  const errors: LineFault[] = [];
  if (!(price > 0)) errors.push('price_positive');
  if (!known) errors.push('tax_category_invalid');
  else if (!isRateOf(known, line.tax)) errors.push('tax_rate_invalid');
  if (category === 'N') {
    if (quantity !== -1) errors.push('quantity_n_exact');
  } else if (!(quantity > 0)) errors.push('quantity_positive');
  if (!unitCode) errors.push('unit_required');
  else if (!isUnitCode(unitCode) || (allowed.size > 0 && !allowed.has(unitCode))) errors.push('unit_invalid');
  return { errors, unitCode, price, quantity, category };
}

function readNumber(value: Amount) {
  const number = readExact(value);
  return number ? toNumber(number) : NaN;
}
