import { v7 as newId } from 'uuid';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Database } from '../core/database.ts';
import { watchDeletedFiles } from '../core/files.ts';
import { mailReader } from './mail-reader.ts';
import type { Head, Mailbox, OpenFolder, RemoteFolder } from './mailbox.ts';
import { findKept, keepMessages, type Arrival, type FolderRow, type Inbox } from './messages.ts';
import type { MailSource, ParsedMail } from './parse-mail.ts';
import { isClosed, listDue, mayComeYet, release, setAside, waitLonger } from './stuck.ts';
import { refreshThread } from './threads.ts';

/** Of a longer message the beginning is enough to read it here; its files are fetched when somebody wants them. */
export const wholeUpTo = 256 * 1024;
/** So many come at once, the newest first. */
const piece = 25;
/** So many of them are written down before others get their turn. */
const atOnce = 5;
/** So many are compared before others get their turn. */
const slice = 2000;

type Round = {
  mailbox: Mailbox;
  stopped: () => boolean;
};

/**
 * Brings the messages of a mailbox up to date: what came, left, moved or was marked. A message that lies nowhere may be
 * on its way to another folder: it is gone if a whole round, begun after it was missed, doesn't find it.
 */
export async function syncMailbox(db: Database, inbox: Inbox, round: Round) {
  const { mailbox, stopped } = round;
  const missed = messagesWithoutPlace(db, inbox.id);
  const folders = keepFolders(
    db,
    inbox.id,
    (await mailbox.folders()).filter(({ kind }) => kind !== 'drafts')
  );
  // The inbox first: that is what people wait for.
  for (const folder of folders) {
    if (stopped()) return;
    if (isClosed(db, folder)) continue;
    try {
      await mailbox.in(folder.path, (open) => syncFolder(db, inbox, folder, open, round));
      release(db, folder, 0);
    } catch (error) {
      // A folder that the server keeps closed is no reason to miss the others.
      if (folder.kind === 'inbox' || stopped() || !(await mailbox.isOpen())) throw error;
      console.error(`[email] ${inbox.id}, ${folder.path}:`, error);
      waitLonger(db, folder, 0);
    }
  }
  // What was moved may be among those that the server doesn't hand over.
  if (stopped() || mayComeYet(db, inbox.id)) return;
  const still = new Set(messagesWithoutPlace(db, inbox.id).map(({ id }) => id));
  forget(
    db,
    missed.filter(({ id }) => still.has(id))
  );
}

/** What was just sent from here may not lie in its folder yet, and never does where the mailbox has none for it. */
const messagesWithoutPlace = (db: Database, inboxId: string) =>
  db.all<{ id: string; thread_id: string }>(
    `SELECT id, thread_id FROM email_unplaced CROSS JOIN email_messages ON id = message_id
     WHERE inbox_id = :inboxId AND arrived_at < :before
       AND (is_sent = 0 OR EXISTS (SELECT 1 FROM email_folders WHERE inbox_id = :inboxId AND kind = 'sent'))
       AND id NOT IN (SELECT answer ->> 'message_id' FROM email_drafts WHERE inbox_id = :inboxId AND is_unfiled = 1
         AND answer IS NOT NULL)`,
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
  const due = listDue(db, folder);
  const isSame = open.modseq !== '' && open.modseq === modseq && open.count === countKnown(db, folder);
  if (!countsAnew && isSame && due.length === 0) return;
  // The messages stay, and get new places.
  if (countsAnew) {
    await forgetPlaces(db, folder);
    db.update('email_folders', folder.id, { validity: open.validity, modseq: '' });
  }

  const hadMessages = countKnown(db, folder) > 0;
  const missing = await comparePlaces(db, folder, await open.list());
  const fetch = (uids: number[]) => fetchPiece(db, inbox, folder, open, uids);
  for (let end = missing.length; end > 0; end -= piece) {
    if (round.stopped()) return;
    const uids = missing.slice(Math.max(0, end - piece), end);
    try {
      await fetch(uids);
    } catch (error) {
      if (round.stopped()) throw error;
      setAside(db, folder, uids);
      // A server that hands over none of them has another trouble than a single message.
      if (!(await round.mailbox.isOpen())) throw error;
      const fetched = await fetchAlone(db, folder, listDue(db, folder), fetch, round);
      if (fetched === 0 && uids.length > 1) throw error;
    }
  }
  // They have failed before, and may do so again: what is new comes first.
  if (!countsAnew) await fetchAlone(db, folder, due, fetch, round);
  if (hadMessages && !countsAnew && (open.modseq === '' || open.modseq !== modseq))
    await takeMarks(db, folder, await open.marks(modseq));
  // Only now: what was cut short before is looked at again.
  db.update('email_folders', folder.id, { modseq: open.modseq });
}

/** Answers how many of them the server has handed over. */
async function fetchAlone(
  db: Database,
  folder: FolderRow,
  uids: number[],
  fetch: (uids: number[]) => Promise<void>,
  { stopped, mailbox }: Round
) {
  let fetched = 0;
  for (const uid of uids) {
    if (stopped()) break;
    // Before it is asked for: the line may not outlive that.
    waitLonger(db, folder, uid);
    try {
      await fetch([uid]);
      release(db, folder, uid);
      fetched += 1;
    } catch (error) {
      if (stopped() || !(await mailbox.isOpen())) throw error;
      console.error(`[email] message ${uid} in ${folder.path}:`, error);
    }
  }
  return fetched;
}

const knownSql = `
  SELECT uid FROM email_places WHERE folder_id = :id UNION ALL
  SELECT uid FROM email_stuck WHERE folder_id = :id AND uid > 0`;
const countKnown = (db: Database, { id }: FolderRow) =>
  db.one<{ count: number }>(`SELECT count(*) AS count FROM (${knownSql})`, { id })!.count;

