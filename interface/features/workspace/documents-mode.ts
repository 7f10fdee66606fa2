import { withoutRegion } from '#core/addresses.ts';
import { isAssetAssuranceHome } from '#core/company-home.ts';
import { coreApi } from '#core/core-api.ts';
import { usableModules } from '#core/enter-company.ts';
import { workspaceModeStore } from '#core/workspace-mode.svelte.ts';

/** Pages that only a company in business mode uses. */
const businessOnly = [
  '/company/invoices',
  '/company/domace',
  '/company/strane',
  '/company/otpremnice',
  '/company/otpremnica',
  '/company/prijemnice'
];

/** Whether the user works with this company's documents alone. */
export const isDocumentsMode = (companyId: string) =>
  workspaceModeStore.current === 'documents' &&
  !isAssetAssuranceHome(companyId, usableModules(), coreApi.getActiveCompanyType());

/**
 * In documents mode the drive takes the place of the company's home and of the business pages.
 * Answers where an address leads then, or nothing where it stays.
 */
export function documentsModeTarget(pathname: string, companyId: string) {
  const path = withoutRegion(pathname).replace(/\/$/, '');
  const isHome = path === '/company' || path === `/company/${companyId}`;
  const isBusiness = businessOnly.some((prefix) => path === prefix || path.startsWith(`${prefix}/`));
  return isHome || isBusiness ? '/company/drive' : undefined;
}
