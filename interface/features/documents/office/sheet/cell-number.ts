import { getLanguage } from '#core/language.svelte.ts';
import { readTypedNumber } from '#core/typed-number.ts';

type CellNumber = { value: number; pattern?: string };

/**
 * A number that has a point or a comma, with the format that it is written in. Others are left to the library, which
 * also reads whole dates, and keeps long account numbers as text.
 */
export function readCellNumber(text: string, dates: DateSystem = 'date1900'): CellNumber | undefined {
  const day = readDayOfYear(text, dates);
  if (day) return day;
  const [, digits = '', percent] = /^([+-]?(?:\d*[.,])+\d*)\s?(%)?$/.exec(text.trim()) ?? [];
  const value = readTypedNumber(digits);
  if (value === undefined) return;
  const isWhole = Number.isInteger(value);
  if (percent) return { value: Number((value / 100).toPrecision(15)), pattern: isWhole ? '0%' : '0.00%' };
  const isGrouped = Math.abs(value) >= 1000 && !digits.includes(String(Math.trunc(Math.abs(value))));
  return { value, ...(isGrouped && { pattern: isWhole ? '#,##0' : '#,##0.00' }) };
}

/** From which days workbooks count. */
const firstDays = { date1900: Date.UTC(1899, 11, 30), date1904: Date.UTC(1904, 0, 1) };
type DateSystem = keyof typeof firstDays;
const dayLength = 24 * 60 * 60 * 1000;

/** The library takes the first figure for the month where the year is missing, but only English whole dates begin so. */
function readDayOfYear(text: string, dates: DateSystem): CellNumber | undefined {
  const [, day, sign, month] = /^(\d{1,2})([/-])(\d{1,2})$/.exec(text.trim()) ?? [];
  if (!day || getLanguage() === 'en') return;
  const date = new Date(Date.UTC(new Date().getFullYear(), Number(month) - 1, Number(day)));
  if (date.getUTCDate() !== Number(day) || date.getUTCMonth() !== Number(month) - 1) return;
  return { value: (date.getTime() - firstDays[dates]) / dayLength, pattern: `d${sign}m` };
}
