import { getWorkspaceSummary, type WorkspaceSummary } from '#contract/workspace.ts';
import { apiClient } from '#core/http.ts';

/** The company's room for files and its quick actions; a reload keeps what is shown. */
export class WorkspaceSummaryStore {
  storage = $state.raw<WorkspaceSummary['storage']>();
  actions = $state.raw<WorkspaceSummary['quick_actions']>([]);
  loading = $state(false);
  loaded = $state(false);

  async load(companyId: string | null, signal?: AbortSignal) {
    if (!companyId) return;
    this.loading = true;
    try {
      const summary = await apiClient.call(getWorkspaceSummary, { params: { companyId }, signal });
      this.storage = summary.storage;
      this.actions = summary.quick_actions;
      this.loaded = true;
    } catch (error) {
      // The bar itself says that its actions are missing and offers to try again.
      if (!signal?.aborted) console.error('Failed to load the workspace bar', error);
    } finally {
      // The next load is under way already when this one was given up.
      if (!signal?.aborted) this.loading = false;
    }
  }
}
