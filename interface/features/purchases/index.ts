export { default as PurchaseInvoiceList } from './PurchaseInvoiceList.svelte';
