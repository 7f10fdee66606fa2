import { redirect } from '@sveltejs/kit';
import { readPersistedKey } from '#platform/persisted-keys.ts';

/** A company address without its company leads to the one last chosen. */
export function load({ params }) {
  const companyId = readPersistedKey('company_id');
  redirect(307, companyId ? `/${params.region}/company/${companyId}` : '/');
}
