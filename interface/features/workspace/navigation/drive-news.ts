import { listDocumentPings } from '#contract/drive-access.ts';
import { getReceivedSummary } from '#contract/share-received.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import type { Waiting } from './model.ts';

/** Documents that colleagues point out, and new ones from other companies. */
export async function countDriveNews(companyId: string, signal: AbortSignal): Promise<Waiting> {
  const [pinged, received] = await Promise.allSettled([
    apiClient.call(listDocumentPings, { signal }),
    apiClient.call(getReceivedSummary, { query: { company_id: companyId }, signal })
  ]);
  const pings = pinged.status === 'fulfilled' ? pinged.value.total : 0;
  const documents = received.status === 'fulfilled' ? received.value.new_count : 0;
  const title = [
    pings > 0 && translate('drive.documentPings.attentionBadgeTitle', { values: { count: pings } }),
    documents > 0 && translate('drive.receivedShares.newCount', { values: { count: documents } })
  ];
  return { count: pings + documents, title: title.filter(Boolean).join(', ') };
}
