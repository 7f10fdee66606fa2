import type { CompanyAccess } from '#contract/user.ts';
import { ownPath } from '#core/addresses.ts';

export type EntryTarget =
  | { kind: 'company'; access: CompanyAccess; path?: string }
  | { kind: 'page'; path: string }
  | { kind: 'list' };

/**
 * Where the picker leads without asking: links come first, then the only company there is. Whoever `waits` for a disabled
 * one stays to read that.
 */
export function decideEntry(
  accesses: CompanyAccess[],
  query: Pick<URLSearchParams, 'get'>,
  waits = false
): EntryTarget {
  const read = (key: string) => query.get(key)?.trim() || undefined;
  const find = (id: string | undefined) => accesses.find((access) => String(access.company_id) === id);
  const isManual = query.get('manual') === 'true';

  const notificationCompany = read('notificationCompanyId');
  const notificationTarget = read('notificationTarget');
  if (notificationCompany || notificationTarget) {
    const access = find(notificationCompany);
    return access && notificationTarget?.startsWith('/company/')
      ? { kind: 'company', access, path: notificationTarget }
      : { kind: 'page', path: '/notifications' };
  }

  const onboardingTarget = read('onboardingTarget');
  const onboardingAccess = find(read('onboardingCompanyId'));
  const path = ownPath(onboardingTarget);
  const isRejected = Boolean(onboardingTarget) && !path?.startsWith('/company/');
  if (onboardingAccess && !isRejected) return { kind: 'company', access: onboardingAccess, path };

  const [only] = accesses;
  const wished = wishedPage(query);
  if (isManual || (!only && waits)) return { kind: 'list' };
  if (!only) return { kind: 'page', path: '/onboarding' };
  return accesses.length === 1 ? { kind: 'company', access: only, path: wished } : { kind: 'list' };
}

/** The company page that somebody wanted to open before a company was chosen. */
export function wishedPage(query: Pick<URLSearchParams, 'get'>) {
  const path = ownPath(query.get('target'));
  return path?.startsWith('/company/') ? path : undefined;
}
