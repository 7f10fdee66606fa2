import { redirect } from '@sveltejs/kit';
import { notificationsPath } from '#core/account-paths.ts';

/** Notifications belong to the account: there is one page for those of all companies. */
export function load() {
  redirect(307, notificationsPath);
}
