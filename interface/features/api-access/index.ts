export { default as ApiKeysPanel } from './ApiKeysPanel.svelte';
export { default as WebhooksPanel } from './WebhooksPanel.svelte';
export { default as ApiUsagePanel } from './ApiUsagePanel.svelte';
