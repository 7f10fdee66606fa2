import { redirect } from '@sveltejs/kit';

/** Who of the support staff may look at a portfolio is one of its settings. */
export function load({ params }) {
  const query = new URLSearchParams({ portfolio: params.portfolioId, section: 'support' });
  redirect(307, `/${params.region}/company/asset-assurance/settings?${query}`);
}
