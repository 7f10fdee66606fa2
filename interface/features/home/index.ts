export { default as ControlCenterPage } from './ControlCenterPage.svelte';
