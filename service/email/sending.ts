import { setTimeout as pause } from 'node:timers/promises';
import MailComposer from 'nodemailer/lib/mail-composer';
import { mailAttachmentLimits, sendEmailDraft } from '#contract/email-drafts.ts';
import type { MailPerson } from '#contract/email.ts';
import type { Answer } from '#contract/endpoint.ts';
import type { Database } from '../core/database.ts';
import { dayLength } from '../core/days.ts';
import { emit } from '../core/events.ts';
import type { StoreFile } from '../core/files.ts';
import { handleSlowly } from '../core/handle.ts';
import { defineJob, growingPauses, startJob } from '../core/jobs.ts';
import { Refusal } from '../core/refusal.ts';
import type { Service } from '../core/service.ts';
import { currentHash } from '../drive/tree.ts';
import { notifyOn } from '../notifications/notify.ts';
import { findOwnInbox } from './access.ts';
import {
  findDraft,
  listDraftFiles,
  listDriveFiles,
  requireVersion,
  showDraft,
  type Call,
  type DraftRow
} from './drafts.ts';
import { frameLetter } from './letter-frame.ts';
import { mailReader } from './mail-reader.ts';
import { SignInRefused } from './mailbox.ts';
import { keepSentMessage } from './messages.ts';
import { withMessageId } from './parse-mail.ts';
import { filesSentItself, openMailbox, sendFrom, type InboxRow } from './providers.ts';
import { fileLetter, readSent, type Envelope } from './sent-copies.ts';
import { findInbox, syncSoon } from './sync-job.ts';

type Sent = Answer<typeof sendEmailDraft>;

declare module '../core/events.ts' {
  interface EventMap {
    /** These didn't get the message, or nobody knows whether they did. Others may have it. */
    'email.undelivered': {
      companyId: string;
      inboxId: string;
      subject: string;
      recipients: string[];
      outcome: 'refused' | 'unknown';
    };
  }
}

const addressOf = ({ name, email }: MailPerson) => ({ name, address: email });

/** Programs write anew what they take for parts of the letter itself: a message that goes along as a file arrives as it is. */
export const attachedType = (type: string) =>
  !type || /^(multipart|message)\//i.test(type) ? 'application/octet-stream' : type;

/**
 * Writes the whole message down before anything leaves: a file that is gone shows now, its size is known, and what is
 * sent, tried again and filed is one and the same.
 */
async function writeLetter(
  call: Call & { service: Service },
  inbox: InboxRow,
  draft: DraftRow,
  store: StoreFile
) {
  const { db, service } = call;
  const people = (text: string) => JSON.parse(text) as MailPerson[];
  const [to, cc, bcc] = [people(draft.recipients), people(draft.copies), people(draft.hidden_copies)];
  const everybody = [...new Set([...to, ...cc, ...bcc].map(({ email }) => email))];
  if (everybody.length === 0) throw new Refusal(422, 'NO_RECIPIENT', 'The message needs a recipient');

  const nodes = listDriveFiles(call, draft);
  const missing = (JSON.parse(draft.drive_node_ids) as string[]).length - nodes.length;
  if (missing > 0)
    throw new Refusal(409, 'ATTACHMENT_MISSING', 'A file of the drive was deleted, or may no longer be read');
  const files = [
    ...listDraftFiles(db, draft.id).map((file) => ({ ...file, type: file.content_type })),
    ...nodes.map((row) => ({
      hash: currentHash(db, row)!.hash,
      filename: row.name,
      size: row.size,
      type: row.mime_type
    }))
  ];
  if (files.reduce((sum, { size }) => sum + size, 0) > mailAttachmentLimits.bytes)
    throw new Refusal(413, 'ATTACHMENT_LIMIT', 'These files are more than a message may carry');

  const answered = draft.reply_message_id ? readReferences(db, draft.reply_message_id) : undefined;
  const { html, text, logo } = await frameLetter(service, inbox.company_id, draft);
  const message = new MailComposer({
    from: { name: inbox.display_name, address: inbox.email },
    to: to.map(addressOf),
    cc: cc.map(addressOf),
    subject: draft.subject,
    html,
    text,
    ...(answered && { inReplyTo: answered.at(-1), references: answered }),
    attachments: [
      ...files.map(({ hash, filename, type }) => ({
        filename,
        contentType: attachedType(type),
        content: service.files.read(hash)
      })),
      ...(logo ? [{ filename: 'logo.png', cid: 'logo', content: service.files.read(logo) }] : [])
    ],
    disableFileAccess: true,
    disableUrlAccess: true
  }).compile();
  const { hash, size } = await store(message.createReadStream() as AsyncIterable<Uint8Array>);
  const envelope: Envelope = {
    to: everybody,
    size,
    messageId: message.messageId(),
    hidden: bcc.map(({ email }) => email)
  };
  return { letter: hash, envelope };
}

