import type { Database } from '#service/core/database.ts';
import type { Mailbox } from '#service/email/mailbox.ts';
import { findInbox } from '#service/email/sync-job.ts';
import { syncMailbox } from '#service/email/sync.ts';
import { startTemporaryService } from '#service/temporary.ts';
import { signIn } from '../sign-in.ts';
import { middleTime, type Figure } from './figure.ts';

const count = 100_000;
const limit = 15;
const searchLimit = 100;
const arriving = 20_000;
const limitMeanwhile = 50;

/** A mailbox with the mail of many years, and what its owner waits for while another one is fetched for the first time. */
export async function measure(): Promise<Figure[]> {
  const { address, service, stop } = await startTemporaryService();
  try {
    const { db } = service;
    const inbox = db.one<{ id: string; company_id: string }>(
      "SELECT id, company_id FROM email_inboxes WHERE email LIKE 'prodaja@%'"
    )!;
    db.transaction(() => fillUp(db, inbox.id));
    const headers = { ...(await signIn(address, 'milica.saric')), company_id: inbox.company_id };
    const timeOf = (path: string, rounds = 9) =>
      middleTime(async () => {
        const response = await fetch(`${address}/v1/email${path}`, { headers });
        const answer = await response.text();
        if (!response.ok) throw new Error(`${path} answered ${answer}`);
      }, rounds);

    const list = `/threads?inbox_id=${inbox.id}&limit=50`;
    const middle = encodeURIComponent(`${new Date(Date.now() - 500 * 86_400_000).toISOString()} copy-1`);
    const paths = {
      'threads of the inbox': `${list}&folder=inbox`,
      'threads further down': `${list}&folder=inbox&cursor=${middle}`,
      'threads of all inboxes': '/threads?limit=50&folder=inbox',
      'threads with a label': `${list}&label=copies`,
      'a thread': '/threads/copy-20000/messages',
      'inboxes with their counts': '/inboxes',
      'folders with their counts': `/inboxes/${inbox.id}/folders`,
      'whom one writes to': '/contacts?q=dobav',
      'search for a rare word': `${list}&q=busilica%20metal`,
      'search for what all have': `${list}&q=postovani`,
      'search by two letters': `${list}&q=po`,
      'search for words that never meet': `${list}&q=parni%20neparni`
    };
    const figures: Figure[] = [];
    for (const [name, path] of Object.entries(paths)) {
      const time = await timeOf(path);
      const most = name.startsWith('search') ? searchLimit : limit;
      figures.push({
        name: `e-mail: ${name}, with ${count.toLocaleString('en')} messages`,
        value: `${time.toFixed(1)} ms`,
        limit: `at most ${most} ms`,
        ok: time <= most
      });
    }

    const other = db.one<{ id: string }>("SELECT id FROM email_inboxes WHERE email LIKE 'racuni@%'")!;
    let isDone = false;
    const fetching = syncMailbox(db, findInbox(db, other.id)!, {
      mailbox: fullMailbox(),
      stopped: () => isDone
    });
    const times: number[] = [];
    for (let read = 0; read < 200; read += 1) times.push(await timeOf(paths['threads of the inbox'], 1));
    isDone = true;
    await fetching;
    // Other programs disturb a few of them.
    const time = times.sort((a, b) => a - b)[190]!;
    figures.push({
      name: `e-mail: threads while ${arriving.toLocaleString('en')} messages are first fetched`,
      value: `${time.toFixed(1)} ms`,
      limit: `at most ${limitMeanwhile} ms`,
      ok: time <= limitMeanwhile
    });
    return figures;
  } finally {
    await stop();
  }
}

