import { ServerList } from '#components/table/server-list.svelte.ts';
import type { Period } from '#components/table/period.ts';
import type { Answer } from '#contract/endpoint.ts';
import { trackAdvances, type TrackedAdvance } from '#contract/invoices.ts';
import { apiClient } from '#core/http.ts';
import { openReference } from '../viewer/open-reference.ts';

export type AdvanceState = TrackedAdvance['state'];
type Filters = { state?: AdvanceState; period: Period };

/** The advances that buyers have paid, and what has become of them. */
export class AdvanceTracking {
  /** Beside the rows: sums, counts and how far everything is confirmed. */
  overview = $state.raw<Omit<Answer<typeof trackAdvances>, 'data'>>();

  readonly list = new ServerList<TrackedAdvance, Filters>({
    name: 'advances',
    noFilters: { period: { from: '', to: '' } },
    failures: { FORBIDDEN: 'advanceTracking.denied' },
    load: async ({ page, perPage, search, filters: { state, period } }, signal) => {
      const answer = await apiClient.call(trackAdvances, {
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
}
