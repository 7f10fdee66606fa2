import { v7 as newId } from 'uuid';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Database } from '../core/database.ts';
import { watchDeletedFiles } from '../core/files.ts';
import { inThreads } from '../core/workers.ts';
import type { Mailbox, OpenFolder, RemoteFolder } from './mailbox.ts';
import { findKept, keepMessages, type Arrival, type FolderRow, type Inbox } from './messages.ts';
import { parseMail } from './parse-mail.ts';
import type * as parsing from './parse-mail.ts';
import { refreshThread } from './threads.ts';

const elsewhere = inThreads<typeof parsing>(new URL('./parse-mail.ts', import.meta.url), { seconds: 30 });

/** Of a longer message the beginning is enough to read it here; its files are fetched when somebody wants them. */
const wholeUpTo = 256 * 1024;
/** What is longer is read in another thread: shorter ones would take longer to be sent there than to be read. */
const readHereUpTo = 32 * 1024;
/** So many come at once, the newest first. */
const piece = 25;

type Round = { stopped: () => boolean };

/**
 * Brings the messages of a mailbox up to date: what came, left, moved or was marked. A message that lies nowhere may be
 * on its way to another folder: it is gone if a whole round, begun after it was missed, doesn't find it.
 */
export async function syncMailbox(db: Database, inbox: Inbox, mailbox: Mailbox, round: Round) {
  const missed = messagesWithoutPlace(db, inbox.id);
  const folders = keepFolders(
    db,
    inbox.id,
    (await mailbox.folders()).filter(({ kind }) => kind !== 'drafts')
  );
  // The inbox first: that is what people wait for.
  for (const folder of folders) {
    if (round.stopped()) return;
    await mailbox.in(folder.path, (open) => syncFolder(db, inbox, folder, open, round));
  }
  if (round.stopped()) return;
  const still = new Set(messagesWithoutPlace(db, inbox.id).map(({ id }) => id));
  forget(
    db,
    missed.filter(({ id }) => still.has(id))
  );
}

/** What was just sent from here may not lie in its folder yet. */
const messagesWithoutPlace = (db: Database, inboxId: string) =>
  db.all<{ id: string; thread_id: string }>(
    `SELECT id, thread_id FROM email_unplaced CROSS JOIN email_messages ON id = message_id
     WHERE inbox_id = :inboxId AND arrived_at < :before`,
    { inboxId, before: new Date(Date.now() - 10 * 60_000).toISOString() }
  );

function forget(db: Database, messages: { id: string; thread_id: string }[]) {
  if (messages.length === 0) return;
  const tellOfFiles = watchDeletedFiles(db);
  db.transaction(() => {
    for (const { id } of messages) db.run('DELETE FROM email_messages WHERE id = :id', { id });
    for (const thread of new Set(messages.map(({ thread_id }) => thread_id))) refreshThread(db, thread);
    tellOfFiles();
  });
}

/** The folders as they are at the provider now; one that is gone leaves its messages without a place. */
function keepFolders(db: Database, inboxId: string, remote: RemoteFolder[]): FolderRow[] {
  const known = db.all<FolderRow>('SELECT * FROM email_folders WHERE inbox_id = :inboxId', { inboxId });
  db.transaction(() => {
    for (const { id, path } of known) {
      if (!remote.some((folder) => folder.path === path))
        db.run('DELETE FROM email_folders WHERE id = :id', { id });
    }
    for (const { path, name, kind } of remote) {
      const folder = known.find((one) => one.path === path);
      if (!folder) db.insert('email_folders', { id: newId(), inbox_id: inboxId, path, name, kind });
      else if (folder.name !== name || folder.kind !== kind)
        db.update('email_folders', folder.id, { name, kind });
    }
  });
  return db.all<FolderRow>(
    `SELECT * FROM email_folders WHERE inbox_id = :inboxId
     ORDER BY kind <> 'inbox', kind <> 'sent', kind <> 'other', path`,
    { inboxId }
  );
}

async function syncFolder(db: Database, inbox: Inbox, folder: FolderRow, open: OpenFolder, round: Round) {
  const { validity, modseq } = db.one<{ validity: string; modseq: string }>(
    'SELECT validity, modseq FROM email_folders WHERE id = :id',
    { id: folder.id }
  )!;
  const countsAnew = validity !== open.validity;
  if (!countsAnew && open.modseq !== '' && open.modseq === modseq && open.count === countPlaces(db, folder))
    return;
  // The messages stay, and get new places.
  if (countsAnew) db.run('DELETE FROM email_places WHERE folder_id = :id', { id: folder.id });

  const there = await open.list();
  const here = new Map(
    db
      .all<{ uid: number; message_id: string }>(
        'SELECT uid, message_id FROM email_places WHERE folder_id = :id',
        { id: folder.id }
      )
      .map(({ uid, message_id }) => [uid, message_id])
  );
  const now = new Set(there);
  dropPlaces(
    db,
    folder,
    [...here.keys()].filter((uid) => !now.has(uid))
  );

  const isNew = there.filter((uid) => !here.has(uid)).sort((a, b) => a - b);
  for (let end = isNew.length; end > 0; end -= piece) {
    if (round.stopped()) return;
    await fetchPiece(db, inbox, folder, open, isNew.slice(Math.max(0, end - piece), end));
  }
  if (here.size > 0 && !countsAnew && (open.modseq === '' || open.modseq !== modseq))
    takeMarks(db, folder, await open.marks(modseq));
  // Only now: what was cut short before is looked at again.
  db.update('email_folders', folder.id, { validity: open.validity, modseq: open.modseq });
}

