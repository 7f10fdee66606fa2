import { Readable } from 'node:stream';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createEmailInbox } from '#contract/email-inboxes.ts';
import { useService } from '../core/service.double.ts';
import { connectImap } from './imap.ts';
import { SignInRefused } from './mailbox.ts';
import { letter, startMailServers } from './mail-servers.double.ts';
import { sendBySmtp } from './smtp.ts';
import { pushMarks, syncMailbox } from './sync.ts';

const { db, companyId, person } = useService();
let servers: Awaited<ReturnType<typeof startMailServers>>;
const inbox = { id: 'inbox', connected_at: new Date().toISOString() };
const yesterday = new Date(Date.now() - 86_400_000);

beforeAll(async () => {
  servers = await startMailServers([
    letter({ id: 'a1', subject: 'Ponuda 7', date: yesterday }),
    letter({ id: 'a2', subject: 'Re: Ponuda 7', answers: 'a1', date: yesterday }),
    letter({ id: 'b1', subject: 'Ponuda 7', date: yesterday })
  ]);
  db().insert('email_inboxes', {
    ...inbox,
    company_id: companyId('Sava'),
    email: servers.user.name,
    display_name: 'Ana',
    provider: 'imap',
    state: 'syncing'
  });
});
afterAll(() => servers.stop());

const connect = (auth: object) => connectImap(servers.imap, { user: servers.user.name, ...auth });
const signIn = () => connect({ pass: servers.user.password });
async function sync() {
  const mailbox = await signIn();
  await pushMarks(db(), inbox.id, mailbox);
  await syncMailbox(db(), inbox, mailbox, { stopped: () => false });
  mailbox.close();
}
const threads = () =>
  db().all<{ id: string; subject: string; message_count: number; unread_count: number; folders: string }>(
    `SELECT email_threads.id, subject, message_count, email_threads.unread_count,
       (SELECT group_concat(name) FROM email_thread_folders JOIN email_folders ON email_folders.id = folder_id
        WHERE thread_id = email_threads.id) AS folders
     FROM email_threads WHERE email_threads.inbox_id = 'inbox' ORDER BY last_message_at, email_threads.id`
  );
const counts = () =>
  threads()
    .map(({ message_count: count }) => count)
    .sort();

test('a wrong password and an old token are told apart from a server that is gone', async () => {
  await expect(connect({ pass: 'pogrešna' })).rejects.toBeInstanceOf(SignInRefused);
  await expect(connect({ accessToken: 'old' })).rejects.toBeInstanceOf(SignInRefused);
  (await connect({ accessToken: servers.user.token })).close();
  await expect(
    connectImap({ ...servers.imap, port: 1 }, { user: 'x', pass: 'y' })
  ).rejects.not.toBeInstanceOf(SignInRefused);
});

test('mail comes once, in threads, and keeps its marks, wherever it is moved', async () => {
  await sync();
  expect(counts()).toEqual([1, 2]);

  // An answer that joins the thread, and one that was there before what it answers.
  servers.arrives(letter({ id: 'a3', answers: 'a2' }));
  servers.arrives(letter({ id: 'c2', answers: 'c1' }));
  await sync();
  servers.arrives(letter({ id: 'c1' }));
  await sync();
  expect(counts()).toEqual([1, 2, 3]);

  db().run("UPDATE email_messages SET is_read = 1, wanted_read = 1 WHERE header_id = '<b1>'");
  await sync();
  expect(servers.messagesIn('INBOX').filter(({ flags }) => flags.includes('\\Seen'))).toHaveLength(1);

  const mailbox = await signIn();
  await mailbox.in('INBOX', (folder) => folder.move([1, 2], 'Projekti'));
  mailbox.close();
  await sync();
  servers.renumber('INBOX');
  await sync();
  expect(counts()).toEqual([1, 2, 3]);
  expect(threads().some(({ folders }) => folders.includes('Projekti'))).toBe(true);
  expect(threads().reduce((sum, { unread_count: count }) => sum + count, 0)).toBe(5);
});

