import { writeDay } from '#components/date/written-date.ts';
import type { PlainMessageKey } from '#core/failures.ts';
import { getIntlLocale } from '#core/language.svelte.ts';

type Kind = 'text' | 'money' | 'date';
type LabelKey = Extract<PlainMessageKey, `aiInsights.${string}`>;

const fields: [key: string, label: LabelKey, kind: Kind][] = [
  ['invoice_number', 'aiInsights.invoiceNumber', 'text'],
  ['vendor', 'aiInsights.vendor', 'text'],
  ['buyer', 'aiInsights.buyer', 'text'],
  ['date', 'aiInsights.date', 'date'],
  ['doc_date', 'aiInsights.date', 'date'],
  ['due_date', 'aiInsights.dueDate', 'date'],
  ['payment_reference', 'aiInsights.paymentReference', 'text'],
  ['contract_number', 'aiInsights.contractNumber', 'text'],
  ['net_total', 'aiInsights.netTotal', 'money'],
  ['amount', 'aiInsights.amount', 'money'],
  ['total_value', 'aiInsights.totalValue', 'money']
];

type Extracted = { extracted?: Record<string, unknown>; extracted_data?: Record<string, unknown> };

/** What was read out of a document and is worth knowing before it is opened. */
export function quickInfoFields({ extracted, extracted_data = {} }: Extracted, locale = getIntlLocale()) {
  const overriding = Object.entries(extracted_data).filter(
    ([, value]) => value !== null && value !== undefined && value !== ''
  );
  const values: Record<string, unknown> = { ...extracted, ...Object.fromEntries(overriding) };
  return fields.flatMap(([key, label, kind]) => {
    const value = show(values[key], kind, String((values.currency as string | null) ?? ''), locale);
    return value ? [{ key, label, value, isTotal: key === 'amount' || key === 'total_value' }] : [];
  });
}

function show(value: unknown, kind: Kind, currency: string, locale: string) {
  if (typeof value !== 'string' && typeof value !== 'number') return '';
  const text = String(value).trim();
  if (kind === 'money') {
    if (!text || !Number.isFinite(Number(text))) return '';
    const amount = new Intl.NumberFormat(locale, {
      minimumFractionDigits: 2,
      maximumFractionDigits: 2,
      useGrouping: 'always'
    }).format(Number(text));
    return currency ? `${amount} ${currency.toUpperCase()}` : amount;
  }
  if (kind === 'date') return writeDay(text.slice(0, 10), locale) || text;
  return text;
}
