/*
 * Puts a delivery schedule into the user's language, one text for each type, with weekly as the
 * case that remains.
 */
import type { DeliverySchedule } from '#contract/accountant-delivery.ts';
import { getIntlLocale, translate } from '#core/language.svelte.ts';

/** As people read a week; 0 is Sunday. */
export const weekdays = [1, 2, 3, 4, 5, 6, 0] as const;

/**
 * Weekday 0 falls on that Sunday, 3 on Wednesday the fourth. Date and format both use UTC, so no
 * local time zone shifts the day.
 */
export const shortWeekday = (weekday: number) =>
  // The first of September 2024 was a Sunday.
  new Intl.DateTimeFormat(getIntlLocale(), { weekday: 'short', timeZone: 'UTC' })
    .format(Date.UTC(2024, 8, 1 + weekday))
    .replace('.', '');

export const writeHour = (hour: number) => `${String(hour).padStart(2, '0')}:00`;

export function describeSchedule({ type, weekdays: chosen, day_of_month: day, hour }: DeliverySchedule) {
  const time = writeHour(hour);
  if (type === 'instant') return translate('accountantCenter.schedule.instant');
  if (type === 'daily') return translate('accountantCenter.scheduleDaily', { values: { time } });
  if (type === 'monthly') return translate('accountantDelivery.previewMonthly', { values: { day, time } });
  // Filtering the fixed week keeps its order: chosen days 0, 3, 1 are told as 1, 3, 0.
  const days = weekdays
    .filter((weekday) => chosen.includes(weekday))
    .map((weekday) => translate(`accountantDelivery.weekday${weekday}`))
    .join(', ');
  const text = translate('accountantCenter.scheduleWeekly', { values: { days, time } });
  return text.charAt(0).toLocaleUpperCase() + text.slice(1);
}
