import type { MailPerson } from '#contract/email.ts';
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
