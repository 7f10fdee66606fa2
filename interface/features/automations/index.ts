export { default as AutomationsPage } from './AutomationsPage.svelte';
