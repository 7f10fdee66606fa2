import type { PermissionKey } from '#contract/permissions.ts';
import type { CompanyAccess } from '#contract/user.ts';
import { readPersistedKey, writePersistedKey } from '#platform/persisted-keys.ts';

type PermissionRecord = { company_id: string; permissions: PermissionKey[] };

/** The active company, the user's access to it, and what he may do there. */
class CompanyStore {
  id = $state.raw<string | null>(readPersistedKey('company_id'));
  access = $state.raw<CompanyAccess | null>(readRecord<CompanyAccess>('company'));
  permissions = $state.raw<PermissionRecord | null>(readRecord<PermissionRecord>('permissions'));

  setAccess(access: CompanyAccess | null) {
    this.access = access;
    writePersistedKey('company', access && JSON.stringify(access));
    if (access?.region) writePersistedKey('region', access.region);
  }

  setPermissions(companyId: string, permissions: PermissionKey[]) {
    this.permissions = { company_id: companyId, permissions };
    writePersistedKey('permissions', JSON.stringify(this.permissions));
  }

  clear() {
    this.id = null;
    this.access = null;
    this.permissions = null;
  }
}

export const companyStore = new CompanyStore();

function readRecord<Value>(key: 'company' | 'permissions') {
  try {
    return JSON.parse(readPersistedKey(key) ?? 'null') as Value | null;
  } catch {
    return null;
  }
}
