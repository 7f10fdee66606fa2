export { default as McpConsentPage } from './McpConsentPage.svelte';
