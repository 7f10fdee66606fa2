import type { MailPerson } from '#contract/email.ts';
import type { MailRow } from './mailbox-store.svelte.ts';

const beforeAt = (email: string) => email.split('@')[0]!;

/** As people call each other: by name, else by what stands before the "at". */
export const nameOf = ({ name, email }: MailPerson) => name || beforeAt(email);

/** Who wrote last. */
export function senderLabel({ participants, last_message_from: from }: MailRow) {
  const sender = participants.find(({ email }) => email.toLowerCase() === from.toLowerCase());
  if (from) return nameOf(sender ?? { email: from, name: '' });
  return participants[0] ? nameOf(participants[0]) : '';
}

/** To whom a draft will go, or what was sent went: all but the user himself. */
export const receiversLabel = ({ participants }: MailRow, own: string[] = []) =>
  participants
    .filter(({ email }) => !own.includes(email.toLowerCase()))
    .map(nameOf)
    .join(', ');
