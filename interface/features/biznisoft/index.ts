export { default as BizniSoftIntegrationPage } from './BizniSoftIntegrationPage.svelte';
export { default as BiznisoftModal } from './BiznisoftModal.svelte';
