import { setTimeout } from 'node:timers/promises';
import {
  getEmailMessage,
  getEmailMessageBody,
  getEmailThreadMessages,
  listEmailThreads,
  listSharedEmailThreads,
  mailFolderKinds,
  moveEmailThread,
  setEmailThreadRead,
  type EmailMessage,
  type EmailThread,
  type MailPerson
} from '#contract/email.ts';
import { userIdOf, type Caller } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { handle, handleSlowly } from '../core/handle.ts';
import { Refusal } from '../core/refusal.ts';
import { nameFor, showNode, visitOf, type Visit } from '../drive/nodes.ts';
import {
  findOwnInbox,
  findOwnThread,
  findReadableMessage,
  findReadableThread,
  listOwnInboxes,
  type AttachmentRow,
  type MessageRow,
  type ThreadRow
} from './access.ts';
import { findMessages, matchOf } from './messages.ts';
import { openMailbox } from './providers.ts';
import { syncSoon } from './sync-job.ts';
import { refreshThread } from './threads.ts';

const pageLength = 50;

/** Where a list goes on: after the thread with this time and id. */
const cursorOf = ({ last_message_at: at, id }: { last_message_at: string; id: string }) => `${at} ${id}`;
function readCursor(cursor = '') {
  const [at = '', id = ''] = cursor.split(' ');
  // Behind every time there is.
  return { at: at || '~', id };
}

handle(listEmailThreads, (call) => {
  const { db, query } = call;
  const inboxes = query.inbox_id ? [findOwnInbox(call, query.inbox_id)] : listOwnInboxes(call);
  const ids = inboxes.map(({ id }) => id);
  const { limit = pageLength } = query;
  if (query.q?.trim()) return searchThreads(db, ids, { ...query, limit });

  const { at, id } = readCursor(query.cursor);
  const values = { at, id, limit: limit + 1 };
  const isBefore = '(lying.last_message_at, lying.thread_id) < (:at, :id)';
  const places = query.label
    ? db.all<{ thread_id: string; last_message_at: string }>(
        `SELECT lying.thread_id, lying.last_message_at
         FROM email_thread_labels CROSS JOIN email_thread_folders lying
           ON lying.thread_id = email_thread_labels.thread_id
         CROSS JOIN email_folders ON email_folders.id = folder_id
         WHERE label_id = :label AND inbox_id IN (SELECT value FROM json_each(:ids)) AND ${isBefore}
         GROUP BY lying.thread_id HAVING ${isKept}
         ORDER BY lying.last_message_at DESC, lying.thread_id DESC LIMIT :limit`,
        { ...values, ids: JSON.stringify(ids), label: query.label }
      )
    : // Each folder's newest stand ready in its own order; all together they are few.
      foldersOf(db, ids, query.folder)
        .flatMap((folder) =>
          db.all<{ thread_id: string; last_message_at: string }>(
            `SELECT thread_id, last_message_at FROM email_thread_folders lying
             WHERE folder_id = :folderId AND ${isBefore}
             ORDER BY last_message_at DESC, thread_id DESC LIMIT :limit`,
            { ...values, folderId: folder.id }
          )
        )
        .sort((a, b) => (cursorOf({ ...a, id: a.thread_id }) < cursorOf({ ...b, id: b.thread_id }) ? 1 : -1));
  const wanted = [...new Set(places.map(({ thread_id }) => thread_id))].slice(0, limit + 1);
  return pageOf(db, findThreads(db, wanted), limit);
});

/** Of a thread's folders: it wasn't thrown away, nor is it spam. What the user has answered still lies among the sent. */
const isKept = "(max(kind NOT IN ('junk', 'trash', 'sent')) OR NOT max(kind IN ('junk', 'trash')))";

