export { default as InventoryPage } from './InventoryPage.svelte';
