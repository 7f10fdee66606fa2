import { error } from '@sveltejs/kit';

/** A mistyped address inside a company keeps the company's navigation. */
export function load() {
  error(404, 'errors.pageNotFound');
}
