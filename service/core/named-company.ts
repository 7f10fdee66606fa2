import { findCompanyAccess, type CompanyAccess } from './access.ts';
import type { Call } from './handle.ts';
import { forbidden } from './refusal.ts';

type CompanyCall = Pick<Call, 'db' | 'now' | 'actedFor'> & {
  caller: Parameters<typeof findCompanyAccess>[1];
  company: CompanyAccess;
};

/**
 * The company that a call's body names, itself or by a record. The user's page may have gone on to another company
 * since he opened the form, so the header's company says nothing about this one.
 */
export function namedCompany(
  { db, now, caller, company, actedFor }: CompanyCall,
  companyId: string
): CompanyAccess {
  if (companyId === company.id) return company;
  const access = findCompanyAccess(db, caller, companyId, now);
  if (!access) throw forbidden();
  if (caller.kind === 'person') actedFor(caller.user.id, companyId);
  return access;
}
