import { amountWidth } from '../amount-width.ts';

const cellPadding = 20;

/** The width of a column of amounts in an `EntryTable`: it holds the longest one. */
export const amountColumn = (leastWidth: number, amounts: string[]) =>
  `${Math.max(leastWidth, ...amounts.map((amount) => amountWidth(amount) + cellPadding))}px`;
