export { default as SapBusinessOnePage } from './SapBusinessOnePage.svelte';
