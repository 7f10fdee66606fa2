/*
 * Lists the periods that analytics can cover and turns a chosen one into days.
 */
import type { PlainMessageKey } from '#core/failures.ts';

export type AnalyticsPeriod = '7d' | '30d' | '90d';

export const periods: { value: AnalyticsPeriod; label: PlainMessageKey; days: number }[] = [
  { value: '7d', label: 'admin.period7d', days: 7 },
  { value: '30d', label: 'admin.period30d', days: 30 },
  { value: '90d', label: 'admin.period90d', days: 90 }
];

/**
 * Takes any string: "90d" gives 90, an unknown one such as "1y" gives 30.
 */
export const daysOf = (period: string) => periods.find(({ value }) => value === period)?.days ?? 30;
