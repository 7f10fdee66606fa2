import { getIntlLocale } from '#core/language.svelte.ts';

/** An amount with its currency, however odd that is. */
export function formatSpendingAmount(value: number | string | null | undefined, currency?: string | null) {
  if (value === null || value === undefined) return '-';
  const code = currency || 'RSD';
  const number = Number(value) || 0;
  const decimals = { minimumFractionDigits: 2, useGrouping: 'always' } as const;
  try {
    return new Intl.NumberFormat(getIntlLocale(), {
      style: 'currency',
      currency: code,
      currencyDisplay: 'code',
      ...decimals,
      maximumFractionDigits: 2
    }).format(number);
  } catch {
    return `${new Intl.NumberFormat(getIntlLocale(), { ...decimals, maximumFractionDigits: 3 }).format(number)} ${code}`;
  }
}
