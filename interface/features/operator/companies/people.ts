/*
 * Fetches what an operator sees about people: who gets into a company and its roles, the devices
 * they use, and accounts found by a search. Every function hands the caller's signal to its
 * requests and lets failures through to the caller.
 */
import { adminRoles, listCompanyDevices, listCompanyPeople } from '#contract/admin-companies.ts';
import { listAdminUsers } from '#contract/admin-users.ts';
import { apiClient } from '#core/http.ts';
import type { Party } from '../access/access.svelte.ts';

/** Who gets into a company, and the roles that there are. */
export async function loadPeople(companyId: string, signal: AbortSignal) {
  const options = { params: { companyId }, signal };
  const [{ items: people }, answer] = await Promise.all([
    apiClient.call(listCompanyPeople, options),
    apiClient.call(adminRoles.list, options)
  ]);
  return {
    people,
    roles: answer.roles,
    customRolesEnabled: answer.custom_roles_enabled,
    customRolesReadOnly: answer.custom_roles_read_only
  };
}

/** By person: from which devices he works, and when he was here last. */
export async function loadDevices(companyId: string, signal: AbortSignal) {
  const { items } = await apiClient.call(listCompanyDevices, { params: { companyId }, signal });
  // Keyed by user, so that a person's devices are found without a search; of two items for one
  // user the later would win.
  return new Map(items.map((item) => [item.user_id, item]));
}

export async function findPeople(text: string, signal: AbortSignal): Promise<Party[]> {
  // An empty text asks without a search term, and 20 is the page size.
  const query = { search: text || undefined, state: 'enabled' as const, per_page: 20 };
  const { items } = await apiClient.call(listAdminUsers, { query, signal });
  return items.map(({ id, username, first_name: first, last_name: last }) => ({
    id,
    name: [first, last].filter(Boolean).join(' ') || username,
    hint: username
  }));
}
