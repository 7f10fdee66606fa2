import { load } from '#core/load.svelte.ts';
import { notificationStore } from '#features/notifications/index.ts';

const followed = new Set<string>();

type Sent = { id: string; version?: number; sales_type?: string; e_invoice_status?: string };

/** The exchange takes up an invoice within seconds: whoever looks at one that was just sent sees it move on. */
export function followExchange(invoices: Sent[]) {
  const underway = invoices
    .filter(
      ({ sales_type: side, e_invoice_status: status = '' }) =>
        side === 'sales' && ['New', 'Sending'].includes(status)
    )
    .map(({ id, version }) => `${id} ${version}`)
    // Where the exchange is slow, nobody asks for ever.
    .filter((state) => !followed.has(state));
  if (underway.length === 0) return;
  for (const state of underway) followed.add(state);
  notificationStore.expectNews();
}

/** While an invoice is looked at, `refresh` runs whenever the exchange or a colleague may have changed it. */
export function followInvoice(invoice: () => Sent, refresh: (signal: AbortSignal) => Promise<unknown>) {
  load(invoice, async (shown) => followExchange([shown]));
  const looksAtOpening = notificationStore.looks;
  load(
    () => notificationStore.looks,
    async (looks, signal) => {
      if (looks > looksAtOpening) await refresh(signal);
    }
  );
}
