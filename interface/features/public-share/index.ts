export { default as PublicSharePage } from './PublicSharePage.svelte';
export { followShareLinks } from './links.ts';
