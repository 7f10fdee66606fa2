import type { Service } from '../core/service.ts';
import type { DraftRow } from './drafts.ts';
import type { Mailbox } from './mailbox.ts';

/** Whom a letter goes to, and under which Message-ID others know it. */
export type Envelope = { to: string[]; size: number; messageId: string; hidden: string[] };

/** Whom a hidden copy went to, only the sender can see. */
export async function readSent({ files }: Service, { letter, envelope }: DraftRow) {
  const source = await files.bytes(letter!);
  const { hidden } = JSON.parse(envelope!) as Envelope;
  return hidden.length > 0 ? Buffer.concat([Buffer.from(`Bcc: ${hidden.join(', ')}\r\n`), source]) : source;
}

/** A message that was sent from here, as its receivers have it, for as long as its letter is kept. */
export async function readSentMessage({ db, files }: Service, messageId: string) {
  const sent = db.one<{ letter: string }>(
    `SELECT letter FROM email_drafts WHERE answer ->> 'message_id' = :messageId AND letter IS NOT NULL
       AND inbox_id = (SELECT inbox_id FROM email_messages WHERE id = :messageId)`,
    { messageId }
  );
  return sent && files.bytes(sent.letter);
}

/** Those that a mailbox is taking just now. A slow one that is asked anew meanwhile would have them twice. */
const onTheirWay = new Set<string>();

/** Lays a sent letter where its owner's other programs look for it. */
export async function fileLetter(service: Service, mailbox: Mailbox, draft: DraftRow) {
  if (onTheirWay.has(draft.id)) return;
  onTheirWay.add(draft.id);
  try {
    const folder = (await mailbox.folders()).find(({ kind }) => kind === 'sent');
    const { messageId } = JSON.parse(draft.envelope!) as Envelope;
    if (folder) {
      await mailbox.in(folder.path, async (sent) => {
        // The line may have broken after the last try.
        if (!(await sent.has(messageId))) await sent.add(await readSent(service, draft));
      });
    }
    service.db.update('email_drafts', draft.id, { is_unfiled: false });
  } finally {
    onTheirWay.delete(draft.id);
  }
}

/** Those that found the mailbox out of reach. */
export async function fileLateLetters(service: Service, inboxId: string, mailbox: Mailbox) {
  const late = service.db.all<DraftRow>(
    'SELECT * FROM email_drafts WHERE inbox_id = :inboxId AND is_unfiled = 1 ORDER BY updated_at',
    { inboxId }
  );
  for (const draft of late) {
    try {
      await fileLetter(service, mailbox, draft);
    } catch (error) {
      // A mailbox that is full still brings its news.
      if (!(await mailbox.isOpen())) throw error;
      console.error(`[email] ${inboxId}:`, error);
    }
  }
}
