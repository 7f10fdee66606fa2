import { listUserReports } from '#contract/admin-reports.ts';
import { apiClient } from '#core/http.ts';

/** How many reports nobody has resolved yet, for their page and its entry in the navigation. */
class OpenReports {
  count = $state<number>();

  look = async (signal: AbortSignal) => {
    const options = { query: { view: 'open' as const }, signal, skipErrorReportPrompt: true };
    // Nobody is told that this number is missing.
    const answer = await apiClient.call(listUserReports, options).catch(() => undefined);
    if (answer) this.count = answer.open_count;
  };
}
export const openReports = new OpenReports();
