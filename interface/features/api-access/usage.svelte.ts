import {
  getApiUsage,
  listApiUsageDays,
  listApiUsageEndpoints,
  type ApiUsageDay,
  type ApiUsageEndpoint,
  type ApiUsageSummary
} from '#contract/api-keys.ts';
import { apiClient } from '#core/http.ts';

type Period = { from: string; to: string };

/** How the company's keys are used. What fails to load leaves what was shown before. */
export class ApiUsage {
  summary = $state.raw<ApiUsageSummary>();
  /** Missing until the first answer, as are the most frequent calls. */
  daily = $state.raw<ApiUsageDay[]>();
  topEndpoints = $state.raw<ApiUsageEndpoint[]>();

  loadSummary = async (signal: AbortSignal) => {
    this.summary = await apiClient.call(getApiUsage, { signal });
  };

  loadDaily = async (query: Period, signal: AbortSignal) => {
    this.daily = (await apiClient.call(listApiUsageDays, { query, signal })).data;
  };

  loadTopEndpoints = async (query: Period, signal: AbortSignal) => {
    this.topEndpoints = (await apiClient.call(listApiUsageEndpoints, { query, signal })).data;
  };
}
