import { formatDate } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';

/** "pre 12 minuta", and from a day on the date. */
export function elapsedTime(timestamp: string | null | undefined, now = Date.now()) {
  const moment = Date.parse(timestamp ?? '');
  if (!timestamp || Number.isNaN(moment)) return '';
  const minutes = Math.max(0, Math.round((now - moment) / 60_000));
  if (minutes < 1) return translate('dashboard.controlCenter.time.justNow');
  if (minutes < 60)
    return translate('dashboard.controlCenter.time.minutesAgo', { values: { count: minutes } });
  const hours = Math.round(minutes / 60);
  if (hours < 24) return translate('dashboard.controlCenter.time.hoursAgo', { values: { count: hours } });
  return formatDate(timestamp);
}
