import { error } from '@sveltejs/kit';
import { language } from '#core/language.svelte.ts';

/** For developers and the automatic checks only; a user's browser finds no such page. */
export async function load() {
  if (!import.meta.env.DEV && !navigator.webdriver) error(404, 'Not found');
  await language.openWorkspace();
}
