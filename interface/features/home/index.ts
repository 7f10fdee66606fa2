export { default as ControlCenterPage } from './ControlCenterPage.svelte';
export { askForHome } from './ask-early.ts';
