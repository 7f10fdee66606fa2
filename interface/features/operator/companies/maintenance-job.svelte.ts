import {
  getMaintenance,
  startMaintenance,
  type MaintenanceJobProgress,
  type MaintenanceKind
} from '#contract/admin-companies.ts';
import { isCancelled, reportFailure } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { reportError, reportSuccess } from '#core/toasts.svelte.ts';
import { outcomeOf } from './maintenance.ts';

const pause = 1000;

/** One of the jobs over all documents of a company. It runs in the service, also where nobody looks at it. */
export class MaintenanceJob {
  /** Of the run that is under way, or of the last one. */
  report = $state.raw<MaintenanceJobProgress | null>();
  isStarting = $state(false);
  readonly isRunning = $derived(this.isStarting || this.report?.done === false);

  readonly kind: MaintenanceKind;
  readonly #params: { companyId: string; kind: MaintenanceKind };
  readonly #ondone: () => unknown;
  readonly #leaving = new AbortController();
  #timer?: ReturnType<typeof setTimeout>;

  constructor(companyId: string, kind: MaintenanceKind, ondone: () => unknown) {
    this.kind = kind;
    this.#params = { companyId, kind };
    this.#ondone = ondone;
    void this.#look(false);
  }

  start = async () => {
    if (this.isRunning) return;
    this.isStarting = true;
    try {
      await apiClient.call(startMaintenance, { params: this.#params });
      this.report = { done: false };
      await this.#look(true);
    } catch (error) {
      reportFailure(error);
    } finally {
      this.isStarting = false;
    }
  };

  leave = () => {
    clearTimeout(this.#timer);
    this.#leaving.abort();
  };

  async #look(wasRunning: boolean) {
    const { signal } = this.#leaving;
    try {
      const { progress } = await apiClient.call(getMaintenance, { params: this.#params, signal });
      this.report = progress;
      if (wasRunning && progress?.done) this.#tellOutcome(progress);
    } catch (error) {
      if (isCancelled(error)) return;
      // The job goes on without us; what stands here is as old as the last answer.
      console.error(error);
    }
    if (this.report?.done === false && !signal.aborted)
      this.#timer = setTimeout(() => void this.#look(true), pause);
  }

  #tellOutcome(report: MaintenanceJobProgress) {
    const { text, fault } = outcomeOf(this.kind, report);
    if (fault) reportError({ text, details: fault });
    else reportSuccess(text);
    this.#ondone();
  }
}
