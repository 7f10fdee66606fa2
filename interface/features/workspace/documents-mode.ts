import { withoutRegion } from '#core/addresses.ts';

/** Pages that only a company in business mode uses. */
const businessOnly = [
  '/company/invoices',
  '/company/domace',
  '/company/strane',
  '/company/otpremnice',
  '/company/otpremnica',
  '/company/prijemnice'
];

/**
 * In documents mode the drive takes the place of the company's home and of the business pages.
 * Answers where an address leads then, or nothing where it stays.
 */
export function documentsModeTarget(pathname: string, companyId: string) {
  const path = withoutRegion(pathname).replace(/\/$/, '');
  const isHome = path === `/company/${companyId}`;
  const isBusiness = businessOnly.some((prefix) => path === prefix || path.startsWith(`${prefix}/`));
  return isHome || isBusiness ? '/company/drive' : undefined;
}
