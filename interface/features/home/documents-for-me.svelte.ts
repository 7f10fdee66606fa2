import type { Notification } from '#contract/notifications.ts';
import type { ReceivedSharesSummary } from '#contract/share-received.ts';
import { receivedNews } from '#features/drive/index.ts';
import { listDocumentPings } from '#features/notifications/index.ts';

/** Documents of a company on which colleagues want the user's eye, and those that other companies have sent. */
export class DocumentsForMe {
  pings = $state.raw<Notification[]>([]);
  unreadPings = $state(0);
  received = $state.raw<ReceivedSharesSummary | null>(null);
  loading = $state(false);

  async load(companyId: string | null, signal: AbortSignal) {
    if (!companyId) return;
    this.loading = true;
    try {
      const [pings, received] = await Promise.all([listDocumentPings(companyId), receivedNews.summary()]);
      if (signal.aborted) return;
      this.pings = pings.notifications;
      this.unreadPings = pings.total;
      this.received = received;
    } finally {
      if (!signal.aborted) this.loading = false;
    }
  }
}