/** The folders of a kind, or one by its id; without either all but spam and trash. */
function foldersOf(db: Database, inboxIds: string[], folder = '') {
  const isKind = (mailFolderKinds as readonly string[]).includes(folder);
  return db.all<{ id: string }>(
    `SELECT id FROM email_folders WHERE inbox_id IN (SELECT value FROM json_each(:ids))
     AND ${isKind ? 'kind = :folder' : folder ? 'id = :folder' : "kind NOT IN ('junk', 'trash')"}`,
    { ids: JSON.stringify(inboxIds), ...(folder && { folder }) }
  );
}

function findThreads(db: Database, ids: string[]) {
  const rows = new Map(
    db
      .all<ThreadRow>('SELECT * FROM email_threads WHERE id IN (SELECT value FROM json_each(:ids))', {
        ids: JSON.stringify(ids)
      })
      .map((row) => [row.id, row])
  );
  return ids.flatMap((id) => rows.get(id) ?? []);
}

function pageOf(db: Database, rows: ThreadRow[], limit: number) {
  const page = rows.slice(0, limit);
  const last = page.at(-1);
  return {
    threads: showThreads(db, page),
    next_cursor: rows.length > limit && last ? cursorOf(last) : null
  };
}

/** By their newest message that has the words. The cursor is its number. */
function searchThreads(
  db: Database,
  inboxIds: string[],
  { q = '', limit, cursor, folder }: { q?: string; limit: number; cursor?: string; folder?: string }
) {
  const folders = JSON.stringify(folder ? foldersOf(db, inboxIds, folder).map(({ id }) => id) : []);
  /** Those that lie elsewhere; what was just sent or moved may lie nowhere yet. */
  const hidden = (ids: string[]) =>
    db
      .all<{ thread_id: string }>(
        `SELECT thread_id FROM email_thread_folders JOIN email_folders ON email_folders.id = folder_id
         WHERE thread_id IN (SELECT value FROM json_each(:ids)) GROUP BY thread_id
         HAVING NOT ${folder ? 'max(folder_id IN (SELECT value FROM json_each(:folders)))' : isKept}`,
        { ids: JSON.stringify(ids), ...(folder && { folders }) }
      )
      .map(({ thread_id }) => thread_id);
  const threads = new Map<string, number>();
  let before = cursor ? Number(cursor) : undefined;
  let isEnd = false;
  // Long conversations have many hits, so one look may not fill a page.
  for (let looks = 0; looks < 20 && !isEnd && threads.size <= limit; looks += 1) {
    const hits = findMessages(db, inboxIds, q, { before });
    const others = new Set(hidden(hits.map(({ thread_id }) => thread_id)));
    for (const { thread_id, number } of hits) {
      if (!others.has(thread_id) && !threads.has(thread_id) && threads.size <= limit)
        threads.set(thread_id, number);
    }
    before = hits.at(-1)?.number;
    isEnd = hits.length < 200;
  }
  const found = [...threads].slice(0, limit);
  return {
    threads: showThreads(
      db,
      findThreads(
        db,
        found.map(([id]) => id)
      )
    ),
    next_cursor: threads.size > limit ? String(found.at(-1)![1]) : isEnd ? null : String(before)
  };
}

export function showThreads(db: Database, rows: ThreadRow[]): EmailThread[] {
  const ids = JSON.stringify(rows.map(({ id }) => id));
  const labels = Map.groupBy(
    db.all<{ thread_id: string; name: string }>(
      `SELECT thread_id, name FROM email_thread_labels JOIN email_labels ON email_labels.id = label_id
       WHERE thread_id IN (SELECT value FROM json_each(:ids)) ORDER BY name`,
      { ids }
    ),
    ({ thread_id }) => thread_id
  );
  const shared = new Set(
    db
      .all<{ thread_id: string }>(
        'SELECT DISTINCT thread_id FROM email_shares WHERE thread_id IN (SELECT value FROM json_each(:ids))',
        { ids }
      )
      .map(({ thread_id }) => thread_id)
  );
  return rows.map((row) => ({
    ...row,
    participants: JSON.parse(row.participants) as MailPerson[],
    labels: labels.get(row.id)?.map(({ name }) => name) ?? [],
    has_attachments: Boolean(row.has_attachments),
    has_document: Boolean(row.has_document),
    has_meeting: Boolean(row.has_meeting),
    is_shared: shared.has(row.id)
  }));
}

