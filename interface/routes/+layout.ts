import { language } from '#core/language.svelte.ts';

export const ssr = false;

export const load = () => language.markPage();
