import type { Notification } from '#contract/notifications.ts';
import { getReceivedSummary, type ReceivedSharesSummary } from '#contract/share-received.ts';
import { coreApi } from '#core/core-api.ts';
import { apiClient } from '#core/http.ts';
import { listDocumentPings } from '#features/notifications/index.ts';

/** Documents of a company on which colleagues want the user's eye, and those that other companies have sent. */
export class DocumentsForMe {
  pings = $state.raw<Notification[]>([]);
  unreadPings = $state(0);
  received = $state.raw<ReceivedSharesSummary>();
  loading = $state(false);

  async load(companyId: string | null, signal: AbortSignal) {
    if (!companyId) return;
    this.loading = true;
    try {
      const [pings, received] = await Promise.all([
        listDocumentPings(companyId),
        // Received documents belong to the archive's family of rights.
        coreApi.hasPermission('archive-document')
          ? apiClient.call(getReceivedSummary, { query: { company_id: companyId }, signal })
          : undefined
      ]);
      if (signal.aborted) return;
      this.pings = pings.notifications;
      this.unreadPings = pings.total;
      this.received = received;
    } finally {
      if (!signal.aborted) this.loading = false;
    }
  }
}
