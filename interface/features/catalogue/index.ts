export { articleCalls, readArticle, type ArticleToSave } from './calls.ts';
export { default as CataloguePage } from './CataloguePage.svelte';
export { default as SellablesManager } from './SellablesManager.svelte';
export { isForeignRate } from './sellable-form.ts';
