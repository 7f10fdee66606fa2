export { default as Microsoft365SettingsPage } from './Microsoft365SettingsPage.svelte';
