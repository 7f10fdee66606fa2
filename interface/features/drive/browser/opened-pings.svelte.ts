import { companyStore } from '#core/company-store.svelte.ts';
import { load } from '#core/load.svelte.ts';
import { documentPanels } from '#features/documents/index.ts';
import {
  consumeDocumentPing,
  normalizeDocumentPing,
  notificationStore
} from '#features/notifications/index.ts';
import { documentPingStore } from '../store/pings.svelte.ts';

/** Who opens a file sees who has pointed it out to him and why; that ping is seen then. */
export function followOpenedPings() {
  load(
    () => ({ panel: documentPanels.active, companyId: companyStore.id ?? '' }),
    async ({ panel, companyId }, signal) => {
      const nodeId = String(panel?.item.id ?? '');
      if (!panel || !nodeId || !['drive', 'document'].includes(panel.type)) return;
      try {
        // It may have come just now.
        if (documentPingStore.companyId !== companyId || !documentPingStore.summaryOf(nodeId)) {
          await documentPingStore.loadUnread({ companyId, signal });
        }
        if (signal.aborted) return;
        const summary = documentPingStore.summaryOf(nodeId);
        const ping = consumeDocumentPing(nodeId, companyId) ?? (summary && normalizeDocumentPing(summary));
        if (!ping) return;
        documentPanels.setPingContext(ping, panel.id);
        await documentPingStore.markSeen(nodeId);
        void notificationStore.reload();
      } catch (error) {
        // The file is open all the same, and the ping stays for the next time.
        if (!signal.aborted) console.error('The pings of a document were not marked as seen', error);
      }
    }
  );
}
