import { getCompanyLogo } from '#contract/company-settings.ts';
import { CompanyRecord } from './company-record.svelte.ts';
import { statusOf } from './failures.ts';
import { apiClient } from './http.ts';
import { readAsAddress } from './picture-address.ts';

/** What the PDF templates draw at most. */
const printedSide = 640;

/** The company's logo as a data address, for documents that are drawn here; empty where it has none. */
export const companyLogo = new CompanyRecord(async (companyId) => {
  try {
    const picture = await apiClient.call(getCompanyLogo, {
      params: { companyId },
      query: { size: printedSide }
    });
    return await readAsAddress(picture);
  } catch (error) {
    if (statusOf(error) === 404) return '';
    throw error;
  }
}, 'Error fetching the company logo');
