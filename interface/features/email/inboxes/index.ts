export { default as InboxSettings } from './InboxSettings.svelte';
export { default as InboxSetupModal } from './InboxSetupModal.svelte';
