export { default as AppLayout } from './AppLayout.svelte';
export { default as PageShell } from './PageShell.svelte';
export { default as PageActions } from './PageActions.svelte';
export { default as AccountMenu } from './AccountMenu.svelte';
export { newDocuments, newInvoicePath } from './new-documents.ts';
export { hasDrive } from './navigation/registry.ts';
