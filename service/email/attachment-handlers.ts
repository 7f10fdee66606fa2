import {
  addEmailInvitation,
  getEmailAttachmentContent,
  getEmailAttachmentInsights,
  getEmailInvitation,
  getNodeEmailContext,
  saveEmailAttachment
} from '#contract/email.ts';
import { decodeText } from '#documents/reading/plain-text.ts';
import { addEvent } from '../calendar/events.ts';
import { userIdOf } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { emit } from '../core/events.ts';
import type { StoreFile } from '../core/files.ts';
import { FileAnswer, handle, handleSlowly } from '../core/handle.ts';
import { notFound, OutsideFailure, Refusal } from '../core/refusal.ts';
import type { Service } from '../core/service.ts';
import { findTarget, visitOf } from '../drive/nodes.ts';
import { readFile } from '../drive/texts.ts';
import { uploadInto } from '../drive/tree.ts';
import { findReadableAttachment, listOwnInboxes, type AttachmentRow, type MessageRow } from './access.ts';
import { toCalendarForm } from './invitation.ts';
import { invitationReader, mailReader } from './mail-reader.ts';
import type { Mailbox } from './mailbox.ts';
import { attachmentName, withoutHidden } from './parse-mail.ts';
import { openMailbox, type InboxRow } from './providers.ts';
import { readSentMessage } from './sent-copies.ts';
import { findInbox } from './sync-job.ts';
import { pathTo } from './thread-handlers.ts';

type Stored = { hash: string; size: number };

declare module '../core/events.ts' {
  interface EventMap {
    'email.attachment-saved': { attachmentId: string; nodeId: number; isAutomatic: boolean };
  }
}

/**
 * The contents of attachments as stored files. They are fetched from the mailbox when somebody wants them for the first
 * time, over one line for all: providers refuse whoever signs in too often. `skipGone` leaves out what was deleted there.
 */
export async function fetchAttachments(
  service: Service,
  attachments: readonly AttachmentRow[],
  store: StoreFile,
  { skipGone = false } = {}
) {
  const mailboxes = new Map<string, Promise<Mailbox>>();
  const open = (inbox: InboxRow) => {
    const known = mailboxes.get(inbox.id) ?? openMailbox(service, inbox);
    mailboxes.set(inbox.id, known);
    return known;
  };
  const fetched: (AttachmentRow & Stored)[] = [];
  try {
    for (const attachment of attachments) {
      try {
        fetched.push({ ...attachment, ...(await fetchOne(service, attachment, store, open)) });
      } catch (error) {
        if (!(skipGone && error instanceof MessageMissing)) throw error;
      }
    }
    return fetched;
  } finally {
    for (const mailbox of mailboxes.values()) void mailbox.then(({ close }) => close()).catch(() => {});
  }
}

/** A whole message as one more file, for whoever gets only a part of its text. */
export const originalOf = ({ id, subject, size }: MessageRow): AttachmentRow => ({
  id: '',
  message_id: id,
  part: '',
  filename: attachmentName(`${subject.replace(/[\\/]/g, '-') || 'message'}.eml`),
  mime_type: 'message/rfc822',
  size,
  content_id: '',
  is_inline: 0,
  hash: null,
  saved_node_id: null
});

export async function fetchAttachment(
  service: Service,
  attachment: AttachmentRow,
  store: StoreFile
): Promise<Stored> {
  const [fetched] = await fetchAttachments(service, [attachment], store);
  return { hash: fetched!.hash, size: fetched!.size };
}

async function fetchOne(
  service: Service,
  { id, part, message_id: messageId, hash }: AttachmentRow,
  store: StoreFile,
  open: (inbox: InboxRow) => Promise<Mailbox>
): Promise<Stored> {
  const { db, files } = service;
  if (hash) return { hash, size: await files.size(hash) };
  const place = db.one<{ inbox_id: string; path: string; uid: number }>(
    `SELECT inbox_id, path, uid FROM email_places JOIN email_folders ON email_folders.id = folder_id
     WHERE message_id = :messageId LIMIT 1`,
    { messageId }
  );
  const inbox = place && findInbox(db, place.inbox_id);
  const fileIn = async (source: Uint8Array | undefined) => {
    const content = source && part ? await mailReader.readMailFile(async () => ({ source, part })) : source;
    if (!content) throw new MessageMissing();
    return store(content);
  };
  const fetch = async () => {
    // What was sent from here has no place yet, and never gets one where a mailbox keeps no sent mail.
    if (!inbox) return fileIn(await readSentMessage(service, messageId));
    return (await open(inbox)).in(place.path, async (folder) => {
      if (part.startsWith('#')) return fileIn((await folder.sources([place.uid])).get(place.uid));
      const content = await folder.file(place.uid, part);
      return store(part ? content : withoutHidden(content));
    });
  };
  const stored = await fetch();
  db.withoutWaiting(() => db.update('email_attachments', id, stored));
  return stored;
}

/** Deleted in the mailbox, or moved a moment ago. A job looks again: by then it has its new place, or is gone here, too. */
export class MessageMissing extends OutsideFailure {
  constructor() {
    super(
      'A message has no place in its mailbox',
      new Refusal(410, 'MESSAGE_GONE', 'This message is no longer in the mailbox')
    );
  }
}

