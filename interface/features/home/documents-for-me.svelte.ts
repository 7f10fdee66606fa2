import { listNotifications, type Notification } from '#contract/notifications.ts';
import { apiClient } from '#core/http.ts';
import { listDocumentPings } from '#features/notifications/index.ts';

/** Documents of a company on which colleagues want the user's eye, and those that other companies have sent. */
export class DocumentsForMe {
  pings = $state.raw<Notification[]>([]);
  unreadPings = $state(0);
  received = $state.raw<Notification[]>([]);
  receivedCount = $state(0);
  loading = $state(false);

  async load(companyId: string | null, signal: AbortSignal) {
    if (!companyId) return;
    this.loading = true;
    try {
      const query = {
        company_id: companyId,
        notification_type: 'received_document_shared',
        unread_only: true
      };
      const [pings, received] = await Promise.all([
        listDocumentPings(companyId),
        apiClient.call(listNotifications, { query: { ...query, limit: 5 }, signal })
      ]);
      if (signal.aborted) return;
      this.pings = pings.notifications;
      this.unreadPings = pings.total;
      this.received = received.notifications;
      this.receivedCount = received.total_groups;
    } finally {
      if (!signal.aborted) this.loading = false;
    }
  }
}
