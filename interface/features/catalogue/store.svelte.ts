import { deleteSellable, listSellables, type Sellable } from '#contract/sellables.ts';
import { notifySettingsChanged } from '#core/app-events.svelte.ts';
import { CompanyList } from '#core/company-list.svelte.ts';
import { reportFailedDeed } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';

/** What the active company sells. */
export class Catalogue extends CompanyList<Sellable> {
  constructor() {
    super(
      (companyId, signal) => apiClient.call(listSellables, { params: { companyId }, signal }),
      'errors.loadingSellables'
    );
  }

  async remove(article: Sellable) {
    try {
      await apiClient.call(deleteSellable, {
        body: { company_id: article.company_id, item_id: article.id }
      });
    } catch (error) {
      reportFailedDeed('errors.deletingSellable', error);
      return;
    }
    reportSuccess('success.sellableDeleted');
    this.drop(article);
    notifySettingsChanged('sellables');
  }
}
