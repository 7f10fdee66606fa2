import { getIntlLocale } from '#core/language.svelte.ts';

type Dated = { modified?: number | null; updated_at?: string | null; created_at?: string | null };

const day = { day: '2-digit', month: 'short' } as const;
const time = { hour: '2-digit', minute: '2-digit' } as const;
const formats: Record<string, Intl.DateTimeFormatOptions> = {
  'dd MMM': day,
  'dd MMM yyyy': { ...day, year: 'numeric' },
  'dd MMM yyyy, HH:mm': { ...day, year: 'numeric', ...time },
  'dd.MM.yyyy. HH:mm': { day: '2-digit', month: '2-digit', year: 'numeric', ...time }
};

/** When a record was last changed, for rows that have room for one date only. */
export function recordDateLabel(record: Dated, format = 'dd MMM yyyy', fallback = '-') {
  const seconds = Number(record.modified);
  const date = new Date(seconds > 0 ? seconds * 1000 : record.updated_at || record.created_at || NaN);
  if (Number.isNaN(date.getTime())) return fallback;
  return date.toLocaleString(getIntlLocale(), formats[format] ?? formats['dd MMM yyyy']);
}
