export { default as EmailPage } from './EmailPage.svelte';
export { default as EmailRail } from './EmailRail.svelte';
