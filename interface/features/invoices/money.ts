import { formatAmount, writeMoney } from '#core/format.ts';

/** For a column whose head names the currency of all its rows, if they share one. */
export const writeInColumn = (amount: string, currency: string, headCurrency: string | undefined) =>
  headCurrency ? formatAmount(amount) : writeMoney(amount, currency);
