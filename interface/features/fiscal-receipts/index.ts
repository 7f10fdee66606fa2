export { default as ExpenseTabs } from './ExpenseTabs.svelte';
export { default as FiscalReceiptsPage } from './FiscalReceiptsPage.svelte';
export { default as WarrantiesPage } from './WarrantiesPage.svelte';
export { loadReceiptViewer } from './load-viewer.ts';
export { default as FiscalModal } from './FiscalModal.svelte';
