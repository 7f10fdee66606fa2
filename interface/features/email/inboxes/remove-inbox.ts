/*
 * Defines the action that deletes an inbox: it asks first, naming the address, then sends the
 * inbox's id, and has a message for success.
 */
import { deleteEmailInbox, type EmailInbox } from '#contract/email-inboxes.ts';
import { Action } from '#core/action.svelte.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';

export const removeInbox = new Action<EmailInbox>({
  label: 'common.delete',
  icon: 'lucide:trash-2',
  question: ({ email }) => ({
    title: translate('emailInboxes.deleteQuestion', { values: { email } }),
    message: translate('emailInboxes.deleteHint'),
    danger: true
  }),
  success: 'emailInboxes.deleted',
  run: ({ id }) => apiClient.call(deleteEmailInbox, { params: { inboxId: id } })
});
