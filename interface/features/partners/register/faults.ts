import type { PartnerFault, PartnerRules } from '#domain/partner-check.ts';
import { translate } from '#core/language.svelte.ts';

export type DescribedFault = { field: Field; text: string };
type Field = 'firm_name' | 'pib' | 'mb' | 'jmbg' | 'address' | 'city' | 'zip';

/** Where a form is wrong, and what the user reads. Identifiers of domestic partners are named in Serbian everywhere. */
export function describeFault(fault: PartnerFault, rules: PartnerRules): DescribedFault {
  switch (fault) {
    case 'firm_name_required':
      return { field: 'firm_name', text: translate('partners.firmNameRequired') };
    case 'jmbg_required':
      return { field: 'jmbg', text: 'Morate uneti JMBG' };
    case 'jmbg_length':
      return { field: 'jmbg', text: 'JMBG mora imati tačno 13 cifara' };
    case 'jmbg_digits':
      return { field: 'jmbg', text: 'JMBG mora sadržati samo cifre' };
    case 'pib_required':
      return {
        field: 'pib',
        text: translate(rules === 'rs' ? 'partners.pibRequired' : 'partners.vatIdRequiredEu')
      };
    case 'pib_length':
      return { field: 'pib', text: 'PIB mora imati 9 ili 12 cifara' };
    case 'vat_id_invalid':
      return { field: 'pib', text: translate('partners.vatIdInvalidEu') };
    case 'mb_required':
      return { field: 'mb', text: translate('partners.mbRequired') };
    case 'address_required':
      return { field: 'address', text: translate('partners.addressRequired') };
    case 'city_required':
      return { field: 'city', text: translate('partners.cityRequired') };
    case 'zip_required':
      return { field: 'zip', text: translate('partners.zipRequired') };
  }
}
