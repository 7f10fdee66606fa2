/** The viewer comes with the first receipt that it shows. */
export const loadReceiptViewer = () =>
  import('./FiscalReceiptViewer.svelte').then((module) => module.default);
