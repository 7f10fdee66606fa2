import { redirect } from '@sveltejs/kit';
import { regionPath } from '#core/addresses.ts';
import { readPersistedKey } from '#platform/persisted-keys.ts';

/** Company addresses written without their region, as links in mails and notifications are. */
export function load({ params, url }) {
  if (params.rest) redirect(307, regionPath(url.pathname + url.search));
  const companyId = readPersistedKey('company_id');
  redirect(307, companyId ? regionPath(`/company/${companyId}`) : '/');
}
