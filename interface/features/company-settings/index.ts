export { default as CompanySettingsView } from './CompanySettingsView.svelte';
export { default as SettingsRail } from './SettingsRail.svelte';