/** The messages of the thread up to the one that is answered, as other programs find it by them. */
function readReferences(db: Database, messageId: string) {
  return db
    .all<{ header_id: string }>(
      `SELECT header_id FROM email_messages
       WHERE thread_id = (SELECT thread_id FROM email_messages WHERE id = :messageId) AND header_id <> ''
         AND number <= (SELECT number FROM email_messages WHERE id = :messageId) ORDER BY number DESC LIMIT 30`,
      { messageId }
    )
    .map(({ header_id }) => header_id)
    .reverse();
}

const patience = 90_000;
/** Those who wait for what becomes of a draft. */
const waiting = new Map<string, () => void>();

handleSlowly(sendEmailDraft, async (call) => {
  const { db, params, body, storeFile, change } = call;
  const draft = findDraft(call, params.emailDraftId, { sentBy: body.operation_id });
  // Asked again after a lost answer: it is sent already, or on its way.
  if (draft.operation_id !== body.operation_id || draft.send_state === 'refused') {
    requireVersion(call, draft, body.version);
    const inbox = findOwnInbox(call, draft.inbox_id);
    const { letter, envelope } = await writeLetter(call, inbox, draft, storeFile);
    db.transaction(() => {
      // Somebody may have been faster while the letter was written.
      const now = findDraft(call, draft.id);
      requireVersion(call, now, body.version);
      if (now.letter) emit(db, 'file.dropped', { hash: now.letter });
      db.update('email_drafts', draft.id, {
        send_state: 'sending',
        send_error: '',
        letter,
        envelope: JSON.stringify(envelope),
        operation_id: body.operation_id,
        was_begun: false
      });
      startJob(db, sendingJob, { companyId: inbox.company_id }, { draftId: draft.id }, { line: inbox.id });
    });
  }
  const read = () => db.one<DraftRow>('SELECT * FROM email_drafts WHERE id = :id', { id: draft.id });
  if (read()?.send_state === 'sending') await untilSettled(draft.id);
  const settled = read();
  if (settled?.answer) return change(() => JSON.parse(settled.answer!) as Sent);
  if (settled?.send_state === 'refused') {
    const [code = '', reason = ''] = settled.send_error.split('\n');
    throw new Refusal(code === 'MAIL_BUSY' ? 502 : 422, code, reason, {
      details: { reason, draft: showDraft(call, settled) }
    });
  }
  throw new Refusal(
    409,
    'DRAFT_SEND_OUTCOME_UNKNOWN',
    'The mail server never said whether it has the message',
    {
      details: { draft: settled && showDraft(call, settled) }
    }
  );
});

const untilSettled = (draftId: string) =>
  new Promise<void>((resolve) => {
    const timer = setTimeout(resolve, patience);
    waiting.set(draftId, () => {
      clearTimeout(timer);
      resolve();
    });
  }).finally(() => waiting.delete(draftId));

const sendingJob = 'EMAIL_SENDING';

const letterOf = (service: Service, inbox: InboxRow, hash: string, { to, size, messageId }: Envelope) => ({
  from: inbox.email,
  to,
  size,
  messageId,
  read: () => service.files.read(hash)
});

