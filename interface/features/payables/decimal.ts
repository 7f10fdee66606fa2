import { getIntlLocale } from '#core/language.svelte.ts';

/** An exact decimal text as people write it. It never becomes a number, so no digit gets lost or rounded. */
export function formatApDecimal(value: unknown, locale: string = getIntlLocale(), fewestDigits = 0) {
  const text = (typeof value === 'string' || typeof value === 'number' ? String(value) : '').trim();
  const [, sign = '', whole, fraction = ''] = /^(-?)(\d+)(?:\.(\d+))?$/.exec(text) ?? [];
  if (whole === undefined) return text || '-';
  const parts = new Intl.NumberFormat(locale, { useGrouping: 'always' }).formatToParts(1234.5);
  const partOf = (type: 'group' | 'decimal', usual: string) =>
    parts.find((part) => part.type === type)?.value ?? usual;
  const grouped = whole.replace(/\B(?=(\d{3})+$)/g, partOf('group', ','));
  const digits = fraction.padEnd(fewestDigits, '0');
  return `${sign}${grouped}${digits && partOf('decimal', '.') + digits}`;
}

/** "1.248,30 RSD". */
export const writeApMoney = (amount: string, currency: string) =>
  `${formatApDecimal(amount, undefined, 2)}\u00A0${currency}`;
