import { reportFailure } from '#core/failures.ts';
import { followAddress } from '#core/follow-address.svelte.ts';
import { load } from '#core/load.svelte.ts';
import { notificationStore } from '#features/notifications/index.ts';
import { followExchange } from '../follow-exchange.ts';
import { invoiceRefetchStore } from '../refetch.svelte.ts';
import { readInvoiceLink } from './query.ts';
import type { CompanyInvoices } from './store.svelte.ts';

/**
 * Ties a list of invoices to the page that shows it: to its address, and to news from elsewhere. `onimport` is for a
 * list into which documents are imported, when the address asks for that.
 */
export function showOnPage(of: () => CompanyInvoices, onimport?: () => void) {
  load(
    () => ({ list: of().list, changed: invoiceRefetchStore.current.timestamp }),
    ({ list }) => list.load()
  );
  // The exchange moves invoices on while the page is open.
  load(
    () => notificationStore.looks,
    () => of().list.refresh()
  );
  load(
    () => of().list.rows,
    async (rows) => followExchange(rows)
  );
  followAddress(['invoiceId', 'invoice_number', 'invoiceImport'], async (asked, signal) => {
    await of()
      .follow(readInvoiceLink(asked), signal)
      .catch((error: unknown) => void (signal.aborted || reportFailure(error)));
    if (!signal.aborted && asked.get('invoiceImport')?.trim()) onimport?.();
  });
  $effect(() => {
    const { list } = of();
    return () => list.stop();
  });
}
