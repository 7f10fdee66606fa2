import { endOfMonth, parseDate, startOfMonth, type CalendarDate } from '@internationalized/date';
import type { PlainMessageKey } from '#core/failures.ts';
import { localDay } from '#core/format.ts';

/** The first day, and the first one after the period. */
export type DayRange = { from: string; to: string };

export const fiscalPeriods = [
  { value: 'this_month', label: 'fiscal.periodThisMonth' },
  { value: 'last_month', label: 'fiscal.periodLastMonth' },
  { value: 'this_quarter', label: 'fiscal.periodThisQuarter' },
  { value: 'last_quarter', label: 'fiscal.periodLastQuarter' },
  { value: 'this_year', label: 'fiscal.periodThisYear' },
  { value: 'all_time', label: 'fiscal.periodAllTime' }
] as const satisfies { value: string; label: PlainMessageKey }[];
export type FiscalPeriodKey = (typeof fiscalPeriods)[number]['value'];

/** One of the periods above, or any month: "2026-04". */
export type FiscalPeriod = FiscalPeriodKey | (string & {});

export function fiscalPeriodRange(period: FiscalPeriod, today = localDay()): DayRange {
  const month = startOfMonth(parseDate(today));
  const quarter = month.subtract({ months: (month.month - 1) % 3 });
  const lasting = (from: CalendarDate, months: number) => ({
    from: from.toString(),
    to: from.add({ months }).toString()
  });
  if (/^\d{4}-\d{2}$/.test(period)) return lasting(parseDate(`${period}-01`), 1);
  switch (period) {
    case 'last_month':
      return lasting(month.subtract({ months: 1 }), 1);
    case 'this_quarter':
      return lasting(quarter, 3);
    case 'last_quarter':
      return lasting(quarter.subtract({ months: 3 }), 3);
    case 'this_year':
      return lasting(month.set({ month: 1 }), 12);
    case 'all_time':
      return { from: '1970-01-01', to: '2100-01-01' };
    default:
      return lasting(month, 1);
  }
}

/** The month beside a period: before its first, or after its last one. */
export function monthBeside(period: FiscalPeriod, direction: -1 | 1, today = localDay()): FiscalPeriod {
  const { from, to } = fiscalPeriodRange(period, today);
  const month = direction < 0 ? parseDate(from).subtract({ months: 1 }) : parseDate(to);
  const name = month.toString().slice(0, 7);
  return name === today.slice(0, 7) ? 'this_month' : name;
}

/** Nothing is bought in the months to come. */
export const isLatest = (period: FiscalPeriod, today = localDay()) =>
  fiscalPeriodRange(period, today).to > today;

/** Whether a period is one month, which then is named. */
export const isMonth = (period: FiscalPeriod, today = localDay()) => {
  const { from, to } = fiscalPeriodRange(period, today);
  return endOfMonth(parseDate(from)).add({ days: 1 }).toString() === to;
};
