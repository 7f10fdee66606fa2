import { formatAmount, formatDate, formatNumber, writeMoney } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';

/** What has more to say than a text or a number: an amount of money, a yes or no, a day in a record. */
function formatStructuredValue(value: unknown) {
  if (typeof value === 'boolean') return translate(value ? 'common.yes' : 'common.no');
  if (typeof value !== 'object' || value === null) return '';
  const { date, amount, currency } = value as Record<string, unknown>;
  if (typeof date === 'string') return formatDate(date);
  const isMoney = typeof amount === 'number' && typeof currency === 'string' && formatAmount(amount);
  return isMoney ? writeMoney(amount, currency) : '';
}

const numeric = ['number', 'decimal', 'integer', 'money', 'amount'];

/** A value of a portfolio as people read it: "1.150,00 EUR", "15.06.2027.", "Da". */
export function formatReviewValue(value: unknown, dataType: string, fallback = ''): string {
  if (value === null || value === undefined || value === '') return fallback;
  const structured = formatStructuredValue(value);
  if (structured) return structured;
  if (typeof value === 'object') return JSON.stringify(value);
  const text = String(value as string | number);
  if (dataType === 'date' && /^\d{4}-\d\d-\d\d$/.test(text)) return formatDate(text);
  // The year 1964 has no mark between its thousands.
  return numeric.includes(dataType) && Number.isFinite(Number(text))
    ? formatNumber(Number(text), { useGrouping: 'min2', maximumFractionDigits: 6 })
    : text;
}

/** Whether the words around a value tell more than the value itself. */
export const tellsMore = (quote: string | undefined, value: string) =>
  Boolean(quote) && quote!.replaceAll(/\s/g, ' ') !== value.replaceAll(/\s/g, ' ');
