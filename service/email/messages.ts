import { v7 as newId } from 'uuid';
import { foldText } from '#domain/search-text.ts';
import type { Database } from '../core/database.ts';
import { emit } from '../core/events.ts';
import { kindOf } from '../drive/facts.ts';
import { noteCorrespondents } from './correspondents.ts';
import type { Head } from './mailbox.ts';
import type { ParsedMail } from './parse-mail.ts';
import { findThread, refreshThread } from './threads.ts';

declare module '../core/events.ts' {
  interface EventMap {
    /** New mail has come, and isn't spam. What lay in a mailbox before it was connected is no news. */
    'email.arrived': { inboxId: string; messageId: string };
    /** The owner of an inbox has sent a message, here or with another program. */
    'email.sent': { inboxId: string; messageId: string };
  }
}

export type FolderRow = { id: string; inbox_id: string; path: string; name: string; kind: string };
export type Inbox = { id: string; connected_at: string };

/** A message as a server has it. */
export type Arrival = {
  uid: number;
  mail: ParsedMail;
  size: number;
  isRead: boolean;
  /** When the server got it, whatever the message says of itself. */
  arrivedAt: string;
  /** Only its beginning was fetched; the server says which files it has. */
  cut?: Pick<Head, 'files' | 'hasTextBehindFile'>;
};

export type Kept = { id: string; thread_id: string };

/**
 * Writes down what is new in a folder, and tells what is news. Messages that are here already, since they lie in another
 * folder or were moved, only get this place.
 */
export function keepMessages(
  db: Database,
  inbox: Inbox,
  folder: FolderRow,
  { arrivals, moved }: { arrivals: Arrival[]; moved: { uid: number; message: Kept }[] }
) {
  const threads = new Set<string>();
  const news: { name: 'email.arrived' | 'email.sent'; messageId: string }[] = [];
  for (const { uid, message } of moved) {
    addPlace(db, folder, uid, message.id);
    threads.add(message.thread_id);
  }
  for (const arrival of arrivals) {
    // Two of one piece can be the same message.
    const known = findKept(db, inbox.id, arrival.mail.identity);
    const message = known ?? addMessage(db, inbox.id, arrival);
    addPlace(db, folder, arrival.uid, message.id);
    threads.add(message.thread_id);
    if (!known && folder.kind !== 'junk' && folder.kind !== 'trash')
      noteCorrespondents(db, inbox.id, arrival.mail, { isSent: folder.kind === 'sent' });
    const isNews = !known && arrival.arrivedAt > inbox.connected_at;
    if (isNews && folder.kind === 'sent') news.push({ name: 'email.sent', messageId: message.id });
    if (isNews && !['sent', 'drafts', 'junk', 'trash'].includes(folder.kind))
      news.push({ name: 'email.arrived', messageId: message.id });
  }
  for (const thread of threads) refreshThread(db, thread);
  for (const { name, messageId } of news) emit(db, name, { inboxId: inbox.id, messageId });
}

/** A message that was sent from here. Its place is known once the folder of sent ones was read. */
export function keepSentMessage(db: Database, inbox: Inbox, { mail, size }: Pick<Arrival, 'mail' | 'size'>) {
  const known = findKept(db, inbox.id, mail.identity);
  if (known) return known;
  const arrivedAt = new Date().toISOString();
  const message = addMessage(db, inbox.id, { uid: 0, mail, size, isRead: true, arrivedAt });
  db.update('email_messages', message.id, { is_sent: true });
  noteCorrespondents(db, inbox.id, mail, { isSent: true });
  refreshThread(db, message.thread_id);
  emit(db, 'email.sent', { inboxId: inbox.id, messageId: message.id });
  return message;
}

export const findKept = (db: Database, inboxId: string, identity: string) =>
  db.one<Kept>(
    'SELECT id, thread_id FROM email_messages WHERE inbox_id = :inboxId AND identity = :identity',
    { inboxId, identity }
  );

/** A message in the folder of sent ones was sent by the owner; his address alone, anybody can write. */
function addPlace(db: Database, folder: FolderRow, uid: number, messageId: string) {
  db.run('INSERT OR REPLACE INTO email_places VALUES (:folderId, :uid, :messageId)', {
    folderId: folder.id,
    uid,
    messageId
  });
  if (folder.kind === 'sent') db.update('email_messages', messageId, { is_sent: true, is_read: true });
}

