import { parseDate, startOfMonth } from '@internationalized/date';
import { localDay } from '#core/format.ts';

/** How many months a period has; the current one is its last. */
export const spendingPeriods = [
  { value: '1', label: 'features.spending.lastMonth' },
  { value: '3', label: 'features.spending.last3Months' },
  { value: '6', label: 'features.spending.last6Months' },
  { value: '12', label: 'features.spending.lastYear' }
] as const;
export type SpendingPeriod = (typeof spendingPeriods)[number]['value'];

/** The last day isn't in it, as it is the first of the next month. */
export function periodDays(period: SpendingPeriod, today = localDay()) {
  const month = startOfMonth(parseDate(today));
  return {
    date_from: month.subtract({ months: Number(period) - 1 }).toString(),
    date_to: month.add({ months: 1 }).toString()
  };
}

/** Its months as "2026-05", also those in which nothing was spent. */
export function monthsOf(period: SpendingPeriod, today = localDay()) {
  const first = parseDate(periodDays(period, today).date_from);
  return Array.from({ length: Number(period) }, (_, index) =>
    first.add({ months: index }).toString().slice(0, 7)
  );
}
