import { getInventorySettings } from '#contract/biznisoft.ts';
import { companyModulesStore } from '#core/company-modules.svelte.ts';
import { companyStore } from '#core/company-store.svelte.ts';
import { coreApi } from '#core/core-api.ts';
import { apiClient } from '#core/http.ts';
import { readOwn, writeOwn } from '#core/own-storage.ts';

const rememberedName = 'biznisoft-link';

/**
 * Whether the company's stock comes from BizniSoft, so that there is something behind its entry. Until that is known
 * again, the entry stands where it stood last time: nothing moves under the pointer.
 */
class BizniSoftLink {
  isOffered = () => this.#mayAsk && readOwn(rememberedName) === true;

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
    if (!id?.trim()) return;
    const settings = await apiClient
      .call(getInventorySettings, { params: { companyId: id }, signal, skipErrorReportPrompt: true })
      .catch(() => undefined);
    if (signal.aborted || !settings) return;
    writeOwn(rememberedName, settings.provider === 'biznisoft_sql' && settings.has_credential);
  };
}

export const bizniSoftLink = new BizniSoftLink();
