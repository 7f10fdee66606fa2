import { getCompanyData } from '#contract/company.ts';
import { CompanyRecord } from './company-record.svelte.ts';
import { apiClient } from './http.ts';

export const companyData = new CompanyRecord(
  (companyId) => apiClient.call(getCompanyData, { params: { companyId } }),
  'Error fetching company data'
);
