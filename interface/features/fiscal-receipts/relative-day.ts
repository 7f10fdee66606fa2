import { parseDate } from '@internationalized/date';
import { localDay } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';

/** "za 5 dana": how far a day lies from today, by the calendar. */
export function relativeDay(day: string, today = localDay()) {
  const days = parseDate(day).compare(parseDate(today));
  if (days === 0) return translate('warranty.relToday');
  if (days === 1) return translate('warranty.relTomorrow');
  if (days === -1) return translate('warranty.relYesterday');
  return translate(days > 0 ? 'warranty.relInDays' : 'warranty.relAgoDays', {
    values: { n: Math.abs(days) }
  });
}
