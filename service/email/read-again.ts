import { setImmediate as nextTurn } from 'node:timers/promises';
import { defineStep, type Database } from '../core/database.ts';
import { again, defineJob } from '../core/jobs.ts';
import type { Mailbox } from './mailbox.ts';
import { keepAnew } from './messages.ts';
import { openMailbox } from './providers.ts';
import { readArrivals, wholeUpTo } from './sync.ts';
import { findInbox, later, minute } from './sync-job.ts';

// Messages used to be kept without the words below a long picture, or with letters of another code page. Their mailbox
// still has them as they were written.

const job = 'EMAIL_READ_AGAIN';
defineStep(
  '2027-01-16 email: what was cut or misread is read again',
  `INSERT INTO jobs (id, type, company_id, line, status, can_stop, input, created_at, start_at)
     SELECT '${job}-' || id, '${job}', company_id, id, 'queued', 1, json_object('inboxId', id, 'after', ''),
       strftime('%Y-%m-%dT%H:%M:%fZ', 'now'), strftime('%Y-%m-%dT%H:%M:%fZ', 'now')
     FROM email_inboxes`
);

/** So many are looked through before others get their turn, and asked for in one go. */
const slice = 500;
const piece = 25;

type Message = { id: string; inbox_id: string; thread_id: string; number: number; identity: string };

/** The next ones that may have been cut or misread, and up to where that is known. */
function findFaulty(db: Database, inboxId: string, after: string) {
  const rows = db.all<Message & { isFaulty: number }>(
    `SELECT id, inbox_id, thread_id, number, identity,
       (preview GLOB '*[æðèÆÐÈ]*' OR EXISTS (
         SELECT 1 FROM email_attachments WHERE message_id = email_messages.id AND filename GLOB '*[æðèÆÐÈ\ufffd]*'
       ) OR size > :wholeUpTo AND (SELECT truncated FROM email_bodies WHERE message_id = email_messages.id)) AS isFaulty
     FROM email_messages WHERE inbox_id = :inboxId AND identity > :after ORDER BY identity LIMIT ${slice}`,
    { inboxId, after, wholeUpTo }
  );
  const faulty = rows.filter(({ isFaulty }) => isFaulty).slice(0, piece);
  const last = faulty.length === piece ? faulty.at(-1) : rows.at(-1);
  return { faulty, last: last?.identity };
}

defineJob<{ inboxId: string; after: string }>(job, async (running, { inboxId, after }) => {
  const { service } = running;
  const { db } = service;
  for (let from = after; !running.stopped; await nextTurn()) {
    const inbox = findInbox(db, inboxId);
    const { faulty, last } = findFaulty(db, inboxId, from);
    if (!inbox || last === undefined) return;
    from = last;
    if (faulty.length === 0) continue;
    if (inbox.state !== 'ready') return again(later(60 * minute));
    let mailbox: Mailbox;
    try {
      mailbox = await openMailbox(service, inbox);
    } catch {
      return again(later(60 * minute));
    }
    // Whatever fails from here on stays as it was.
    running.goOnWith({ inboxId, after: last });
    try {
      await readAgain(db, mailbox, faulty);
    } catch (error) {
      console.error(`[email] ${inboxId}, read again:`, error);
    } finally {
      mailbox.close();
    }
    return again(later(minute / 6));
  }
});

async function readAgain(db: Database, mailbox: Mailbox, messages: Message[]) {
  const places = db.all<{ path: string; uid: number }>(
    `SELECT path, min(uid) AS uid FROM email_places JOIN email_folders ON email_folders.id = folder_id
     WHERE message_id IN (SELECT value FROM json_each(:ids)) GROUP BY message_id`,
    { ids: JSON.stringify(messages.map(({ id }) => id)) }
  );
  const known = new Map(messages.map((message) => [message.identity, message]));
  for (const [path, inFolder] of Map.groupBy(places, (place) => place.path)) {
    const arrivals = await mailbox.in(path, async (folder) =>
      readArrivals(folder, await folder.heads(inFolder.map(({ uid }) => uid)))
    );
    for (const arrival of arrivals) {
      const message = known.get(arrival.mail.identity);
      if (!message || arrival.mail.isUnreadable) continue;
      db.transaction(() => keepAnew(db, message, arrival));
      await nextTurn();
    }
  }
}
