import { currentRegion } from '#core/addresses.ts';
import { companyModulesStore } from '#core/company-modules.svelte.ts';
import { companyStore } from '#core/company-store.svelte.ts';
import { isDocumentsMode } from '../documents-mode.ts';

/** What decides on the entries that the user sees in the active company. */
export const navigationContext = () => ({
  region: companyStore.access?.region ?? currentRegion(),
  modules: companyModulesStore.lastKnown(),
  permissionState: companyStore.permissions,
  companyId: companyStore.id,
  families: companyStore.access?.families,
  isAccountant: companyStore.access?.company_type === 'accountant_client',
  isDocumentsMode: isDocumentsMode(companyStore.id ?? '')
});
