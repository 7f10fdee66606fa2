import { redirect } from '@sveltejs/kit';
import { addresses, withoutRegion } from '#core/addresses.ts';
import { readPersistedKey } from '#platform/persisted-keys.ts';

/** The address that links and mails know; the settings themselves lie over the company's home. */
export function load({ url, params }) {
  if (!readPersistedKey('company_id'))
    redirect(307, addresses.picker({ target: withoutRegion(url.pathname) + url.search }));
  // Automations were settings once.
  if (url.searchParams.get('tab') === 'automation') redirect(307, `/${params.region}/company/workflows`);
  const [tab, subtab] = ['tab', 'subtab'].map((name) => url.searchParams.get(name));
  redirect(307, addresses.companySettings({ tab, subtab }));
}
