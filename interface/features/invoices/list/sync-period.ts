import { endOfMonth, parseDate, startOfMonth } from '@internationalized/date';

/** Days as 2025-05-28, both of them within the period. */
export type SyncPeriod = { from_date: string; to_date: string };

export const syncPresets = ['lastWeek', 'thisMonth', 'lastMonth', 'lastQuarter'] as const;
export type SyncPreset = (typeof syncPresets)[number];

export function periodOf(preset: SyncPreset, today: string): SyncPeriod {
  const day = parseDate(today);
  const lastMonth = day.subtract({ months: 1 });
  const [from, to] = {
    lastWeek: [day.subtract({ days: 6 }), day],
    thisMonth: [startOfMonth(day), day],
    lastMonth: [startOfMonth(lastMonth), endOfMonth(lastMonth)],
    lastQuarter: [day.subtract({ months: 3 }), day]
  }[preset] as [typeof day, typeof day];
  return { from_date: from.toString(), to_date: to.toString() };
}

/** A single day is a period as well. */
export const isPeriod = ({ from_date: from, to_date: to }: SyncPeriod) => Boolean(from && to) && from <= to;
