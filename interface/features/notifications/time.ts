import { cyrillicToLatin } from '#domain/transliteration.ts';

const units: [Intl.RelativeTimeFormatUnit, number][] = [
  ['year', 31_536_000],
  ['month', 2_592_000],
  ['day', 86_400],
  ['hour', 3600],
  ['minute', 60],
  ['second', 1]
];

type Moment = {
  occurred_at?: string;
  created_at?: string;
  /** The service's own words for it. */ time_ago?: string;
};

/** "pre 5 minuta", "juče": how long ago a notification came. */
export function formatNotificationTime(notification: Moment, locale = pageLocale()) {
  const moment = Date.parse(notification.occurred_at ?? notification.created_at ?? '');
  if (Number.isNaN(moment)) {
    const words = notification.time_ago ?? '';
    return /^sr-latn/i.test(locale) ? cyrillicToLatin(words) : words;
  }
  const seconds = Math.round((moment - Date.now()) / 1000);
  const [unit, size] = units.find(([, length]) => Math.abs(seconds) >= length) ?? ['second', 1];
  try {
    return new Intl.RelativeTimeFormat(locale, { numeric: 'auto' }).format(Math.round(seconds / size), unit);
  } catch {
    return new Date(moment).toLocaleString();
  }
}

const pageLocale = () => document.documentElement.lang || navigator.language || 'en';