handle(listSharedEmailThreads, ({ db, caller, company, query }) => {
  const { limit = pageLength } = query;
  const { at, id } = readCursor(query.cursor);
  const sharedSql = `FROM email_shares JOIN email_threads ON email_threads.id = thread_id
    JOIN email_inboxes ON email_inboxes.id = inbox_id
    WHERE email_shares.user_id = :userId AND company_id = :companyId`;
  const values = { userId: userIdOf(caller), companyId: company.id };
  const isSearch = Boolean(query.q?.trim());
  const inboxes = isSearch
    ? db.all<{ inbox_id: string }>(`SELECT DISTINCT inbox_id ${sharedSql}`, values)
    : [];
  const match = matchOf(
    inboxes.map(({ inbox_id: inboxId }) => inboxId),
    query.q ?? ''
  );
  // Of a whole mailbox only what is shared is looked at.
  const hasWords = `EXISTS (SELECT 1 FROM email_messages WHERE thread_id = email_threads.id AND number IN (
    SELECT rowid FROM email_index WHERE email_index MATCH :match))`;
  const rows = db.all<ThreadRow>(
    `SELECT email_threads.* ${sharedSql} AND (last_message_at, email_threads.id) < (:at, :id)
       AND ${match ? hasWords : !isSearch}
     ORDER BY last_message_at DESC, email_threads.id DESC LIMIT :limit`,
    { ...values, at, id, limit: limit + 1, ...(match && { match }) }
  );
  const { total } = db.one<{ total: number }>(`SELECT count(*) AS total ${sharedSql}`, values)!;
  const { threads, next_cursor } = pageOf(db, rows, limit);
  // Labels are their owner's notes to himself.
  return { threads: threads.map((thread) => ({ ...thread, labels: [] })), next_cursor, total };
});

handle(getEmailThreadMessages, (call) => {
  const { db, params } = call;
  const thread = findReadableThread(call, params.threadId);
  const rows = db.all<MessageRow>(
    'SELECT * FROM email_messages WHERE thread_id = :id ORDER BY sent_at, number',
    { id: thread.id }
  );
  const messages = showMessages(call, rows);
  const last = rows.at(-1);
  return {
    messages,
    ...(last && { last_message_body: { ...readBody(db, last.id), message_id: last.id } })
  };
});

handle(getEmailMessage, (call) => showMessages(call, [findReadableMessage(call, call.params.messageId)])[0]!);

handle(getEmailMessageBody, (call) => readBody(call.db, findReadableMessage(call, call.params.messageId).id));

export function readBody(db: Database, messageId: string) {
  const body = db.one<{ html: string; text: string; truncated: number; size: number }>(
    'SELECT html, text, truncated, size FROM email_bodies WHERE message_id = :messageId',
    { messageId }
  )!;
  return {
    body_html: body.html,
    body_text: body.text,
    truncated: Boolean(body.truncated),
    body_size: body.size
  };
}

type Reader = { db: Database; caller: Caller; now: string };

export function showMessages(call: Reader, rows: MessageRow[]): EmailMessage[] {
  const { db } = call;
  const visit = visitOf(call);
  const files = Map.groupBy(
    db.all<AttachmentRow>(
      `SELECT * FROM email_attachments WHERE message_id IN (SELECT value FROM json_each(:ids))
       ORDER BY message_id, place`,
      { ids: JSON.stringify(rows.map(({ id }) => id)) }
    ),
    ({ message_id }) => message_id
  );
  return rows.map((row) => ({
    id: row.id,
    thread_id: row.thread_id,
    inbox_id: row.inbox_id,
    from: row.from_email,
    from_name: row.from_name,
    reply_to: row.reply_to,
    to: JSON.parse(row.recipients) as MailPerson[],
    cc: JSON.parse(row.copies) as MailPerson[],
    subject: row.subject,
    sent_at: row.sent_at,
    preview: row.preview,
    is_read: Boolean(row.is_read),
    is_sent: Boolean(row.is_sent),
    attachments: (files.get(row.id) ?? []).map((file) => ({
      attachment_id: file.id,
      filename: file.filename,
      mime_type: file.mime_type,
      size: file.size,
      content_id: file.content_id,
      is_inline: Boolean(file.is_inline),
      saved_to_drive: file.saved_node_id !== null,
      saved_path: savedPath(visit, file)
    }))
  }));
}

