export { loadAdviceViewer } from './load-viewer.ts';
export { default as AdviceListPage } from './list/AdviceListPage.svelte';
export { default as DespatchAdviceEditor } from './form/DespatchAdviceEditor.svelte';
export { default as PaperDespatchEditor } from './paper/PaperDespatchEditor.svelte';
export { default as DespatchAdviceDetailPage } from './DespatchAdviceDetailPage.svelte';
export { statusText } from './status.ts';
