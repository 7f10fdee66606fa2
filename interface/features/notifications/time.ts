import { formatAgo } from '#core/format.ts';
import { cyrillicToLatin } from '#domain/transliteration.ts';

type Moment = {
  occurred_at?: string;
  created_at?: string;
  /** The service's own words for it. */ time_ago?: string;
};

/** "pre 5 minuta", "juče": how long ago a notification came. */
export function formatNotificationTime(notification: Moment, locale = pageLocale()) {
  const moment = notification.occurred_at ?? notification.created_at ?? '';
  if (!Number.isNaN(Date.parse(moment))) return formatAgo(moment, { locale });
  const words = notification.time_ago ?? '';
  return /^sr-latn/i.test(locale) ? cyrillicToLatin(words) : words;
}

const pageLocale = () => document.documentElement.lang || navigator.language || 'en';
