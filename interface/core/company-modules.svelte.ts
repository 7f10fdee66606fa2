import {
  getModules,
  type IntegrationProvider,
  type IntegrationStatus,
  type Modules
} from '#contract/company.ts';
import type { Region } from '#contract/shapes.ts';
import { companyStore } from './company-store.svelte.ts';
import { apiClient } from './http.ts';
import { readOwn, writeOwn } from './own-storage.ts';

type Snapshot = {
  _companyId: string;
  region: Region;
  modules: Modules;
  integrations: IntegrationStatus[];
};

const rememberedName = 'modules';

/** Which parts of the system the active company uses. Null until the first answer: then nothing hides for modules. */
class CompanyModules {
  snapshot = $state.raw<Snapshot | null>(null);
  #askedFor = '';

  /** The modules of this company, or null while the snapshot is still another's. */
  of(companyId: string | null) {
    return this.snapshot && this.snapshot._companyId === String(companyId) ? this.snapshot.modules : null;
  }

  /** Those of the active company as they were when it was last open, until they are asked for anew. */
  lastKnown = () => this.of(companyStore.id) ?? (readOwn(rememberedName) as Modules | null);

  /** Whether the active company is connected to an outside system, such as "sef", the state's e-invoice exchange. */
  isConnectedTo = (provider: IntegrationProvider) =>
    this.of(companyStore.id) !== null &&
    this.snapshot!.integrations.some((integration) => integration.provider === provider);

  applySnapshot(
    companyId: string,
    region: Region,
    modules: Modules,
    integrations: Snapshot['integrations'] = []
  ) {
    this.snapshot = { _companyId: String(companyId), region, modules, integrations };
  }

  /** By the time of the answer the user may have gone on to another company. */
  async load(companyId: string, signal?: AbortSignal) {
    this.#askedFor = companyId;
    const { region, modules, integrations } = await apiClient.call(getModules, {
      params: { companyId },
      signal
    });
    if (this.#askedFor !== companyId) return;
    this.applySnapshot(companyId, region, modules, integrations);
    if (companyStore.id === companyId) writeOwn(rememberedName, modules);
  }

  /** For who has changed a connection: it stays changed, whether or not the settings and the navigation can show that. */
  refresh = async () => {
    if (companyStore.id) await this.load(companyStore.id).catch(console.error);
  };
}

export const companyModulesStore = new CompanyModules();
