export { loadDraftInvoiceViewer, loadInvoiceViewer } from './load-viewer.ts';
export { default as SalesInvoiceList } from './list/SalesInvoiceList.svelte';
export { default as DomesticInvoiceCreate } from './domestic-form/DomesticInvoiceCreate.svelte';
export { default as DomesticInvoiceEdit } from './domestic-form/DomesticInvoiceEdit.svelte';
export { readInvoiceType } from './domestic-form/form-record.ts';
export { default as AdvancesPage } from './advances/AdvancesPage.svelte';
export { default as DespatchStatusBadge } from './list/DespatchStatusBadge.svelte';
export { default as EInvoiceCommentBadge } from './list/EInvoiceCommentBadge.svelte';
export { isDraft, prepareForLists } from './viewer/panel-invoice.ts';
export { default as ForeignInvoiceCreate } from './foreign-form/ForeignInvoiceCreate.svelte';
export { default as ForeignInvoiceEdit } from './foreign-form/ForeignInvoiceEdit.svelte';
export { default as InvoiceTemplatesList } from './templates/InvoiceTemplatesList.svelte';

// What other lists of invoices are made of.
export { default as DocumentListActionsMenu } from './list/DocumentListActionsMenu.svelte';
export { default as InvoiceTable } from './list/InvoiceTable.svelte';
export { default as AmountRange } from './list/AmountRange.svelte';
export { default as InvoiceStatus } from './InvoiceStatus.svelte';
export { default as InvoiceTypeTabs } from './list/InvoiceTypeTabs.svelte';
export { default as NewInvoiceMenu } from './list/NewInvoiceMenu.svelte';
export { default as SefSyncPeriodModal } from './list/SefSyncPeriodModal.svelte';
export { default as SyncModal } from './list/SyncModal.svelte';
export { ExchangeSync } from './list/exchange-sync.svelte.ts';
export { filterQuery, noFilters, pageQuery, type InvoiceFilters, type InvoiceScope } from './list/query.ts';
export { showOnPage } from './list/show-on-page.svelte.ts';
export { CompanyInvoices, openInvoice } from './list/store.svelte.ts';
export { decideAction, type Decision } from './decide.ts';
export { downloadSignedInvoice } from './download-signed-invoice.ts';
export { openReference } from './viewer/open-reference.ts';
export { invoiceRefetchStore } from './refetch.svelte.ts';

// What other forms and viewers are made of.
export { default as BuyerPlace } from './BuyerPlace.svelte';
export { default as ChosenBuyer } from './ChosenBuyer.svelte';
export { default as FieldGrid } from './FieldGrid.svelte';
export { default as FormSection } from './FormSection.svelte';
export { onIssueKey } from './issue-key.ts';
export { parseContents } from './viewer/contents.ts';
export { default as Reference } from './list/Reference.svelte';
export { statusLabel } from './status-label.ts';
export { refreshInvoice } from './viewer/store.svelte.ts';