defineJob<{ draftId: string }>(
  sendingJob,
  async ({ service }, { draftId }) => {
    const { db } = service;
    const draft = db.one<DraftRow>('SELECT * FROM email_drafts WHERE id = :draftId', { draftId });
    const inbox = draft && findInbox(db, draft.inbox_id);
    if (draft?.send_state !== 'sending' || !inbox) return;
    const envelope = JSON.parse(draft.envelope!) as Envelope;
    const settle = (changes: Partial<DraftRow>) => db.update('email_drafts', draftId, changes);
    /** Where no window waits for the answer, as after the service's end, the writer hears of it in another way. */
    const fail = (changes: Partial<DraftRow>) =>
      db.transaction(() => {
        settle(changes);
        const outcome = changes.send_state === 'unknown' ? 'unknown' : 'refused';
        if (!waiting.has(draftId)) tellUndelivered(db, inbox, draft.subject, envelope.to, outcome);
      });
    try {
      // The service ended after the first byte had left, so nobody knows.
      if (draft.was_begun) return fail({ send_state: 'unknown' });
      const result = await sendFrom(service, inbox, letterOf(service, inbox, draft.letter!, envelope), () =>
        settle({ was_begun: 1 })
      );
      if (result.outcome === 'unknown') return fail({ send_state: 'unknown', send_error: result.reason });
      if (result.outcome !== 'sent') {
        const code = result.outcome === 'later' ? 'MAIL_BUSY' : 'MAIL_REFUSED';
        return fail({ send_state: 'refused', send_error: `${code}\n${result.reason}` });
      }
      // From here on the message is out, whatever happens to our copy of it.
      settle({ envelope: JSON.stringify({ ...envelope, messageId: result.messageId }) });
      const message = await fileSent(service, inbox, draftId, result.messageId).catch((error: unknown) =>
        console.error('[email] a sent message could not be filed:', error)
      );
      const answer: Sent = {
        message_id: message?.id ?? draft.id,
        thread_id: message?.thread_id ?? draft.id,
        refused: result.unreached
      };
      db.transaction(() => {
        settle({ send_state: 'sent', answer: JSON.stringify(answer) });
        const unreached = (canRetry: boolean) =>
          result.unreached.flatMap(({ email, can_retry: can }) => (can === canRetry ? email : []));
        // Whoever has closed the page meanwhile must hear of it, too.
        tellUndelivered(db, inbox, draft.subject, unreached(false), 'refused');
        const at = new Date(Date.now() + 60_000).toISOString();
        // Each by himself: whose server takes it mustn't get it again for another one's sake.
        for (const email of unreached(true))
          startJob(
            db,
            retryJob,
            { companyId: inbox.company_id },
            { draftId, to: [email] },
            { line: inbox.id, at }
          );
      });
    } catch (error) {
      if (service.closed) throw error;
      // Else the draft would stay closed for ever.
      const { was_begun: isBegun } = db.one<DraftRow>('SELECT * FROM email_drafts WHERE id = :draftId', {
        draftId
      })!;
      const code = error instanceof SignInRefused ? 'MAIL_REFUSED' : 'MAIL_BUSY';
      fail(isBegun ? { send_state: 'unknown' } : { send_state: 'refused', send_error: code });
      throw error;
    } finally {
      waiting.get(draftId)?.();
    }
  },
  { atOnce: 50, canStop: false }
);

/** The letter is out: nobody waits longer than this for its copy, which goes on by itself. */
const copyPatience = 15_000;

/** Keeps a copy where the owner's other programs look for it, or will soon where the mailbox is out of reach, and here. */
async function fileSent(service: Service, inbox: InboxRow, draftId: string, messageId: string) {
  const { db } = service;
  const draft = db.one<DraftRow>('SELECT * FROM email_drafts WHERE id = :draftId', { draftId })!;
  if (!filesSentItself(inbox)) {
    const filing = openMailbox(service, inbox).then((mailbox) =>
      fileLetter(service, mailbox, draft).finally(() => mailbox.close())
    );
    const tooLate = pause(copyPatience, undefined, { ref: false }).then(() => {
      throw new Error('The mailbox takes too long');
    });
    try {
      await Promise.race([filing, tooLate]);
    } catch (error) {
      if (service.closed) throw error;
      console.error(`[email] ${inbox.id}:`, error);
      db.update('email_drafts', draftId, { is_unfiled: true });
    }
  }
  const kept = withMessageId(await readSent(service, draft), messageId);
  const size = kept.length;
  const mail = await mailReader.parseMail(async () => ({ source: kept, size }));
  return db.transaction(() => {
    const message = keepSentMessage(db, inbox, { mail, size });
    syncSoon(db, inbox);
    return message;
  });
}

