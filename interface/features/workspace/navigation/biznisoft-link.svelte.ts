import { getInventorySettings } from '#contract/biznisoft.ts';
import { companyModulesStore } from '#core/company-modules.svelte.ts';
import { companyStore } from '#core/company-store.svelte.ts';
import { coreApi } from '#core/core-api.ts';
import { apiClient } from '#core/http.ts';

/** Whether the company's stock comes from BizniSoft, so that there is something behind its entry. */
class BizniSoftLink {
  #isThere = $state(false);

  isOffered = () => this.#isThere;

  readonly #mayAsk = $derived(
    coreApi.hasPermission('settings-access') || coreApi.hasPermission('integrations-manage')
  );
  readonly #isConnected = $derived(companyModulesStore.isConnectedTo('biznisoft'));
  /** The company in which that is the question; asked anew once it is connected. */
  readonly askedCompany = $derived({
    id: this.#mayAsk ? companyStore.id : null,
    isConnected: this.#isConnected
  });

  look = async ({ id }: { id: string | null }, signal: AbortSignal) => {
    if (!id?.trim()) return void (this.#isThere = false);
    const settings = await apiClient
      .call(getInventorySettings, { params: { companyId: id }, signal, skipErrorReportPrompt: true })
      .catch(() => undefined);
    if (signal.aborted) return;
    this.#isThere = settings?.provider === 'biznisoft_sql' && settings.has_credential;
  };
}

export const bizniSoftLink = new BizniSoftLink();
