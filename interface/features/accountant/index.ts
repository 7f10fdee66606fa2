export { default as AccountantCenter } from './delivery/AccountantCenter.svelte';
