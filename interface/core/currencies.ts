import type { Region } from '#contract/shapes.ts';
import { invoiceCurrencies, type InvoiceCurrency } from '#domain/currencies.ts';
import { currentRegion } from './addresses.ts';
import { companyData } from './company-data.ts';
import { translate } from './language.svelte.ts';

export const getCurrencies = () =>
  invoiceCurrencies.map((code) => ({ value: code, label: translate(`currencies.${code}`) }));

type Rules = { region?: Region; allowRsd?: boolean };

/** The currency that an invoice takes for a stored or typed code. */
export function resolveInvoiceCurrency(
  code: string | null | undefined,
  { region = currentRegion(), allowRsd = true }: Rules = {}
): InvoiceCurrency {
  const written = code?.trim().toUpperCase();
  const known = invoiceCurrencies.find((currency) => currency === written);
  if (known === 'RSD' && !allowRsd) return 'EUR';
  return known ?? (region === 'eu' || !allowRsd ? 'EUR' : 'RSD');
}

/** The company's own currency, or that of its region when the company can't be read. */
export async function loadDefaultInvoiceCurrency(rules?: Rules) {
  const company = await companyData.get();
  return resolveInvoiceCurrency(company?.default_currency, rules);
}
