/*
 * Builds and opens the dialog form that adds a mail inbox or edits a known one. The inbox is
 * turned into typed text, checked, and turned back into a request; an empty id leads to a
 * creation, any other to an update. A given Gmail scope is saved before the inbox itself. Sending
 * and finishing share one variable that holds the written inbox, so the caller's callback receives
 * it.
 */
import {
  createEmailInbox,
  listEmailInboxes,
  updateEmailInbox,
  type EmailInbox
} from '#contract/email-inboxes.ts';
import { DialogForm } from '#core/dialog-form.svelte.ts';
import { apiClient } from '#core/http.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import type { GmailScope } from './gmail-scope.svelte.ts';
import { inboxFailures } from './failures.ts';
import { newServer, toServer, type ServerForm } from './servers.ts';

export type InboxFormModel = {
  id: string;
  version?: number;
  display_name: string;
  /** Whose it is; his own where nobody is named. */
  user_id: string;
  email: string;
  /**
   * Empty where it equals the address; sending puts the address back in.
   */
  username: string;
  password: string;
  imap: ServerForm;
  smtp: ServerForm;
};

/**
 * Ports become text, 993 turning into '993', and the password starts empty even for a known inbox.
 */
const formOf = (inbox?: EmailInbox): InboxFormModel => ({
  id: inbox?.id ?? '',
  version: inbox?.version,
  display_name: inbox?.display_name ?? '',
  user_id: inbox?.user_id ?? '',
  email: inbox?.email ?? '',
  username: inbox && inbox.username !== inbox.email ? inbox.username : '',
  password: '',
  imap: inbox?.imap ? { ...inbox.imap, port: String(inbox.imap.port) } : newServer('imap'),
  smtp: inbox?.smtp ? { ...inbox.smtp, port: String(inbox.smtp.port) } : newServer('smtp')
});

type Options = {
  inbox?: EmailInbox;
  /** An administrator says whose it is. */
  asksOwner: boolean;
  /** What of a Gmail mailbox is fetched is saved with it. */
  scope?: GmailScope;
  ondone: (inbox: EmailInbox) => unknown;
};

/** The form of a new inbox that is reached by password, or of any known one. */
export function inboxForm({ inbox, asksOwner, scope, ondone }: Options) {
  // A known inbox without IMAP details skips the address, password and server checks, and its
  // update leaves those fields out.
  const hasServers = !inbox || Boolean(inbox.imap);
  let written: EmailInbox;
  const form = new DialogForm<InboxFormModel>(formOf(), {
    findFault(model) {
      if (asksOwner && !model.user_id) return { field: 'user_id', text: 'emailInboxes.ownerMissing' };
      if (!hasServers) return;
      if (!/^\S+@\S+\.\S+$/.test(model.email.trim())) {
        return { field: 'email', text: 'emailInboxes.addressMissing' };
      }
      if (!inbox && !model.password) return { field: 'password', text: 'emailInboxes.passwordMissing' };
      // Finds the first incomplete server, IMAP before SMTP. A port of 'abc' becomes NaN and '0'
      // isn't above zero, so both are refused; '993' passes.
      const field = (['imap', 'smtp'] as const).find(
        (kind) => !model[kind].host.trim() || !(Number(model[kind].port) > 0)
      );
      return field && { field, text: 'emailInboxes.serverMissing' };
    },
    failures: inboxFailures,
    async send(model, operation_id) {
      // If this throws, no inbox is written. If writing the inbox fails afterwards, the scope
      // stays saved, and a second try doesn't send it again unless it has changed.
      await scope?.save();
      const email = model.email.trim();
      const common = { display_name: model.display_name.trim(), user_id: model.user_id || undefined };
      const manual = {
        email,
        username: model.username.trim() || email,
        password: model.password,
        imap: toServer(model.imap),
        smtp: toServer(model.smtp)
      };
      written = model.id
        ? await apiClient.call(updateEmailInbox, {
            params: { inboxId: model.id },
            body: { ...common, ...(hasServers && manual), version: model.version, operation_id }
          })
        : await apiClient.call(createEmailInbox, { body: { ...common, ...manual, operation_id } });
      return written;
    },
    done() {
      reportSuccess(inbox ? 'emailInboxes.saved' : 'emailInboxes.added');
      return ondone(written);
    },
    record: {
      async read({ id }) {
        // Where an owner is asked for, the inboxes of the whole company are searched; an id that
        // isn't found gives undefined.
        const { inboxes } = await apiClient.call(listEmailInboxes, {
          query: asksOwner ? { scope: 'company' } : {}
        });
        const latest = inboxes.find((known) => known.id === id);
        return latest && formOf(latest);
      },
      labels: {
        email: 'emailInboxes.address',
        display_name: 'emailInboxes.name',
        username: 'emailInboxes.username',
        password: 'emailInboxes.password',
        imap: 'emailInboxes.imap',
        smtp: 'emailInboxes.smtp'
      }
    }
  });
  form.open(formOf(inbox));
  return form;
}
