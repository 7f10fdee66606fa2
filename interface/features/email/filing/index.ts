export { default as SmartInboxPage } from './SmartInboxPage.svelte';
