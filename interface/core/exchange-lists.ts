import { getExchangeLists } from '#contract/reference.ts';
import { CompanyRecord } from './company-record.svelte.ts';
import { apiClient } from './http.ts';

/** Units and exemption reasons of the e-invoice exchange. */
export const exchangeLists = new CompanyRecord(
  (companyId) => apiClient.call(getExchangeLists, { params: { companyId } }),
  'Error fetching the lists of the exchange'
);

/** The exchange's lists come in several spellings; this takes the first field that says something. */
export function firstText(record: object, ...names: string[]) {
  for (const name of names) {
    const text = String((record as Record<string, unknown>)[name] ?? '').trim();
    if (text) return text;
  }
  return '';
}
