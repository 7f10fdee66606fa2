import { localDay } from '#core/format.ts';

/** Reads "1.234,56 eur": the mark that stands last divides the decimals. */
export function parseAmountWithCurrency(text: string) {
  const [, number = '', currency = ''] = /^([\d.,\s]*\d[\d.,\s]*?)\s*([a-z]{3})$/i.exec(text.trim()) ?? [];
  const amount = number ? Number(withDecimalPoint(number).replaceAll(/\s/g, '')) : NaN;
  return Number.isFinite(amount) ? { amount, currency: currency.toUpperCase() } : undefined;
}

function withDecimalPoint(number: string) {
  if (!number.includes('.')) return number.replace(',', '.');
  return number.lastIndexOf(',') > number.lastIndexOf('.')
    ? number.replaceAll('.', '').replace(',', '.')
    : number.replaceAll(',', '');
}

/** The day that a date's text names, as 2025-05-28. */
export function normalizeIsoDate(text: string | null | undefined) {
  if (!text) return undefined;
  if (/^\d{4}-\d\d-\d\d/.test(text)) return text.slice(0, 10);
  const [, day, month, year] = /^(\d\d)\.(\d\d)\.(\d{4})$/.exec(text) ?? [];
  if (year) return `${year}-${month}-${day}`;
  const date = new Date(text);
  return Number.isNaN(date.getTime()) ? undefined : localDay(date);
}
