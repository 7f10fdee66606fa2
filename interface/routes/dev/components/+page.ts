import { error } from '@sveltejs/kit';

/** For developers and the automatic checks only; a user's browser finds no such page. */
export function load() {
  if (!import.meta.env.DEV && !navigator.webdriver) error(404, 'Not found');
}
