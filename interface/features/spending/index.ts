export { default as SpendingInsightsPage } from './SpendingInsightsPage.svelte';
