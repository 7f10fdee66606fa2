import type { EmailMessage, MailPerson } from '#contract/email.ts';
import type { MailRow } from './mailbox-store.svelte.ts';

const beforeAt = (email: string) => email.split('@')[0]!;

/** As people call each other: by name, else by what stands before the "at". */
export const nameOf = ({ name, email }: MailPerson) => name || beforeAt(email);

/** Who wrote last; a draft names to whom it will go. */
export function senderLabel({ draft, participants, last_message_from: from }: MailRow) {
  if (draft) return participants.map(nameOf).join(', ');
  const sender = participants.find(({ email }) => email.toLowerCase() === from.toLowerCase());
  if (from) return nameOf(sender ?? { email: from, name: '' });
  return participants[0] ? nameOf(participants[0]) : '';
}

/** Whom an answer is for: the sender, or those whom one has written to oneself. */
export function replyRecipients({ is_sent, to, reply_to, from, from_name }: EmailMessage): MailPerson[] {
  const people = is_sent ? to : [{ email: reply_to || from, name: from_name }];
  return people.filter(({ email }) => email);
}
