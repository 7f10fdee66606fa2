import { goto } from '$app/navigation';
import { listCompanyAccess, type CompanyAccess } from '#contract/user.ts';
import { regionPath } from './addresses.ts';
import { companyHomeRoute } from './company-home.ts';
import { companyModulesStore } from './company-modules.svelte.ts';
import { companyStore } from './company-store.svelte.ts';
import { coreApi } from './core-api.ts';
import { apiClient } from './http.ts';
import { workspaceModeStore } from './workspace-mode.svelte.ts';

/** Who may not see a company's properties starts as in one without them. */
export const usableModules = () =>
  coreApi.hasPermission('asset-assurance-read') ? companyModulesStore.snapshot : null;

/** Makes a company the active one and opens a page of it, its home where none is named. */
export async function enterCompany(access: CompanyAccess, target?: string, { replaceState = false } = {}) {
  storeAccess(access);
  void coreApi.setCompanyID(access.company_id);
  // Its modules say on which page it opens. Without an answer that is the one which every company has.
  if (!target) await companyModulesStore.load(access.company_id).catch(() => {});
  // Meanwhile the user has chosen another one.
  if (companyStore.id !== access.company_id) return false;
  const home = companyHomeRoute(
    access.company_id,
    usableModules(),
    access.company_type,
    workspaceModeStore.current
  );
  await goto(regionPath(target ?? home), { replace: replaceState });
  return true;
}

/**
 * Establishes what the user may do in a company. A record stored for it spares the request. The signal ends it for
 * whoever goes on to another company: a late answer must not put this one's name and rights in the other's place.
 */
export async function hydrateCompanyAccess(companyId: string, signal?: AbortSignal): Promise<boolean> {
  const stored = coreApi.getCompany();
  if (stored?.company_id === companyId && Array.isArray(stored.permissions)) {
    storePermissions(stored);
    return true;
  }
  try {
    return await renewCompanyAccess(companyId, signal);
  } catch (error) {
    if (!signal?.aborted) console.error('Failed to hydrate active company access', error);
    return false;
  }
}

/** His role may have changed since the record was stored. Answers whether he still works in the company. */
export async function renewCompanyAccess(companyId: string, signal?: AbortSignal) {
  const { accesses } = await apiClient.call(listCompanyAccess, { signal });
  const access = accesses.find((entry) => String(entry.company_id) === String(companyId));
  if (access) storeAccess(access);
  return Boolean(access);
}

function storeAccess(access: CompanyAccess) {
  coreApi.setCompany(access);
  storePermissions(access);
}

/** Operators may do all where they work, and as support staff what they were let in for: the service tells which. */
const storePermissions = ({ company_id: companyId, permissions }: CompanyAccess) =>
  coreApi.setPermissions(companyId, Array.isArray(permissions) ? permissions : []);
