import type { CompanyData } from '#contract/company.ts';
import {
  changeFirstSteps,
  getFirstSteps,
  type FirstSteps,
  type FirstStepsProgress
} from '#contract/first-steps.ts';
import { failureText, isCancelled } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';

const example: FirstSteps = {
  goal: 'eotpremnice',
  role: 'both',
  company_id: null,
  company_name: '',
  region: null,
  phone: '',
  configuration_done: false,
  active: false
};

/** How far the user has come; a failed request keeps the step and can be repeated. */
export class Guide {
  record = $state.raw<FirstSteps>();
  busy = $state(false);
  error = $state<string>();
  #isPreview = false;
  #last: () => Promise<unknown> = async () => {};

  async open(isPreview: boolean, signal: AbortSignal) {
    this.#isPreview = isPreview;
    if (isPreview) this.record = example;
    else await this.#ask(() => apiClient.call(getFirstSteps, { signal }));
  }

  /** Goes on once it is saved, be it by a retry. A preview keeps everything to itself. */
  async save(progress: FirstStepsProgress, goOn: () => unknown) {
    if (!this.#isPreview) return this.#ask(() => apiClient.call(changeFirstSteps, { body: progress }), goOn);
    this.record = { ...example, ...this.record, ...progress };
    await goOn();
  }

  retry() {
    return this.#last();
  }

  /** The new company is all that the next step needs, so nothing is loaded that could fail. */
  takeCompany({ id, name, region }: CompanyData) {
    if (this.record) this.record = { ...this.record, company_id: id, company_name: name, region };
  }

  async #ask(request: () => Promise<FirstSteps>, goOn?: () => unknown) {
    this.#last = () => this.#ask(request, goOn);
    this.busy = true;
    this.error = undefined;
    try {
      this.record = await request();
    } catch (error) {
      if (!isCancelled(error)) this.error = failureText(error);
      return;
    } finally {
      this.busy = false;
    }
    await goOn?.();
  }
}
