import { redirect } from '@sveltejs/kit';

/** European companies have one list for all that they receive. */
export function load({ params, url }) {
  const section = params.region === 'eu' ? 'strane' : 'domace';
  redirect(307, `/${params.region}/company/${section}/purchases${url.search}`);
}
