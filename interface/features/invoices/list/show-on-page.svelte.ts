import { goto } from '$app/navigation';
import { page } from '$app/state';
import { reportFailure } from '#core/failures.ts';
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
  /** What remains of an address that was followed; it asks for nothing new. */
  let rest: string | undefined;
  load(
    () => page.url.search,
    async (search, signal) => {
      const isRest = search === rest;
      rest = undefined;
      if (isRest) return;
      await followAddress(of(), search, signal);
      if (!signal.aborted && new URLSearchParams(search).get('invoiceImport')?.trim()) onimport?.();
      const shortened = signal.aborted ? search : withoutDeeds(search);
      if (shortened === search) return;
      rest = shortened;
      await goto(page.url.pathname + shortened, { replace: true, reset: false });
    }
  );
  $effect(() => {
    const { list } = of();
    return () => list.stop();
  });
}

const followAddress = (invoices: CompanyInvoices, search: string, signal: AbortSignal) =>
  invoices.follow(readInvoiceLink(new URLSearchParams(search)), signal).catch((error: unknown) => {
    if (!signal.aborted) reportFailure(error);
  });

const deeds = ['invoiceId', 'invoice_number', 'invoiceImport'];

/** An invoice is opened once: the reader who reloads the page isn't shown it again. */
function withoutDeeds(search: string) {
  const query = new URLSearchParams(search);
  if (!deeds.some((key) => query.has(key))) return search;
  for (const key of deeds) query.delete(key);
  return query.size > 0 ? `?${query}` : '';
}
