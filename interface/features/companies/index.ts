export { default as CompanyPickerPage } from './CompanyPickerPage.svelte';