const countPlaces = (db: Database, { id }: FolderRow) =>
  db.one<{ count: number }>('SELECT count(*) AS count FROM email_places WHERE folder_id = :id', { id })!
    .count;

function dropPlaces(db: Database, { id: folderId }: FolderRow, uids: number[]) {
  if (uids.length === 0) return;
  db.transaction(() => {
    const threads = db.all<{ thread_id: string }>(
      `SELECT DISTINCT thread_id FROM email_places JOIN email_messages ON email_messages.id = message_id
       WHERE folder_id = :folderId AND uid IN (SELECT value FROM json_each(:uids))`,
      { folderId, uids: JSON.stringify(uids) }
    );
    db.run(
      'DELETE FROM email_places WHERE folder_id = :folderId AND uid IN (SELECT value FROM json_each(:uids))',
      { folderId, uids: JSON.stringify(uids) }
    );
    for (const { thread_id } of threads) refreshThread(db, thread_id);
  });
}

async function fetchPiece(db: Database, inbox: Inbox, folder: FolderRow, open: OpenFolder, uids: number[]) {
  const heads = await open.heads(uids);
  const moved = heads.flatMap(({ uid, identity }) => {
    const message = findKept(db, inbox.id, identity);
    return message ? [{ uid, message }] : [];
  });
  const known = new Set(moved.map(({ uid }) => uid));
  const fresh = heads.filter(({ uid }) => !known.has(uid));
  const isLong = new Set(fresh.filter(({ size }) => size > wholeUpTo).map(({ uid }) => uid));
  const sources = new Map([
    ...(await open.sources(fresh.flatMap(({ uid }) => (isLong.has(uid) ? [] : [uid])))),
    ...(await open.sources([...isLong], wholeUpTo))
  ]);
  const arrivals: Arrival[] = [];
  for (const { uid, size, isRead, arrivedAt, files, hasTextBehindFile } of fresh) {
    const source = sources.get(uid);
    // Deleted meanwhile.
    if (!source) continue;
    const mail = await (source.length > readHereUpTo
      ? elsewhere.parseMail({ source, size })
      : parseMail({ source, size }));
    arrivals.push({
      uid,
      mail,
      size,
      isRead,
      arrivedAt,
      ...(isLong.has(uid) && { cut: { files, hasTextBehindFile } })
    });
    await nextTurn();
  }
  db.transaction(() => keepMessages(db, inbox, folder, { arrivals, moved }));
}

/** A mark that was set here holds until the provider has taken it. */
function takeMarks(db: Database, { id: folderId }: FolderRow, marks: { uid: number; isRead: boolean }[]) {
  db.transaction(() => {
    const threads = new Set<string>();
    for (const { uid, isRead } of marks) {
      const changed = db.one<{ thread_id: string }>(
        `UPDATE email_messages SET is_read = :isRead
         WHERE id = (SELECT message_id FROM email_places WHERE folder_id = :folderId AND uid = :uid)
           AND is_read <> :isRead AND wanted_read IS NULL RETURNING thread_id`,
        { folderId, uid, isRead }
      );
      if (changed) threads.add(changed.thread_id);
    }
    for (const thread of threads) refreshThread(db, thread);
  });
}

/** Tells the provider what was read here. */
export async function pushMarks(db: Database, inboxId: string, mailbox: Mailbox) {
  const marks = db.all<{ id: string; path: string; uid: number; wanted_read: number }>(
    `SELECT email_messages.id, path, uid, wanted_read FROM email_messages
     JOIN email_places ON message_id = email_messages.id JOIN email_folders ON email_folders.id = folder_id
     WHERE email_messages.inbox_id = :inboxId AND wanted_read IS NOT NULL`,
    { inboxId }
  );
  for (const [path, ofFolder] of Map.groupBy(marks, (mark) => mark.path)) {
    await mailbox.in(path, async (folder) => {
      for (const { uid, wanted_read } of ofFolder) await folder.setRead(uid, Boolean(wanted_read));
    });
  }
  db.transaction(() => {
    for (const { id, wanted_read } of marks) {
      db.run('UPDATE email_messages SET wanted_read = NULL WHERE id = :id AND wanted_read = :wanted_read', {
        id,
        wanted_read
      });
    }
  });
}
