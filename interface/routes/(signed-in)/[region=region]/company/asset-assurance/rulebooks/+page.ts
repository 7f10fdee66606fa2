import { redirect } from '@sveltejs/kit';

/** What must exist is one of the settings. */
export function load({ params, url }) {
  const query = new URLSearchParams(url.searchParams);
  query.set('section', 'requirements');
  redirect(307, `/${params.region}/company/asset-assurance/settings?${query}`);
}
