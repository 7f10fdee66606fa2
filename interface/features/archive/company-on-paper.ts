import { coreApi } from '#core/core-api.ts';
import { translate } from '#core/language.svelte.ts';

/** The company as papers for the authorities name it. */
export async function companyOnPaper() {
  const known = await coreApi.getCompanyData();
  const company = known?.name && known.pib ? known : await coreApi.fetchCompanyFresh();
  if (!company) throw new Error(translate('errors.loadingData'));
  return company;
}
