import { redirect } from '@sveltejs/kit';

/** European companies write foreign invoices only, and keep templates of those. */
export function load({ params, url }) {
  const section = params.region === 'eu' ? 'strane' : 'domace';
  redirect(307, `/${params.region}/company/${section}/templates${url.search}`);
}
