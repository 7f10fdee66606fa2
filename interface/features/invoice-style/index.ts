export { default as InvoiceSettingsPage } from './InvoiceSettingsPage.svelte';
export { InvoicePdfBlobBuilder, PaperOtpremnica } from './blob-builders.ts';