const retryJob = 'EMAIL_RETRY';

defineJob<{ draftId: string; to: string[] }>(
  retryJob,
  async (running, { draftId, to }) => {
    const { service } = running;
    const { db } = service;
    const draft = db.one<DraftRow>('SELECT * FROM email_drafts WHERE id = :draftId', { draftId });
    const inbox = draft && findInbox(db, draft.inbox_id);
    if (!draft?.letter || !inbox) return;
    const countBegun = () => running.counters.find(({ key }) => key === 'begun')?.value ?? 0;
    // The service ended after the first byte had left: they may have it, and mustn't get it twice.
    if (countBegun() > 0)
      return db.transaction(() => tellUndelivered(db, inbox, draft.subject, to, 'unknown'));
    const envelope = { ...(JSON.parse(draft.envelope!) as Envelope), to };
    const result = await sendFrom(service, inbox, letterOf(service, inbox, draft.letter, envelope), () =>
      running.count('begun')
    );
    running.count('begun', -countBegun());
    const isBusy =
      result.outcome === 'later' ||
      (result.outcome === 'sent' && result.unreached.some(({ can_retry: canRetry }) => canRetry));
    if (isBusy && Date.now() - Date.parse(draft.updated_at) < dayLength)
      throw new Error('The server is busy');
    const unreached = result.outcome === 'sent' ? result.unreached.map(({ email }) => email) : to;
    const outcome = result.outcome === 'unknown' ? 'unknown' : 'refused';
    db.transaction(() => tellUndelivered(db, inbox, draft.subject, unreached, outcome));
  },
  { atOnce: 50, retryAfter: growingPauses, title: 'notifications.jobs.emailRetry' }
);

export function tellUndelivered(
  db: Database,
  inbox: InboxRow,
  subject: string,
  recipients: string[],
  outcome: 'refused' | 'unknown'
) {
  if (recipients.length === 0) return;
  const letter = { companyId: inbox.company_id, inboxId: inbox.id, subject };
  emit(db, 'email.undelivered', { ...letter, recipients, outcome });
}

for (const [outcome, title] of [
  ['refused', 'notifications.events.emailUndelivered'],
  ['unknown', 'notifications.events.emailUnsure']
] as const) {
  notifyOn('email.undelivered', {
    type: 'email_undelivered',
    title,
    when: (letter) => letter.outcome === outcome,
    company: ({ companyId }) => companyId,
    receivers: ({ inboxId }, db) => [findInbox(db, inboxId)?.user_id ?? []].flat(),
    groupKey: ({ inboxId, subject, recipients }) =>
      `undelivered:${outcome}:${inboxId}:${recipients.join().slice(0, 200)}:${subject.slice(0, 100)}`,
    content: ({ subject, recipients }) => ({
      subtitle: `${recipients.join(', ')} · ${subject}`,
      data: { path: '/company/email' }
    })
  });
}

defineJob(
  'EMAIL_TIDYING',
  async ({ service: { db } }) => {
    const before = new Date(Date.now() - 7 * dayLength).toISOString();
    db.transaction(() => {
      const old = db.all<{ id: string; letter: string | null }>(
        "SELECT id, letter FROM email_drafts WHERE send_state = 'sent' AND is_unfiled = 0 AND updated_at < :before",
        { before }
      );
      for (const { id, letter } of old) {
        for (const { hash } of listDraftFiles(db, id)) emit(db, 'file.dropped', { hash });
        if (letter) emit(db, 'file.dropped', { hash: letter });
        db.run('DELETE FROM email_drafts WHERE id = :id', { id });
      }
    });
  },
  { clock: '40 3 * * *', retryAfter: growingPauses, title: 'notifications.jobs.tidying' }
);
