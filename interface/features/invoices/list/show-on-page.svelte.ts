import { goto } from '$app/navigation';
import { page } from '$app/state';
import { appEventBus } from '#core/app-events.svelte.ts';
import { reportFailure } from '#core/failures.ts';
import { load } from '#core/load.svelte.ts';
import { invoiceRefetchStore } from '../refetch.svelte.ts';
import { readInvoiceLink } from './query.ts';
import type { CompanyInvoices } from './store.svelte.ts';

/** Ties a list of invoices to the page that shows it: to its address, and to news from elsewhere. */
export function showOnPage(of: () => CompanyInvoices) {
  /** A synchronisation that has just ended may have brought news. */
  const finishedJob = $derived(appEventBus.last.event === 'job:finished' ? appEventBus.last : undefined);
  load(
    () => ({ list: of().list, changed: invoiceRefetchStore.current.timestamp, finishedJob }),
    ({ list }) => list.load()
  );
  load(
    () => page.url.search,
    (search, signal) => followAddress(of(), search, signal)
  );
  $effect(() => {
    const { list } = of();
    return () => list.stop();
  });
}

/** What an address asks for happens once: the reader who reloads the page isn't shown the invoice again. */
async function followAddress(invoices: CompanyInvoices, search: string, signal: AbortSignal) {
  const query = new URLSearchParams(search);
  await invoices.follow(readInvoiceLink(query), signal).catch((error: unknown) => {
    if (!signal.aborted) reportFailure(error);
  });
  if (signal.aborted || !(query.has('invoiceId') || query.has('invoice_number'))) return;
  query.delete('invoiceId');
  query.delete('invoice_number');
  const rest = query.size > 0 ? `?${query}` : '';
  await goto(page.url.pathname + rest, { replace: true, reset: false });
}
