import { v7 as newId } from 'uuid';
import type { Database } from '../core/database.ts';

/**
 * The thread of a message that names these Message-IDs, its own first and its parent next. Answers may come before what
 * they answer: the thread is there already then, or two become one. Any sender can name two threads, though, so they join
 * only if that shows neither to somebody who couldn't see it before; else the message goes to the first that it names.
 */
export function findThread(db: Database, inboxId: string, ids: readonly string[]) {
  const threads = new Set<string>();
  for (const id of ids) {
    const known = db.one<{ thread_id: string }>(
      'SELECT thread_id FROM email_known_ids WHERE inbox_id = :inboxId AND header_id = :id',
      { inboxId, id }
    );
    if (known) threads.add(known.thread_id);
  }
  const [first = startThread(db, inboxId), ...others] = threads;
  const readers = readersOf(db, first);
  for (const other of others) if (readersOf(db, other) === readers) join(db, other, first);
  for (const id of ids) {
    db.run('INSERT OR IGNORE INTO email_known_ids VALUES (:inboxId, :id, :thread)', {
      inboxId,
      id,
      thread: first
    });
  }
  return first;
}

function startThread(db: Database, inboxId: string) {
  const id = newId();
  db.insert('email_threads', { id, inbox_id: inboxId });
  return id;
}

const readersOf = (db: Database, thread: string) =>
  db
    .all<{ user_id: string }>('SELECT user_id FROM email_shares WHERE thread_id = :thread ORDER BY user_id', {
      thread
    })
    .map(({ user_id }) => user_id)
    .join();

function join(db: Database, from: string, to: string) {
  for (const table of ['email_messages', 'email_known_ids']) {
    db.run(`UPDATE ${table} SET thread_id = :to WHERE thread_id = :from`, { from, to });
  }
  db.run('UPDATE OR IGNORE email_thread_labels SET thread_id = :to WHERE thread_id = :from', { from, to });
  db.run('DELETE FROM email_threads WHERE id = :from', { from });
}

type Person = { email: string; name: string };
type Message = {
  from_email: string;
  from_name: string;
  subject: string;
  preview: string;
  sent_at: string;
  is_read: number;
};
const mostPeople = 50;

/** Whoever has written last is always among them; of a long conversation only the first messages' receivers are looked at. */
function peopleIn(db: Database, threadId: string, messages: readonly Message[]) {
  const received = db.all<{ recipients: string; copies: string }>(
    `SELECT recipients, copies FROM email_messages WHERE thread_id = :threadId ORDER BY sent_at, number LIMIT 20`,
    { threadId }
  );
  const people = new Map<string, Person>();
  const add = ({ email, name }: Person, most: number) => {
    const key = email.toLowerCase();
    if (key && !people.get(key)?.name && people.size < most) people.set(key, { email, name });
  };
  for (const [place, { from_email: email, from_name: name }] of messages.entries()) {
    const isLast = place === messages.length - 1;
    add({ email, name }, isLast ? mostPeople : mostPeople - 1);
    const { recipients, copies } = received[place] ?? {};
    if (!recipients || !copies || people.size >= mostPeople - 1) continue;
    for (const list of [recipients, copies])
      for (const person of JSON.parse(list) as Person[]) add(person, mostPeople - 1);
  }
  return [...people.values()];
}

/** Reckons anew what lists show of a thread. One without messages goes. */
export function refreshThread(db: Database, threadId: string) {
  const messages = db.all<Message>(
    `SELECT from_email, from_name, subject, preview, sent_at, is_read
     FROM email_messages WHERE thread_id = :threadId ORDER BY sent_at, number`,
    { threadId }
  );
  const [first] = messages;
  const last = messages.at(-1);
  if (!first || !last) return void db.run('DELETE FROM email_threads WHERE id = :threadId', { threadId });

  const { files, documents, meetings } = db.one<{ files: number; documents: number; meetings: number }>(
    `SELECT count(*) AS files, total(is_document) AS documents,
       total(mime_type IN ('text/calendar', 'application/ics')) AS meetings
     FROM email_attachments JOIN email_messages ON email_messages.id = message_id
     WHERE thread_id = :threadId AND is_inline = 0`,
    { threadId }
  )!;
  db.update('email_threads', threadId, {
    subject: first.subject,
    participants: JSON.stringify(peopleIn(db, threadId, messages)),
    last_message_from: last.from_email,
    last_message_at: last.sent_at,
    last_message_preview: last.preview,
    unread_count: messages.filter(({ is_read }) => !is_read).length,
    message_count: messages.length,
    has_attachments: files > 0,
    has_document: documents > 0,
    has_meeting: meetings > 0
  });
  db.run('DELETE FROM email_thread_folders WHERE thread_id = :threadId', { threadId });
  db.run(
    `INSERT INTO email_thread_folders (folder_id, thread_id, last_message_at, unread_count)
     SELECT folder_id, :threadId, :at, count(DISTINCT iif(is_read, NULL, email_messages.id))
     FROM email_messages JOIN email_places ON message_id = email_messages.id
     WHERE thread_id = :threadId GROUP BY folder_id`,
    { threadId, at: last.sent_at }
  );
}
