export { default as BuyerPicker } from './buyer-picker/BuyerPicker.svelte';
export type { BuyerEnrichment, KnownBuyer, TypedBuyer } from './buyer-picker/buyers.ts';
export type { RegisterBuyer } from './registers/company-register.ts';
export { PartnerSearch } from './buyer-picker/partner-search.svelte.ts';
export { rememberedBuyers } from './buyer-picker/remembered-buyers.svelte.ts';
export { default as PartnersManager } from './register/PartnersManager.svelte';
export { default as PartnersPage } from './register/PartnersPage.svelte';
export { comparedFields, compareWithRegistry } from './registers/comparison.ts';
