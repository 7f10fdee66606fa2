import { startAutomaticSync, exchangeSyncJob } from '#contract/exchange.ts';
import { getControlCenter, type ControlCenterData } from '#contract/home.ts';
import { Action } from '#core/action.svelte.ts';
import { activeJobStore } from '#core/active-job.svelte.ts';
import { companyStore } from '#core/company-store.svelte.ts';
import { statusOf } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { takeEarlyAnswer } from './ask-early.ts';

/** A service that lacks a part of the answer has nothing to say there. */
function readControlCenter(answer: Partial<ControlCenterData> | null | undefined): ControlCenterData {
  return {
    setup: { missing_count: 0, steps: [], ...answer?.setup },
    actions: { total: 0, groups: [], ...answer?.actions },
    changes: { items: [], ...answer?.changes },
    sync: answer?.sync ?? null,
    statistics: answer?.statistics ?? [],
    storage: answer?.storage ?? { used_bytes: 0, limit_bytes: 0 },
    quick_actions: answer?.quick_actions ?? []
  };
}

/** What a company's home knows, and the synchronisation that it can start. */
export class ControlCenter {
  /** Missing until the company's first answer; a reload keeps what is shown. */
  data = $state.raw<ControlCenterData>();
  hasFailed = $state(false);
  /** Support staff see of a company what they were let in for, and the home may not be among that. */
  isClosed = $state(false);
  /** Goes up whenever the home should be loaded again. */
  reloads = $state(0);
  #companyId = '';

  readonly sync = new Action({
    label: 'dashboard.controlCenter.quickActions.sync.label',
    icon: 'lucide:refresh-cw',
    success: 'dashboard.controlCenter.sync.started',
    failed: 'dashboard.controlCenter.sync.startError',
    refreshes: () => (this.reloads += 1),
    run: async () => {
      const { job } = await apiClient.call(startAutomaticSync, {
        body: { company_id: companyStore.id ?? '' }
      });
      if (job?.id) activeJobStore.startJob(job.id, exchangeSyncJob);
    }
  });

  async load(companyId: string | null, signal: AbortSignal) {
    if (!companyId) return;
    if (companyId !== this.#companyId) this.data = undefined;
    this.#companyId = companyId;
    this.hasFailed = false;
    this.isClosed = false;
    try {
      const answer = await (takeEarlyAnswer(companyId) ??
        apiClient.call(getControlCenter, { params: { companyId }, signal }));
      signal.throwIfAborted();
      this.data = readControlCenter(answer);
      this.#followRunningSync();
    } catch (error) {
      // An early answer comes even when the user has gone on to another company.
      if (signal.aborted) return;
      this.isClosed = statusOf(error) === 403;
      this.hasFailed = !this.isClosed;
      if (this.hasFailed) throw error;
      this.data = undefined;
    }
  }

  /** Also one that was started in another window or before a reload: the home waits to hear of its end. */
  #followRunningSync() {
    const { sync } = this.data ?? {};
    if (!sync || sync.finished_at || activeJobStore.getActiveJobId() === sync.job_id) return;
    activeJobStore.startJob(sync.job_id, exchangeSyncJob);
  }
}
