import { redirect } from '@sveltejs/kit';

/** European companies write foreign invoices only, so that is the list they mean. */
export function load({ params, url }) {
  const section = params.region === 'eu' ? 'strane' : 'domace';
  redirect(307, `/${params.region}/company/${section}/invoices${url.search}`);
}
