/*
 * Passes wishes about mail navigation between parts of the page, and turns a place in the mail
 * into an address and back. A sender leaves one numbered request in `emailNavigation`, and whoever
 * has dealt with it clears it by that number. `mailAddress` leaves out the usual view and folder,
 * which `readPlace` fills in again, so the two must agree on these defaults.
 */
import { mailFolderKinds } from '#contract/email.ts';
import type { IconName } from '#components/icons.ts';
import { regionPath } from '#core/addresses.ts';
import { readOwn } from '#core/own-storage.ts';
import type { MailPlace } from './mailbox-store.svelte.ts';

/** What the user wants of the page in the rail beside it, or in the menu over its list. */
type Wish =
  | { type: 'folder' | 'smart-view' | 'label' | 'delete-label'; payload: { id: string } }
  | { type: 'create-label'; payload?: undefined };
export type EmailNavigationRequest = Wish & { id: number };

class EmailNavigation {
  request = $state.raw<EmailNavigationRequest>();
  #lastId = 0;

  send(wish: Wish) {
    // A new number each time, so that the same wish sent twice counts as two requests. An
    // unacknowledged one is replaced, not queued.
    this.request = { ...wish, id: (this.#lastId += 1) };
  }

  acknowledge(id: number) {
    // If another request has come meanwhile, the numbers differ and the newer one stays.
    if (this.request?.id === id) this.request = undefined;
  }
}

export const emailNavigation = new EmailNavigation();

export const folderIcons: Record<string, IconName> = {
  inbox: 'lucide:inbox',
  drafts: 'lucide:file-pen-line',
  sent: 'lucide:send',
  archive: 'lucide:archive',
  junk: 'lucide:shield-alert',
  trash: 'lucide:trash-2'
};
export const isUsualFolder = (id: string): id is (typeof mailFolderKinds)[number] =>
  (mailFolderKinds as readonly string[]).includes(id);

const views = ['inbox', 'unified', 'shared'] as const;

/** The inbox in which the user was last. */
export const lastInbox = 'email.inbox';

export function readPlace(query: Pick<URLSearchParams, 'get'>): MailPlace {
  // An unknown view in the address falls back to the inbox view; a folder is taken as it stands.
  return {
    view: views.find((view) => view === query.get('view')) ?? 'inbox',
    inboxId: query.get('inbox') ?? String(readOwn(lastInbox) ?? ''),
    folder: query.get('folder') ?? 'inbox',
    labelId: query.get('label') ?? ''
  };
}

export function mailAddress({ view, inboxId, folder, labelId }: MailPlace, threadId?: string | null) {
  // Spreading `false`, `''` or `null` adds nothing. Folder `sent` in inbox `7` gives
  // `inbox=7&folder=sent`.
  const query = new URLSearchParams({
    ...(view !== 'inbox' && { view }),
    ...(inboxId && { inbox: inboxId }),
    ...(folder !== 'inbox' && { folder }),
    ...(labelId && { label: labelId }),
    ...(threadId && { thread: threadId })
  });
  return regionPath(`/company/email${query.size > 0 ? `?${query}` : ''}`);
}
