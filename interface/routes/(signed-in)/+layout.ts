import { error, redirect } from '@sveltejs/kit';
import { addresses } from '#core/addresses.ts';
import { checkSession } from '#core/session.svelte.ts';

export async function load({ url }) {
  const session = await checkSession();
  if (session === 'unreachable') error(503, 'errors.noConnection');
  if (session === 'over') redirect(307, addresses.login(url.pathname + url.search));
}
