export { default as InboxSettings } from './InboxSettings.svelte';