function addMessage(db: Database, inboxId: string, arrival: Arrival) {
  const { mail, size, isRead, arrivedAt } = arrival;
  const id = newId();
  // A time to come would keep the message on top for ever.
  const sentAt = mail.sentAt && mail.sentAt < arrivedAt ? mail.sentAt : arrivedAt;
  const number = freeNumber(db, Date.parse(sentAt) * 1000);
  const threadId = findThread(db, inboxId, mail.threadIds);
  db.insert('email_messages', {
    id,
    inbox_id: inboxId,
    thread_id: threadId,
    number,
    identity: mail.identity,
    header_id: mail.messageId,
    from_email: mail.from.email,
    from_name: mail.from.name,
    reply_to: mail.replyTo,
    recipients: JSON.stringify(mail.to),
    copies: JSON.stringify(mail.cc),
    subject: mail.subject,
    preview: mail.preview,
    sent_at: sentAt,
    is_sent: false,
    is_read: isRead,
    is_forged: mail.isForged,
    by_rule: mail.isForwardedByRule,
    size,
    arrived_at: arrivedAt
  });
  keepWords(db, { id, inbox_id: inboxId, number }, arrival);
  for (const [place, file] of filesOf(arrival).entries())
    db.insert('email_attachments', { id: newId(), message_id: id, place, ...file });
  return { id, thread_id: threadId };
}

/** What a message says now that it was read anew. Who has sent it, and when, stays as it was. */
export function keepAnew(db: Database, message: Kept & Numbered, arrival: Arrival) {
  const { id, thread_id: threadId } = message;
  keepWords(db, message, arrival);
  db.update('email_messages', id, { preview: arrival.mail.preview });
  for (const { part, filename, is_inline, is_document } of filesOf(arrival))
    db.run(
      `UPDATE email_attachments SET filename = :filename, is_inline = :is_inline, is_document = :is_document
       WHERE message_id = :id AND part = :part`,
      { id, part, filename, is_inline, is_document }
    );
  refreshThread(db, threadId);
}

type Numbered = { id: string; inbox_id: string; number: number };

/** Where they are shown, and where they are found. */
function keepWords(db: Database, { id, inbox_id: inboxId, number }: Numbered, { mail, size, cut }: Arrival) {
  db.run('INSERT OR REPLACE INTO email_bodies VALUES (:id, :html, :text, :truncated, :size)', {
    id,
    html: mail.html,
    text: mail.text,
    // Where a file has begun, the words before it are whole.
    truncated: cut !== undefined && (mail.files.length === 0 || Boolean(cut.hasTextBehindFile)),
    // Of one that can't be read this is all that is known.
    size: mail.isUnreadable ? size : mail.html.length || mail.text.length
  });
  db.run('INSERT OR REPLACE INTO email_index (rowid, inbox, text) VALUES (:number, :inbox, :text)', {
    number,
    inbox: wordOf(inboxId),
    text: mail.searchText
  });
}

function filesOf({ mail, cut }: Arrival) {
  // The beginning of a message holds only a part of its last file.
  const files = cut && cut.files.length >= mail.files.length ? cut.files : mail.files;
  return files.map(({ part, filename, mimeType, size, contentId, ...file }) => {
    // Many a program sends its invoices as a part of the text, which never shows them.
    const isInline = file.isInline && contentId !== '' && mail.html.includes(contentId);
    return {
      part,
      filename,
      mime_type: mimeType,
      size,
      content_id: contentId,
      is_inline: isInline,
      is_document: !isInline && kindOf(filename, '') !== 'other'
    };
  });
}

/** Messages of one moment stand side by side; some programs send thousands of them. */
function freeNumber(db: Database, wanted: number) {
  const most = 1000;
  for (let first = wanted; ; first += most) {
    const { last } = db.one<{ last: number | null }>(
      'SELECT max(number) AS last FROM email_messages WHERE number >= :first AND number < :first + :most',
      { first, most }
    )!;
    if (last === null) return first;
    if (last < first + most - 1) return last + 1;
  }
}

/** An inbox as a word of the index, so that a search never passes the mail of others. */
const wordOf = (inboxId: string) => inboxId.replaceAll('-', '');

/** How the index is asked for what has all words; nothing where nothing can be found. */
export function matchOf(inboxIds: readonly string[], text: string) {
  const words = foldText(text).match(/[\p{L}\p{N}]+/gu) ?? [];
  if (words.length === 0 || inboxIds.length === 0) return;
  const inboxes = inboxIds.map((id) => `inbox:${wordOf(id)}`).join(' OR ');
  return `(${inboxes}) AND ${words.map((word) => `text:"${word}"*`).join(' AND ')}`;
}

/**
 * The messages of these inboxes in which all words begin so, the newest first. `before` is the number of the last one that
 * is known already.
 */
export function findMessages(
  db: Database,
  inboxIds: readonly string[],
  text: string,
  { before = Number.MAX_SAFE_INTEGER, limit = 200 } = {}
) {
  const match = matchOf(inboxIds, text);
  if (!match) return [];
  return db.all<{ number: number; id: string; thread_id: string }>(
    `SELECT number, id, thread_id FROM email_messages WHERE number IN (
       SELECT rowid FROM email_index WHERE email_index MATCH :match AND rowid < :before
       ORDER BY rowid DESC LIMIT :limit
     ) ORDER BY number DESC`,
    { match, before, limit }
  );
}
