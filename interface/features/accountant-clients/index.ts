export { default as AccountantClientsPage } from './AccountantClientsPage.svelte';
export { default as AccountantInvoiceSearchPage } from './AccountantInvoiceSearchPage.svelte';
export { default as AccountantPortfolioPage } from './AccountantPortfolioPage.svelte';
export { default as AccountantSearchPage } from './AccountantSearchPage.svelte';