/** Which messages of the folder aren't known yet. Those that are gone there lose their place. */
async function comparePlaces(db: Database, folder: FolderRow, there: number[]) {
  const sorted = there.toSorted((one, other) => one - other);
  const missing: number[] = [];
  let from = 0;
  for (let start = 0; start === 0 || start < sorted.length; start += slice) {
    const some = new Set(sorted.slice(start, start + slice));
    const to = start + slice < sorted.length ? sorted[start + slice - 1]! : Number.MAX_SAFE_INTEGER;
    const known = new Set(
      db
        .all<{ uid: number }>(`SELECT uid FROM (${knownSql}) WHERE uid > :from AND uid <= :to`, {
          id: folder.id,
          from,
          to
        })
        .map(({ uid }) => uid)
    );
    missing.push(...some.difference(known));
    await dropPlaces(db, folder, [...known.difference(some)]);
    from = to;
    await nextTurn();
  }
  return missing;
}

async function forgetPlaces(db: Database, folder: FolderRow) {
  release(db, folder);
  for (let gone = 1; gone > 0; await nextTurn()) {
    gone = db.run(
      `DELETE FROM email_places WHERE folder_id = :id AND uid IN
         (SELECT uid FROM email_places WHERE folder_id = :id LIMIT ${slice})`,
      { id: folder.id }
    );
  }
}

async function dropPlaces(db: Database, folder: FolderRow, gone: number[]) {
  for (let start = 0; start < gone.length; start += 100) {
    const values = { folderId: folder.id, uids: JSON.stringify(gone.slice(start, start + 100)) };
    const areGone = 'folder_id = :folderId AND uid IN (SELECT value FROM json_each(:uids))';
    db.transaction(() => {
      const threads = db.all<{ thread_id: string }>(
        `SELECT DISTINCT thread_id FROM email_places JOIN email_messages ON email_messages.id = message_id
         WHERE ${areGone}`,
        values
      );
      db.run(`DELETE FROM email_places WHERE ${areGone}`, values);
      db.run(`DELETE FROM email_stuck WHERE ${areGone}`, values);
      for (const { thread_id } of threads) refreshThread(db, thread_id);
    });
    await nextTurn();
  }
}

async function fetchPiece(db: Database, inbox: Inbox, folder: FolderRow, open: OpenFolder, uids: number[]) {
  const heads = await open.heads(uids);
  const moved = heads.flatMap(({ uid, identity }) => {
    const message = findKept(db, inbox.id, identity);
    return message ? [{ uid, message }] : [];
  });
  const known = new Set(moved.map(({ uid }) => uid));
  const fresh = heads.filter(({ uid }) => !known.has(uid));
  const arrivals = await readArrivals(open, fresh);
  if (arrivals.length < fresh.length) {
    // Deleted meanwhile, or never handed over.
    if (uids.length === 1) throw new Error('The server has no content for this message');
    const there = new Set(arrivals.map(({ uid }) => uid));
    setAside(
      db,
      folder,
      fresh.flatMap(({ uid }) => (there.has(uid) ? [] : [uid]))
    );
  }
  db.transaction(() => keepMessages(db, inbox, folder, { arrivals: [], moved }));
  // Others get their answers in between.
  for (let start = 0; start < arrivals.length; start += atOnce) {
    const some = arrivals.slice(start, start + atOnce);
    db.transaction(() => keepMessages(db, inbox, folder, { arrivals: some, moved: [] }));
    await nextTurn();
  }
}

/** Fetches and reads these messages, as far as the server hands them over. */
export async function readArrivals(open: OpenFolder, heads: Head[]): Promise<Arrival[]> {
  const isLong = new Set(heads.filter(({ size }) => size > wholeUpTo).map(({ uid }) => uid));
  const sources = new Map([
    ...(await open.sources(heads.flatMap(({ uid }) => (isLong.has(uid) ? [] : [uid])))),
    ...(await open.sources([...isLong], wholeUpTo))
  ]);
  const there = heads.filter(({ uid }) => sources.has(uid));
  const mails = await readMails(there.map(({ uid, size }) => ({ source: sources.get(uid)!, size })));
  return there.map(({ uid, size, isRead, arrivedAt, files, hasTextBehindFile }, place) => ({
    uid,
    mail: mails[place]!,
    size,
    isRead,
    arrivedAt,
    ...(isLong.has(uid) && { cut: { files, hasTextBehindFile } })
  }));
}

/** Of one that takes its reader too long, or too much memory, the head is all that is known. */
async function readMails(mails: MailSource[]): Promise<ParsedMail[]> {
  try {
    return mails.length > 0 ? await mailReader.parseMails(mails) : [];
  } catch {
    const [first] = mails;
    if (mails.length === 1) return [await mailReader.parseHead(first!)];
    const read: ParsedMail[] = [];
    for (const mail of mails) read.push(...(await readMails([mail])));
    return read;
  }
}

/** A mark that was set here holds until the provider has taken it. */
async function takeMarks(
  db: Database,
  { id: folderId }: FolderRow,
  marks: { uid: number; isRead: boolean }[]
) {
  for (let start = 0; start < marks.length; start += slice) {
    db.transaction(() => {
      const threads = new Set<string>();
      for (const { uid, isRead } of marks.slice(start, start + slice)) {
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
    await nextTurn();
  }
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
    try {
      await mailbox.in(path, async (folder) => {
        for (const { uid, wanted_read } of ofFolder) await folder.setRead(uid, Boolean(wanted_read));
      });
    } catch (error) {
      // Where nothing can be marked, the provider's own marks count again.
      if (!(await mailbox.isOpen())) throw error;
      console.error(`[email] ${inboxId}, ${path}:`, error);
    }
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
