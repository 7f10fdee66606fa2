export { default as PeppolPage } from './PeppolPage.svelte';
