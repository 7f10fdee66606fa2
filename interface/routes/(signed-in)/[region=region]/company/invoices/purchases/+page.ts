import { redirect } from '@sveltejs/kit';

export function load({ params, url }) {
  redirect(307, `/${params.region}/company/domace/purchases${url.search}`);
}
