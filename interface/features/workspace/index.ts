export { default as AppLayout } from './AppLayout.svelte';
export { default as CompanyErrorPage } from './CompanyErrorPage.svelte';
