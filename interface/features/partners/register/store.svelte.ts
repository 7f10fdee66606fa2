import { deletePartner, listPartners, type Partner } from '#contract/partners.ts';
import { notifySettingsChanged } from '#core/app-events.svelte.ts';
import { CompanyList } from '#core/company-list.svelte.ts';
import { reportFailedDeed } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';

/** The partners of the active company. */
export class PartnersRegister extends CompanyList<Partner> {
  constructor() {
    super(
      (companyId, signal) => apiClient.call(listPartners, { params: { companyId }, signal }),
      'errors.loadingPartners'
    );
  }

  async remove(partner: Partner) {
    try {
      await apiClient.call(deletePartner, {
        body: { company_id: partner.company_id, partner_id: partner.id }
      });
    } catch (error) {
      reportFailedDeed('errors.deletingPartner', error);
      return;
    }
    reportSuccess('success.partnerDeleted');
    this.drop(partner);
    notifySettingsChanged('partners');
  }
}
