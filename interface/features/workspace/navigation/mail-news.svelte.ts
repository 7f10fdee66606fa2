import { listSharedEmailThreads } from '#contract/email.ts';
import { listEmailInboxes } from '#contract/email-inboxes.ts';
import { companyStore } from '#core/company-store.svelte.ts';
import { coreApi } from '#core/core-api.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import type { Waiting } from './model.ts';

const mayUseMail = () => coreApi.hasPermission('email-access');

/** Whether the user has mail here, and how much of it waits to be read. */
class MailNews {
  #hasShared = $state(false);

  /** Colleagues share conversations also with those who have no mailbox. */
  isOffered = () => mayUseMail() || this.#hasShared;

  /** The company in which that is the question. Nobody shares any with support staff. */
  readonly askedCompany = $derived(mayUseMail() || companyStore.access?.families ? null : companyStore.id);

  lookForShared = async (companyId: string | null, signal: AbortSignal) => {
    this.#hasShared = false;
    if (!companyId) return;
    const options = { query: { limit: 1 }, signal, skipErrorReportPrompt: true };
    const answer = await apiClient.call(listSharedEmailThreads, options).catch(() => undefined);
    if (!signal.aborted) this.#hasShared = Boolean(answer?.threads.length);
  };

  count = async (_companyId: string, signal: AbortSignal): Promise<Waiting> => {
    if (!mayUseMail()) return { count: 0, title: '' };
    const { inboxes } = await apiClient.call(listEmailInboxes, { signal, skipErrorReportPrompt: true });
    const count = inboxes.reduce((sum, inbox) => sum + inbox.unread_count, 0);
    return { count, title: translate('email.unread', { values: { count } }) };
  };
}

export const mailNews = new MailNews();
