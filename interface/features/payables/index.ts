export { default as AccountsPayableApprovalsPage } from './AccountsPayableApprovalsPage.svelte';
export { default as AccountsPayableCasePage } from './AccountsPayableCasePage.svelte';
export { default as AccountsPayableEvidencePage } from './AccountsPayableEvidencePage.svelte';
export { default as AccountsPayableExceptionPage } from './AccountsPayableExceptionPage.svelte';
export { default as AccountsPayableExceptionsPage } from './AccountsPayableExceptionsPage.svelte';
export { default as AccountsPayableQueuePage } from './AccountsPayableQueuePage.svelte';
