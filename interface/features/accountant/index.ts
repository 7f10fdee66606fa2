export { default as AccountantCenter } from './delivery/AccountantCenter.svelte';
export { openFile } from './open-document.ts';
