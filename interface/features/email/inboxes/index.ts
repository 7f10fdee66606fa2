export { default as InboxSettings } from './InboxSettings.svelte';
export { default as MemberInboxes } from './MemberInboxes.svelte';
