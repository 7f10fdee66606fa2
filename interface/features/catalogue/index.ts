export { default as CataloguePage } from './CataloguePage.svelte';
export { default as SellablesManager } from './SellablesManager.svelte';
