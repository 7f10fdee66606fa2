import { redirect } from '@sveltejs/kit';
import { regionPath } from '#core/addresses.ts';

/** The settings of whichever company is active. */
export function load({ url }) {
  redirect(307, regionPath(`/company/settings${url.search}`));
}
