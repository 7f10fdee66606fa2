import { documentPanels, type ViewerProps } from '#features/documents/index.ts';
import { followInvoice } from '../follow-exchange.ts';
import type { PanelInvoice } from './panel-invoice.ts';
import type { InvoiceViewerStore } from './store.svelte.ts';

/** The panel that the user looks at follows the exchange and the colleagues. */
export function keepCurrent(of: () => { panel: ViewerProps['state']; viewer: InvoiceViewerStore }) {
  followInvoice(
    () => of().panel.item as PanelInvoice,
    async (signal) => {
      const { panel, viewer } = of();
      if (documentPanels.active?.id === panel.id) await viewer.refresh(panel.item as PanelInvoice, signal);
    }
  );
}
