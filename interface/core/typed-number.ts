import { formatNumber } from './format.ts';

/** Before the decimals of a number in the current language. */
export const decimalSign = () => (formatNumber(0.5).includes(',') ? ',' : '.');

/**
 * Reads a number as people write it in the current language: where a comma divides the decimals, "2.150" is two
 * thousand. Answers nothing for what isn't wholly a number.
 */
export function readTypedNumber(text: string): number | undefined {
  const compact = text.replaceAll(/\s/g, '');
  const hasComma = decimalSign() === ',';
  const groupSign = hasComma ? '.' : ',';
  const isGrouped = hasComma
    ? /^[+-]?[1-9]\d{0,2}(\.\d{3})+(,\d*)?$/
    : /^[+-]?[1-9]\d{0,2}(,\d{3})+(\.\d*)?$/;
  const plain = isGrouped.test(compact) ? compact.replaceAll(groupSign, '') : compact;
  const number = plain.replace(',', '.');
  return /^[+-]?(\d+\.?\d*|\.\d+)$/.test(number) ? Number(number) : undefined;
}

/** Wholly a number, or nothing yet. */
export const isReadable = (value: string | number) =>
  value === '' || typeof value === 'number' || readTypedNumber(value) !== undefined;

/** The number as it is comfortable to change: without marks between the thousands. */
export const writeTypedNumber = (value: string | number) =>
  typeof value === 'number' ? formatNumber(value, { useGrouping: false, maximumFractionDigits: 6 }) : value;