/** None of these can run script. */
const shownInline = /^(application\/pdf|image\/(png|jpeg|gif|webp|bmp)|text\/plain)$/;

handleSlowly(getEmailAttachmentContent, async (call) => {
  const attachment = findReadableAttachment(call, call.params.emailAttachmentId);
  const { hash } = await fetchAttachment(call.service, attachment, call.storeFile);
  const type = attachment.mime_type;
  return new FileAnswer(attachment.filename, type, { hash }, shownInline.test(type));
});

handleSlowly(saveEmailAttachment, async (call) => {
  const { params, body, service, storeFile, change } = call;
  const attachment = findReadableAttachment(call, params.emailAttachmentId);
  findTarget(visitOf(call), body.parent_node_id);
  const file = await fetchAttachment(service, attachment, storeFile);
  return change(() => fileAttachment(visitOf(call), attachment, file, body.parent_node_id));
});

/** Says in which file of the drive an attachment lies now, and whether a rule has brought it there. */
export function noteSaved(
  db: Database,
  attachmentId: string,
  nodeId: number,
  { isAutomatic }: { isAutomatic: boolean }
) {
  db.update('email_attachments', attachmentId, { saved_node_id: nodeId });
  emit(db, 'email.attachment-saved', { attachmentId, nodeId, isAutomatic });
}

handle(getNodeEmailContext, (call) => ({
  email_context:
    call.db.one<{ date: string; inbox_email: string }>(
      `SELECT sent_at AS date, email AS inbox_email FROM email_attachments
         JOIN email_messages ON email_messages.id = message_id JOIN email_inboxes ON email_inboxes.id = inbox_id
       WHERE saved_node_id = :nodeId
         AND (email_inboxes.id IN (SELECT value FROM json_each(:own)) OR EXISTS (SELECT 1 FROM email_shares
           WHERE email_shares.thread_id = email_messages.thread_id AND email_shares.user_id = :userId))
       ORDER BY sent_at LIMIT 1`,
      {
        nodeId: Number(call.params.nodeId),
        own: JSON.stringify(listOwnInboxes(call).map(({ id }) => id)),
        userId: userIdOf(call.caller)
      }
    ) ?? null
}));

/** Puts an attachment into a folder of the drive, and notes where it went. */
export function fileAttachment(
  visit: ReturnType<typeof visitOf>,
  { id, filename, mime_type: type }: AttachmentRow,
  file: { hash: string; size: number },
  folderId: string,
  { isAutomatic = false } = {}
) {
  const nodeId = uploadInto(
    visit,
    findTarget(visit, folderId),
    { name: filename || 'attachment', type },
    file,
    { size: file.size, source: 'email' }
  );
  noteSaved(visit.db, id, nodeId, { isAutomatic });
  return { node_id: String(nodeId), path: pathTo(visit, folderId) };
}

async function invitationIn(service: Service, attachment: AttachmentRow, store: StoreFile, now: string) {
  const isCalendar = /calendar|ics/.test(attachment.mime_type) || /\.ics$/i.test(attachment.filename);
  if (!isCalendar || attachment.size > 1_000_000) return;
  const { hash } = await fetchAttachment(service, attachment, store);
  const text = decodeText(await service.files.bytes(hash));
  // A rule such as "each 30 February" has no next time, and is looked through without an end.
  return invitationReader
    .readInvitation({ text, now })
    .catch(() => invitationReader.readInvitation({ text }))
    .catch(() => undefined);
}

/** The calendar's event that an invitation became, as long as it is there. */
const eventOf = (db: Database, attachmentId: string) =>
  db.one<{ event_id: string }>(
    `SELECT event_id FROM email_invitations JOIN calendar_events ON calendar_events.id = event_id
     WHERE attachment_id = :attachmentId`,
    { attachmentId }
  )?.event_id ?? null;

handleSlowly(getEmailInvitation, async (call) => {
  const attachment = findReadableAttachment(call, call.params.emailAttachmentId);
  const invitation = await invitationIn(call.service, attachment, call.storeFile, call.now);
  return invitation ? { ...invitation, event_id: eventOf(call.db, attachment.id) } : null;
});

handleSlowly(addEmailInvitation, async (call) => {
  const { db, company, now, change } = call;
  const attachment = findReadableAttachment(call, call.params.emailAttachmentId);
  const invitation = await invitationIn(call.service, attachment, call.storeFile, now);
  if (!invitation) throw notFound('This invitation');
  return change(() => {
    const known = eventOf(db, attachment.id);
    if (known) return { event_id: known };
    const { id } = addEvent(db, company.id, toCalendarForm(invitation), now);
    db.run('INSERT OR REPLACE INTO email_invitations VALUES (:attachmentId, :id)', {
      attachmentId: attachment.id,
      id
    });
    return { event_id: id };
  });
});

handleSlowly(getEmailAttachmentInsights, async (call) => {
  const attachment = findReadableAttachment(call, call.params.emailAttachmentId);
  const { hash, size } = await fetchAttachment(call.service, attachment, call.storeFile);
  const { facts } = await readFile(call.service, { name: attachment.filename, size, hash });
  const { doc_type: kind = 'other', ...others } = facts ?? {};
  return {
    document_type: kind,
    facts: Object.entries(others).flatMap(([key, value]) =>
      value && typeof value !== 'object' ? [{ key, value: String(value) }] : []
    )
  };
});
