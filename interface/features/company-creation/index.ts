export { default as CreateCompanyModal } from './CreateCompanyModal.svelte';
