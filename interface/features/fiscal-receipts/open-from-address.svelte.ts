import { goto } from '$app/navigation';
import { page } from '$app/state';
import { load } from '#core/load.svelte.ts';
import { openReceiptById } from './store.svelte.ts';

const key = 'fiscalReceiptId';

/** Messages lead to a receipt by its list's address. It leaves the address, so that the same link opens it again. */
export function openFromAddress() {
  load(
    () => page.url.searchParams.get(key)?.trim(),
    async (receiptId, signal) => {
      if (!receiptId) return;
      try {
        await openReceiptById(receiptId, signal);
      } finally {
        const address = new URL(page.url.href);
        address.searchParams.delete(key);
        if (!signal.aborted) await goto(address.pathname + address.search, { replace: true, reset: false });
      }
    }
  );
}
