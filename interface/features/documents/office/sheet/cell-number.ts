import { readTypedNumber } from '#core/typed-number.ts';

/**
 * A number that has a point or a comma, with the format that it is written in. Others are left to the library, which
 * also reads dates, and keeps long account numbers as text.
 */
export function readCellNumber(text: string): { value: number; pattern?: string } | undefined {
  const [, digits = '', percent] = /^([+-]?(?:\d*[.,])+\d*)\s?(%)?$/.exec(text.trim()) ?? [];
  const value = readTypedNumber(digits);
  if (value === undefined) return;
  const isWhole = Number.isInteger(value);
  if (percent) return { value: Number((value / 100).toPrecision(15)), pattern: isWhole ? '0%' : '0.00%' };
  const isGrouped = Math.abs(value) >= 1000 && !digits.includes(String(Math.trunc(Math.abs(value))));
  return { value, ...(isGrouped && { pattern: isWhole ? '#,##0' : '#,##0.00' }) };
}