test('a stranger who names two threads joins them for nobody who could see only one', async () => {
  const [one] = db().all<{ thread_id: string }>(
    "SELECT thread_id FROM email_messages WHERE header_id = '<b1>'"
  );
  const reader = db().one<{ id: string }>("SELECT id FROM users WHERE username = 'nikola.djukic'")!;
  db().insert('email_shares', { id: 's', thread_id: one!.thread_id, user_id: reader.id, created_at: '' });
  servers.arrives(letter({ id: 'x1', answers: 'b1> <c1' }));
  await sync();
  expect(counts()).toEqual([2, 2, 3]);
});

test.each([
  ['a@x.rs', 'sent', []],
  ['a@x.rs refused@x.rs busy@x.rs', 'sent', [false, true]],
  ['refused@x.rs', 'refused'],
  ['busy@x.rs', 'later'],
  ['spam@x.rs', 'refused'],
  ['silent@x.rs', 'unknown']
])('a letter to %s is "%s"', async (to, outcome, canRetry?) => {
  const source = letter({ id: `to-${to}` });
  let began = false;
  const result = await sendBySmtp(
    servers.smtp,
    { user: servers.user.name, password: servers.user.password },
    {
      from: servers.user.name,
      to: to.split(' '),
      size: source.length,
      messageId: '<x>',
      read: () => Readable.from([Buffer.from(source)])
    },
    () => (began = true)
  );
  expect(result.outcome).toBe(outcome);
  if (canRetry && result.outcome === 'sent')
    expect(result.unreached.map(({ can_retry: retry }) => retry)).toEqual(canRetry);
  expect(began).toBe(!['refused@x.rs', 'busy@x.rs'].includes(to));
});

test('of a long message the words are whole, and its files as large as they are', async () => {
  const part = (type: string, content: string, more = '') =>
    ['--b', `Content-Type: ${type}`, ...(more ? [more] : []), '', content].join('\r\n');
  const picture = part('image/png; name="a.png"', 'A'.repeat(600_000), 'Content-Transfer-Encoding: base64');
  const long = (id: string, ...parts: string[]) =>
    [
      `Message-ID: <${id}>`,
      'From: Petar <petar@partner.rs>',
      'Content-Type: multipart/mixed; boundary=b',
      '',
      ...parts,
      '--b--'
    ].join('\r\n');
  const words = part('text/plain', 'Slika je u prilogu.');
  servers.arrives(long('l1', words, picture));
  servers.arrives(long('l2', words, picture, part('text/plain', 'Pozdrav')));
  await sync();
  const kept = db().all<{ truncated: number; size: number }>(
    `SELECT truncated, email_attachments.size FROM email_messages
     JOIN email_bodies ON email_bodies.message_id = email_messages.id
     JOIN email_attachments ON email_attachments.message_id = email_messages.id
     WHERE header_id IN ('<l1>', '<l2>') ORDER BY header_id`
  );
  expect(kept.map(({ truncated }) => truncated)).toEqual([0, 1]);
  for (const { size } of kept) expect(Math.abs(size - 450_000)).toBeLessThan(15_000);
});

test('a mailbox whose first answer was lost is connected once, and known', async () => {
  const milica = await person('milica.saric', 'Sava');
  const { user, imap, smtp } = servers;
  const body = {
    display_name: 'Nabavka',
    email: 'nabavka@firma.rs',
    username: user.name,
    password: user.password,
    imap,
    smtp
  };
  const connected = await milica.call(createEmailInbox, { body: { ...body, operation_id: 'first' } });
  expect(connected).toMatchObject({ email: body.email });
  expect(await milica.call(createEmailInbox, { body: { ...body, operation_id: 'first' } })).toEqual(
    connected
  );
  expect(await milica.call(createEmailInbox, { body })).toMatchObject({ code: 'INBOX_EXISTS' });
});