/** The folder in which a file was saved, as far as the reader sees it. */
function savedPath(visit: Visit, { saved_node_id: id }: AttachmentRow) {
  if (id === null || !nameFor(visit, id)) return '';
  return pathTo(visit, showNode(visit, id).parent_id);
}

/** Drive and folders, as people name a place. */
export function pathTo(visit: Visit, folderId: string | null) {
  const names: string[] = [];
  for (let id = folderId; id;) {
    if (!nameFor(visit, Number(id))) break;
    const folder = showNode(visit, Number(id));
    names.unshift(folder.parent_id ? folder.name : (folder.workspace?.name ?? folder.name));
    id = folder.parent_id;
  }
  return names.join(' / ');
}

handle(setEmailThreadRead, (call) => {
  const { db, params, body } = call;
  const { id, inbox_id: inboxId } = findOwnThread(call, params.threadId);
  const changed = db.run(
    `UPDATE email_messages SET is_read = :read, wanted_read = :read
     WHERE thread_id = :id AND is_read <> :read AND is_sent = 0`,
    { id, read: body.read }
  );
  if (!changed) return;
  refreshThread(db, id);
  syncSoon(db, findOwnInbox(call, inboxId));
});

/** What was moved a moment ago can be moved again, for instance back, once its new folder was read. */
async function untilPlaced(db: Database, threadId: string) {
  const isOnItsWay = () =>
    db.one(
      `SELECT 1 FROM email_messages WHERE thread_id = :threadId AND id IN (SELECT message_id FROM email_unplaced)`,
      { threadId }
    );
  for (let looks = 0; isOnItsWay(); looks += 1) {
    if (looks === 40)
      throw new Refusal(409, 'MESSAGE_MOVING', 'This message is still on its way to its folder');
    await setTimeout(250);
  }
}

handleSlowly(moveEmailThread, async (call) => {
  const { db, service, params, body, change } = call;
  const thread = findOwnThread(call, params.threadId);
  const inbox = findOwnInbox(call, thread.inbox_id);
  const target = db.one<{ path: string }>(
    'SELECT path FROM email_folders WHERE inbox_id = :inboxId AND kind = :kind',
    { inboxId: inbox.id, kind: body.folder }
  );
  if (!target) throw new Refusal(409, 'MAIL_FOLDER_MISSING', 'This mailbox has no such folder');
  await untilPlaced(db, thread.id);
  const places = db.all<{ folder_id: string; path: string; uid: number }>(
    `SELECT folder_id, path, uid FROM email_places JOIN email_folders ON email_folders.id = folder_id
     JOIN email_messages ON email_messages.id = message_id
     WHERE thread_id = :id AND kind <> 'sent' AND path <> :path`,
    { id: thread.id, path: target.path }
  );
  const mailbox = await openMailbox(service, inbox);
  try {
    for (const [path, inFolder] of Map.groupBy(places, (place) => place.path)) {
      await mailbox.in(path, (folder) =>
        folder.move(
          inFolder.map(({ uid }) => uid),
          target.path
        )
      );
    }
  } finally {
    mailbox.close();
  }
  change(() => {
    for (const { folder_id: folderId, uid } of places)
      db.run('DELETE FROM email_places WHERE folder_id = :folderId AND uid = :uid', { folderId, uid });
    refreshThread(db, thread.id);
    // Their new places are known once the folder was read.
    syncSoon(db, inbox);
  });
});
