import { redirect } from '@sveltejs/kit';

/** Until there is a drive, documents mode and links to files lead to the company's home. */
export function load({ params }) {
  redirect(307, `/${params.region}/company`);
}
