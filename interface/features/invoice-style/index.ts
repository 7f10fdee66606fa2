export { default as InvoiceStylePanel } from './InvoiceStylePanel.svelte';
export { default as NumberingEditor } from './numbering/NumberingEditor.svelte';
export { InvoicePdfBlobBuilder, PaperOtpremnica } from './blob-builders.ts';
