import { language } from '#core/language.svelte.ts';

export const ssr = false;

export async function load() {
  await language.start();
}
