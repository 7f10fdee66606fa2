import { listDocumentPings } from '#contract/drive-access.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { receivedNews } from '#features/drive/index.ts';
import type { Waiting } from './model.ts';

/** Documents that colleagues point out, and new ones from other companies. */
export async function countDriveNews(_companyId: string, signal: AbortSignal): Promise<Waiting> {
  const [pinged, received] = await Promise.all([
    apiClient.call(listDocumentPings, { signal }).catch(() => undefined),
    receivedNews.summary()
  ]);
  const pings = pinged?.total ?? 0;
  const documents = received?.new_count ?? 0;
  const title = [
    pings > 0 && translate('drive.documentPings.attentionBadgeTitle', { values: { count: pings } }),
    documents > 0 && translate('drive.receivedShares.newCount', { values: { count: documents } })
  ];
  return { count: pings + documents, title: title.filter(Boolean).join(', ') };
}