/** Threads of one to four messages, with words that all have, few have, or one half has. */
function fillUp(db: Database, inboxId: string) {
  const folders = db.all<{ id: string; kind: string }>(
    'SELECT id, kind FROM email_folders WHERE inbox_id = :inboxId',
    { inboxId }
  );
  const folderOf = (kind: string) => folders.find((folder) => folder.kind === kind)!.id;
  const owner = db.one<{ user_id: string; company_id: string }>(
    'SELECT user_id, company_id FROM email_inboxes WHERE id = :inboxId',
    { inboxId }
  )!;
  db.insert('email_labels', { id: 'copies', name: 'Copies', color: 'blue', ...owner });
  const threads = count / 2.5;
  const numbers = 'WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers LIMIT :count)';
  const dayOf = "strftime('%Y-%m-%dT%H:%M:%fZ', 'now', '-' || (n * 30 / 2) || ' minutes')";
  db.run(
    `${numbers} INSERT INTO email_threads (id, inbox_id, subject, participants, last_message_from, last_message_at,
       last_message_preview, unread_count, message_count)
     SELECT 'copy-' || n, :inboxId, 'Ponuda ' || n,
       json_array(json_object('email', 'prodaja' || (n % 3000) || '@dobavljac.example', 'name', 'Dobavljač ' || (n % 3000))),
       'prodaja' || (n % 3000) || '@dobavljac.example', ${dayOf}, printf('Poštovani, %.180c', 'x'), n % 9 = 0, 3
     FROM numbers`,
    { count: threads, inboxId }
  );
  db.run(
    `${numbers} INSERT INTO email_messages (id, inbox_id, thread_id, number, identity, header_id, from_email, from_name,
       reply_to, recipients, copies, subject, preview, sent_at, is_sent, is_read, size, arrived_at)
     SELECT 'copy-' || n, :inboxId, 'copy-' || (1 + n % CAST(:threads AS INTEGER)), n, 'copy-' || n, 'copy-' || n || '@x.example',
       'prodaja' || (n % 3000) || '@dobavljac.example', 'Dobavljač ' || (n % 3000), '',
       '[{"email":"prodaja@savaoprema.rs","name":"Prodaja"}]', '[]', 'Ponuda ' || n, printf('Poštovani, %.180c', 'x'),
       ${dayOf}, n % 5 = 0, n % 9 > 0, 20000, ${dayOf} FROM numbers`,
    { count, threads, inboxId }
  );
  db.run(
    `INSERT INTO email_correspondents SELECT inbox_id, from_email, from_name, ' ' || lower(from_name || ' ' || from_email), 1, 9
     FROM email_messages WHERE id LIKE 'copy-%' GROUP BY from_email`
  );
  db.run(
    `INSERT INTO email_bodies SELECT id, '', printf('Poštovani, %.2000c', 'x'), 0, 2000
     FROM email_messages WHERE id LIKE 'copy-%'`
  );
  db.run(
    `INSERT INTO email_index (rowid, inbox, text)
     SELECT number, :inbox, 'postovani saljemo ponudu ' || number || iif(number % 2, ' neparni', ' parni')
       || iif(number % 700 = 0, ' busilica metal', '')
     FROM email_messages WHERE id LIKE 'copy-%'`,
    { inbox: inboxId.replaceAll('-', '') }
  );
  db.run(
    `INSERT INTO email_places SELECT iif(is_sent, :sent, :inbox), 1000000 + number, id
     FROM email_messages WHERE id LIKE 'copy-%'`,
    { sent: folderOf('sent'), inbox: folderOf('inbox') }
  );
  db.run(
    `INSERT INTO email_thread_folders SELECT :inbox, id, last_message_at, unread_count
     FROM email_threads WHERE id LIKE 'copy-%'`,
    { inbox: folderOf('inbox') }
  );
  db.run(
    `INSERT INTO email_thread_labels SELECT 'copies', id FROM email_threads WHERE id LIKE 'copy-%' AND rowid % 10 = 0`
  );
}

/** As a provider has it: all of its messages are new here. */
function fullMailbox(): Mailbox {
  const letterOf = (uid: number) =>
    Buffer.from(
      [
        `Message-ID: <${uid}@novi.example>`,
        `From: Dobavljač <prodaja${uid % 500}@novi.example>`,
        'To: racuni@savaoprema.rs',
        `Subject: Racun ${uid}`,
        'Date: Mon, 04 Jan 2021 10:00:00 +0100',
        'Content-Type: text/html; charset=utf-8',
        '',
        `<table>${`<tr><td>Stavka ${uid}</td><td>Cena sa porezom</td></tr>\n`.repeat(150)}</table>`
      ].join('\r\n')
    );
  const arrivedAt = '2021-01-04T09:00:00.000Z';
  return {
    folders: () => Promise.resolve([{ path: 'INBOX', name: 'INBOX', kind: 'inbox' }]),
    in: (_path, work) =>
      work({
        validity: 'first',
        modseq: '',
        count: arriving,
        list: () => Promise.resolve(Array.from({ length: arriving }, (_, place) => place + 1)),
        heads: (uids) =>
          Promise.resolve(
            uids.map((uid) => ({
              uid,
              isRead: true,
              size: 9000,
              arrivedAt,
              files: [],
              identity: `new-${uid}`
            }))
          ),
        sources: (uids) => Promise.resolve(new Map(uids.map((uid) => [uid, letterOf(uid)]))),
        marks: () => Promise.resolve([]),
        setRead: () => Promise.resolve(),
        move: () => Promise.resolve(),
        file: () => Promise.reject(new Error('There are no files')),
        has: () => Promise.resolve(false),
        add: () => Promise.resolve()
      }),
    isOpen: async () => true,
    close: () => {}
  };
}
