import { redirect } from '@sveltejs/kit';
import { addresses, withoutRegion } from '#core/addresses.ts';
import { readPersistedKey } from '#platform/persisted-keys.ts';

/** The address that links and mails know; the settings themselves lie over the company's home. */
export function load({ url }) {
  if (!readPersistedKey('company_id'))
    redirect(307, addresses.picker({ target: withoutRegion(url.pathname) + url.search }));
  const [tab, subtab] = ['tab', 'subtab'].map((name) => url.searchParams.get(name));
  redirect(307, addresses.companySettings({ tab, subtab }));
}
