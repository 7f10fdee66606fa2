import type { EmailMessage, MailPerson } from '#contract/email.ts';
import { composerStore } from '#core/composers.svelte.ts';
import { mailboxStore } from './mailbox-store.svelte.ts';

/** The sender, or those to whom one has written oneself. */
function recipientsOf({ is_sent, to, reply_to, from, from_name }: EmailMessage): MailPerson[] {
  // Under the sender's name another address would look like his own.
  const nameOf = (email: string) => (lowerCase(email) === lowerCase(from) ? from_name : '');
  const wanted = (reply_to || from).split(', ').map((email) => ({ email, name: nameOf(email) }));
  const people = is_sent ? to : wanted;
  return people.filter(({ email }) => email);
}

/** Who else has got the message, each once, and none of them the user himself. */
export function othersOf(message: EmailMessage) {
  const own = mailboxStore.inboxes?.map(({ email }) => email) ?? [];
  const known = new Set([...own, ...recipientsOf(message).map(({ email }) => email)].map(lowerCase));
  return [...message.to, ...message.cc].filter(({ email }) => {
    const isNew = email !== '' && !known.has(lowerCase(email));
    known.add(lowerCase(email));
    return isNew;
  });
}

const lowerCase = (email: string) => email.toLowerCase();

function answer(message: EmailMessage, cc: MailPerson[]) {
  const recipients = recipientsOf(message);
  if (recipients.length === 0) return;
  const { id, inbox_id: inboxId, from, from_name, subject, thread_id } = message;
  composerStore.openReply({
    inboxId,
    replyTo: { messageId: id, inboxId, recipients, cc, from, from_name, subject, thread_id }
  });
}

export const reply = (message: EmailMessage) => answer(message, []);
export const replyToAll = (message: EmailMessage) => answer(message, othersOf(message));

export const forward = (message: EmailMessage) =>
  composerStore.openForward({ inboxId: message.inbox_id, message });
