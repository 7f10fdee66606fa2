import { load } from '#core/load.svelte.ts';
import { documentPanels, type ViewerProps } from '#features/documents/index.ts';
import { notificationStore } from '#features/notifications/index.ts';
import type { PanelInvoice } from './panel-invoice.ts';
import type { InvoiceViewerStore } from './store.svelte.ts';

/** While it is looked at, an invoice follows the exchange and the colleagues. */
export function keepCurrent(of: () => { panel: ViewerProps['state']; viewer: InvoiceViewerStore }) {
  const looksAtOpening = notificationStore.looks;
  load(
    () => notificationStore.looks,
    async (looks, signal) => {
      const { panel, viewer } = of();
      if (looks > looksAtOpening && documentPanels.active?.id === panel.id) {
        await viewer.refresh(panel.item as PanelInvoice, signal);
      }
    }
  );
}
