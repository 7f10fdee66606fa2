import type { EmailMessage, MailPerson } from '#contract/email.ts';
import { composerStore } from '#core/composers.svelte.ts';

/** The sender, or those to whom one has written oneself. */
function recipientsOf({ is_sent, to, reply_to, from, from_name }: EmailMessage): MailPerson[] {
  const people = is_sent ? to : [{ email: reply_to || from, name: from_name }];
  return people.filter(({ email }) => email);
}

export function reply(message: EmailMessage) {
  const recipients = recipientsOf(message);
  if (recipients.length === 0) return;
  const { id, inbox_id: inboxId, from, from_name, subject, thread_id } = message;
  composerStore.openReply({
    inboxId,
    replyTo: { messageId: id, inboxId, recipients, from, from_name, subject, thread_id }
  });
}

export const forward = (message: EmailMessage) =>
  composerStore.openForward({ inboxId: message.inbox_id, message });
