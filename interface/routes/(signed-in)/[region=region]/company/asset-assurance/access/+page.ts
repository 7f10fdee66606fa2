import { redirect } from '@sveltejs/kit';

/** Ready-made roles are one of the settings. */
export function load({ params, url }) {
  const query = new URLSearchParams(url.searchParams);
  query.set('section', 'team');
  redirect(307, `/${params.region}/company/asset-assurance/settings?${query}`);
}
