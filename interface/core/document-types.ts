import { listDocumentTypes } from '#contract/company.ts';
import { CompanyRecord } from './company-record.svelte.ts';
import { apiClient } from './http.ts';

/** The company's document types by the name of their group. */
export const docTypesStore = new CompanyRecord(async (companyId) => {
  const types = await apiClient.call(listDocumentTypes, { params: { companyId } });
  return Map.groupBy(types, ({ label }) => label);
}, 'Error fetching document types');
