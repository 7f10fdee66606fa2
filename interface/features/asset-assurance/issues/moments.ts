import { localDay } from '#core/format.ts';

/** A local day and time, such as 2024-05-01T09:30, as the moment that it is; "" stays "". */
export const toMoment = (local: string) => (local ? new Date(local).toISOString() : '');

/** What a field for day and time shows of a moment. */
export function toLocal(moment: string | null) {
  if (!moment) return '';
  const date = new Date(moment);
  const time = [date.getHours(), date.getMinutes()].map((part) => String(part).padStart(2, '0'));
  return `${localDay(date)}T${time.join(':')}`;
}
