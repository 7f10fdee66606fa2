import { formatAmount, formatMoney } from '#core/format.ts';
import { getIntlLocale } from '#core/language.svelte.ts';

/** Books leave out what is nothing. Without a currency the number stands alone. */
export function writeAmount(amount: string | number | null | undefined, currency: string) {
  const value = amount || 0;
  return (currency && formatMoney({ amount: value, currency })) || formatAmount(value);
}

/** "5. mar 2024." for 2024-03-05; other forms of a date stay as the books have them. */
export function writeStatementDay(day: string | null | undefined) {
  const parts = (day ?? '').split('-').map(Number);
  const [year, month, date] = parts;
  if (parts.length !== 3 || !parts.every(Number.isFinite)) return day ?? '';
  return new Intl.DateTimeFormat(getIntlLocale(), { dateStyle: 'medium' }).format(
    new Date(year!, month! - 1, date)
  );
}
