export { default as CreateCompanyModal } from './CreateCompanyModal.svelte';
export { fetchBankSourceCapability, lookupBankAccountsInRegistry } from './registers.ts';
