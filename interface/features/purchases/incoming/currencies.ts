import { formatAmount, writeMoney } from '#core/format.ts';
import { getIntlLocale } from '#core/language.svelte.ts';
import { invoiceCurrencies } from '#domain/currencies.ts';

/** Suppliers write in more currencies than the company itself does. */
const others = ['PLN', 'CZK', 'SEK', 'NOK', 'DKK', 'TRY', 'CNY', 'JPY', 'INR'];
const foreign = [...invoiceCurrencies, ...others].filter((code) => code !== 'RSD');

/** With the one that was read, whatever it is. */
export function currencyOptions(read: string) {
  const names = new Intl.DisplayNames(getIntlLocale(), { type: 'currency', fallback: 'code' });
  const codes = /^[A-Z]{3}$/.test(read) ? new Set([...foreign, read]) : foreign;
  return [...codes].map((code) => ({ value: code, label: `${code} – ${names.of(code)}` }));
}

/** Until a currency is chosen, the amount stands alone. */
export const moneyIn = (amount: string | number, currency: string) =>
  currency ? writeMoney(amount, currency) : formatAmount(amount);
