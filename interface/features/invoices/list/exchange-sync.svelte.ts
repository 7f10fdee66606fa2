import { startExchangeSync } from '#contract/exchange.ts';
import { Action } from '#core/action.svelte.ts';
import { activeJobStore } from '#core/active-job.svelte.ts';
import { companyStore } from '#core/company-store.svelte.ts';
import { apiClient } from '#core/http.ts';
import { reportError } from '#core/toasts.svelte.ts';
import { isPeriod, type SyncPeriod } from './sync-period.ts';

/** Fetches invoices and statuses from the exchange. The workspace bar follows the job that does it. */
export class ExchangeSync {
  isChoosing = $state(false);
  #period: SyncPeriod = { from_date: '', to_date: '' };

  readonly #action = new Action({
    label: 'invoices.synchronise',
    icon: 'lucide:refresh-cw',
    success: 'invoices.syncStarted',
    failed: 'invoices.syncStartError',
    run: async () => {
      const { job } = await apiClient.call(startExchangeSync, {
        body: { company_id: companyStore.id ?? '', ...this.#period }
      });
      // Without a job nothing was started, whatever the answer's status says.
      if (!job?.id) throw new Error('Job nije kreiran');
      activeJobStore.startJob(job.id);
    }
  });

  get isStarting() {
    return this.#action.isBusy();
  }

  choosePeriod = () => (this.isChoosing = true);

  /** Answers whether it has begun. */
  async start(period: SyncPeriod) {
    if (this.isStarting) return false;
    if (!isPeriod(period)) {
      reportError('Izaberite ispravan period sinhronizacije.');
      return false;
    }
    this.#period = period;
    this.isChoosing = false;
    return this.#action.start();
  }
}
