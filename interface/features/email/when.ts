import { formatDate, formatTime, localDay } from '#core/format.ts';
import { getIntlLocale } from '#core/language.svelte.ts';

/** As short as a list has room for: the time of today, "yesterday", the day, and its year once that has passed. */
export function shortTime(moment: string, now = new Date()) {
  const at = new Date(moment);
  const day = localDay(at);
  if (day === localDay(now)) return formatTime(at);
  const yesterday = new Date(now);
  yesterday.setDate(now.getDate() - 1);
  const locale = getIntlLocale();
  if (day === localDay(yesterday))
    return new Intl.RelativeTimeFormat(locale, { numeric: 'auto' }).format(-1, 'day');
  if (at.getFullYear() !== now.getFullYear()) return formatDate(at);
  return new Intl.DateTimeFormat(locale, { day: '2-digit', month: '2-digit' }).format(at);
}
