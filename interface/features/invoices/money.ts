import { formatAmount } from '#core/format.ts';

/** "1.248.300,00 RSD": invoices name a currency by its code, as the exchange does. */
export const writeMoney = (amount: string, currency: string) =>
  `${formatAmount(amount)}\u00A0${currency || 'RSD'}`;

/** For a column whose head names the currency of all its rows, if they share one. */
export const writeInColumn = (amount: string, currency: string, headCurrency: string | undefined) =>
  headCurrency ? formatAmount(amount) : writeMoney(amount, currency);
