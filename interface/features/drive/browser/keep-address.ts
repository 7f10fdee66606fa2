import { goto } from '$app/navigation';
import { page } from '$app/state';
import { untrack } from 'svelte';
import { companyStore } from '#core/company-store.svelte.ts';
import { load } from '#core/load.svelte.ts';
import { writeDriveUrlScope } from '../store/location.ts';
import type { ShownDrive } from './drive-context.ts';

/**
 * Makes the page's address and the place that its drive shows one. The address leads: by a link, the way back, a reload or
 * a bookmark, and `enter` goes there. And it follows each step in the drive.
 */
export function keepAddress(
  { commands: { drive }, addresses }: ShownDrive,
  enter: (companyId: string, signal: AbortSignal) => Promise<unknown>
) {
  const written = () => writeDriveUrlScope(drive.getScope(), page.url, addresses);
  const isWritten = () => drive.companyId === companyStore.id && written().search === page.url.search;

  let hasCome = false;
  const entering = load(
    () => ({ companyId: companyStore.id ?? '', search: page.url.search }),
    async ({ companyId }, signal) => {
      const isBack = !hasCome;
      hasCome = true;
      if (drive.hasPlace && isWritten()) {
        // Other pages put files into the drives, too.
        if (isBack) void drive.reload();
        return;
      }
      const before = drive.getScope();
      await enter(companyId, signal);
      // Where it led nowhere, the former place is still shown.
      if (!signal.aborted) follow({ isLed: drive.isLed || drive.getScope() === before });
    }
  );
  /** Where the user was before he came to this page. */
  const former = untrack(drive.getScope);
  load(
    () => drive.getScope(),
    async (scope) => {
      if (scope !== former) follow();
    }
  );

  function follow({ isLed = drive.isLed } = {}) {
    if (!drive.hasPlace || drive.companyId !== companyStore.id || isWritten()) return;
    // A link to a file is a request and no place: the way back leads past it, to where it was followed.
    const isRequest = addresses.requests.some((key) => page.url.searchParams.has(key));
    void goto(written(), { replace: isLed || isRequest, reset: false });
  }

  return entering;
}
