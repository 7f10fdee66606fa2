import { error, redirect } from '@sveltejs/kit';
import { addresses } from '#core/addresses.ts';
import { language } from '#core/language.svelte.ts';
import { checkSession } from '#core/session.svelte.ts';

export async function load({ url }) {
  const [session] = await Promise.all([checkSession(), language.openWorkspace()]);
  if (session === 'unreachable') error(503, 'errors.noConnection');
  if (session === 'over') redirect(307, addresses.login(url.pathname + url.search));
}
