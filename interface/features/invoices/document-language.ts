import { getLanguage } from '#core/language.svelte.ts';

/** Buyers abroad read English, unless the user works in a language that his neighbours share. */
export const usualDocumentLanguage = () =>
  ['de', 'sl'].find((language) => getLanguage().startsWith(language)) ?? 'en';
