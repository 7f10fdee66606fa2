import { expect, test } from 'vitest';
import type { EmailInbox } from '#contract/email-inboxes.ts';
import type { EmailMessage } from '#contract/email.ts';
import { composerStore } from '#core/composers.svelte.ts';
import { replyToAll } from './answering.ts';
import { mailboxStore } from './mailbox-store.svelte.ts';

const person = (name: string) => ({ name, email: `${name}@primer.rs` });
const [own, sender, colleague, guest] = ['Milica', 'jelena', 'petar', 'ana'].map(person);

test.each([
  [
    'the sender, and everybody else once but not oneself',
    { from: sender!.email, from_name: 'jelena', to: [own, colleague], cc: [guest, colleague, sender] },
    { recipients: [sender], cc: [colleague, guest] }
  ],
  [
    'the same people as one’s own message before',
    { is_sent: true, from: own!.email, from_name: 'Milica', to: [sender], cc: [guest] },
    { recipients: [sender], cc: [guest] }
  ],
  [
    'each address that wants the answer',
    { from: 'x@primer.rs', from_name: 'X', to: [own], cc: [], reply_to: 'a@primer.rs, b@primer.rs' },
    {
      recipients: [
        { email: 'a@primer.rs', name: '' },
        { email: 'b@primer.rs', name: '' }
      ],
      cc: []
    }
  ]
])('an answer to all goes to %s', (_promise, message, expected) => {
  mailboxStore.inboxes = [{ id: 'sales', email: 'milica@primer.rs' } as EmailInbox];
  replyToAll({ id: '1', reply_to: '', is_sent: false, ...message } as EmailMessage);
  expect(composerStore.entries.at(-1)?.replyTo).toMatchObject(expected);
  composerStore.clear();
});
