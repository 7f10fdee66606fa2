import { ServerList } from '#components/table/server-list.svelte.ts';
import type { Period } from '#components/table/period.ts';
import type { Answer } from '#contract/endpoint.ts';
import { trackAdvances, type TrackedAdvance } from '#contract/invoices.ts';
import { companyStore } from '#core/company-store.svelte.ts';
import { apiClient } from '#core/http.ts';
import { openReference } from '../viewer/open-reference.ts';

export type AdvanceState = TrackedAdvance['state'];
type Filters = { state?: AdvanceState; period: Period };

const noFilters: Filters = { period: { from: '', to: '' } };

/** The advances that buyers have paid, and what has become of them. */
export class AdvanceTracking {
  searchText = $state('');
  filters = $state.raw(noFilters);
  /** Beside the rows: sums, counts and how far everything is confirmed. */
  overview = $state.raw<Omit<Answer<typeof trackAdvances>, 'data'>>();
  /** What the rows were found by. */
  #shown = noFilters;

  readonly list = new ServerList<TrackedAdvance>({
    failures: { FORBIDDEN: 'advanceTracking.denied' },
    load: async ({ page, perPage, search }, signal) => {
      const { filters } = this;
      const { state, period } = filters;
      const answer = await apiClient.call(trackAdvances, {
        params: { companyId: companyStore.id ?? '' },
        query: {
          state,
          search: search || undefined,
          date_from: period.from || undefined,
          date_to: period.to || undefined,
          page,
          per_page: perPage
        },
        signal
      });
      this.overview = answer;
      this.#shown = filters;
      return { rows: answer.data, total: answer.total_items };
    }
  });

  /** An invoice is on its way into its panel; a second one waits for it. */
  isOpening = $state(false);

  open = async (id: string) => {
    if (this.isOpening) return;
    this.isOpening = true;
    await openReference({ id });
    this.isOpening = false;
  };

  get isNarrowed() {
    const { state, period } = this.filters;
    return Boolean(state || period.from || period.to || this.list.query.search);
  }

  async narrow(change: Partial<Filters>) {
    this.filters = { ...this.filters, ...change };
    await this.list.restart();
    // The old rows stay, and the filters must not say otherwise.
    if (this.list.hasFailed && this.list.rows.length > 0) this.filters = this.#shown;
  }

  clear = () => {
    this.searchText = '';
    this.filters = noFilters;
    return this.list.restart({ search: '' });
  };
}
