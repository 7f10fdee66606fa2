import { getDeliveryOverview } from '#contract/accountant-delivery.ts';
import { coreApi } from '#core/core-api.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import type { Waiting } from './model.ts';

/** Documents that somebody has to look through before the accountant gets them. */
export async function countWaitingDeliveries(companyId: string, signal: AbortSignal): Promise<Waiting> {
  if (!coreApi.hasPermission('settings-access')) return { count: 0, title: '' };
  const { data } = await apiClient.call(getDeliveryOverview, {
    params: { companyId },
    signal,
    skipErrorReportPrompt: true
  });
  const count = data.counts.needs_review;
  return { count, title: translate('automations.waiting', { values: { count } }) };
}
