import { goto } from '$app/navigation';
import { page } from '$app/state';
import type { ActionEntry } from '#components/ActionListItem.svelte';
import type { EmailThread } from '#contract/email.ts';
import { Action } from '#core/action.svelte.ts';
import { regionPath } from '#core/addresses.ts';
import { reportFailedDeed, type PlainMessageKey } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';
import { toastStore } from '#core/toasts.svelte.ts';
import { emailApi } from './api.ts';
import { emailFailures } from './failures.ts';
import { mailboxStore } from './mailbox-store.svelte.ts';
import { mailAddress } from './navigation.svelte.ts';

/** What deeds need to know of a thread, also of one that no list shows. */
export type ThreadHead = Pick<EmailThread, 'id' | 'inbox_id' | 'subject' | 'labels' | 'unread_count'>;
type Target = 'inbox' | 'archive' | 'junk' | 'trash';

const isTarget = (folder: string): folder is Target => ['inbox', 'archive', 'junk', 'trash'].includes(folder);

const moving = (
  folder: Target,
  label: PlainMessageKey,
  icon: `lucide:${string}`,
  done: PlainMessageKey
): Action<ThreadHead> =>
  new Action<ThreadHead>({
    label,
    icon,
    failed: 'email.notMoved',
    failures: emailFailures,
    run: async (thread) => {
      const { view, folder: shown } = mailboxStore.place;
      const before = view !== 'shared' && isTarget(shown) && shown !== folder ? shown : 'inbox';
      const place = mailboxStore.list.rows.findIndex(({ id }) => id === thread.id);
      await mailboxStore.moveThread(thread.id, folder);
      await leaveThread(thread.id);
      if (mailboxStore.list.rows.length > 0) mailboxStore.clearedPlace = place;
      if (folder === 'inbox') toastStore.success(translate(done));
      else toastStore.action(translate(done), 'email.undo', () => moveBack(thread, before));
    }
  });

async function moveBack(thread: ThreadHead, folder: Target) {
  try {
    await mailboxStore.moveThread(thread.id, folder);
    await mailboxStore.refresh();
  } catch (error) {
    reportFailedDeed('email.notMoved', error, emailFailures);
  }
}

/** What has gone elsewhere isn't open any more. */
async function leaveThread(threadId: string) {
  if (page.url.searchParams.get('thread') === threadId)
    await goto(mailAddress(mailboxStore.place), { replace: true, reset: false });
}

export const moves: Record<Target, Action<ThreadHead>> = {
  inbox: moving('inbox', 'email.moveToInbox', 'lucide:inbox', 'email.movedToInbox'),
  archive: moving('archive', 'email.moveToArchive', 'lucide:archive', 'email.movedToArchive'),
  junk: moving('junk', 'email.moveToJunk', 'lucide:shield-alert', 'email.movedToJunk'),
  trash: moving('trash', 'email.moveToTrash', 'lucide:trash-2', 'email.movedToTrash')
};

async function markRead({ id }: ThreadHead, read: boolean) {
  try {
    await mailboxStore.markThreadRead(id, read);
  } catch (error) {
    reportFailedDeed('email.markFailed', error);
  }
}

async function assignLabel({ id }: ThreadHead, labelId: string | null) {
  try {
    await mailboxStore.assignLabel(id, labelId);
  } catch (error) {
    reportFailedDeed('email.labelNotAssigned', error);
  }
}

/** What can be done with a thread of one's own, for the menu of its row and the one over the conversation. */
export function threadEntries(thread: ThreadHead, { startsGroup = false } = {}): ActionEntry[] {
  const { place, labels } = mailboxStore;
  const isUnread = thread.unread_count > 0;
  const entryOf = (folder: Target): ActionEntry => ({
    label: moves[folder].label,
    icon: moves[folder].icon,
    disabled: moves[folder].isBusy(thread),
    onselect: () => void moves[folder].start(thread)
  });
  const lies = place.view === 'shared' || place.labelId || mailboxStore.searchQuery ? '' : place.folder;
  const targets = (['inbox', 'archive', 'junk', 'trash'] as const).filter(
    (folder) => folder !== lies && (folder !== 'inbox' || ['archive', 'junk', 'trash', ''].includes(lies))
  );
  return [
    {
      label: translate(isUnread ? 'email.markRead' : 'email.markUnread'),
      icon: isUnread ? 'lucide:mail-open' : 'lucide:mail',
      startsGroup,
      onselect: () => void markRead(thread, isUnread)
    },
    ...targets.map((folder, place) => ({ ...entryOf(folder), startsGroup: place === 0 })),
    ...labels.map((label, place): ActionEntry => {
      const isAssigned = thread.labels.includes(label.name);
      return {
        label: label.name,
        icon: isAssigned ? 'lucide:check' : 'lucide:tag',
        disabled: isAssigned,
        startsGroup: place === 0,
        onselect: () => void assignLabel(thread, label.id)
      };
    }),
    ...(thread.labels.length > 0
      ? [
          {
            label: translate('email.removeLabel'),
            icon: 'lucide:x' as const,
            onselect: () => void assignLabel(thread, null)
          }
        ]
      : [])
  ];
}

/** A rule that would have caught this thread; the page of rules takes it over and opens it for editing. */
export const suggestRule = new Action<ThreadHead>({
  label: 'email.suggestRule',
  icon: 'lucide:wand-sparkles',
  failed: 'email.workflowDraftFailed',
  failures: emailFailures,
  run: async ({ id }) => {
    const draft = await emailApi.suggestThreadWorkflow(id);
    const { conditions, actions } = draft.suggestion;
    if (conditions.length === 0 || actions.length === 0)
      throw Object.assign(new Error('The suggestion is no rule'), { code: 'NO_SUGGESTION' });
    sessionStorage.setItem('velmora.emailAutomationDraft', JSON.stringify(draft));
    await goto(regionPath('/company/smart-inbox?tab=email-rules'));
  }
});
