// The viewers come with the first document that they show, and without the lists and forms of this feature.

export const loadInvoiceViewer = () =>
  import('./viewer/InvoiceViewer.svelte').then((module) => module.default);
export const loadDraftInvoiceViewer = () =>
  import('./drafts/DraftInvoiceViewer.svelte').then((module) => module.default);
