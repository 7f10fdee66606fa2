import { createServer, type AddressInfo, type Socket } from 'node:net';
import { createInterface } from 'node:readline';
import { Readable } from 'node:stream';
import PostalMime from 'postal-mime';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { createEmailDraft, sendEmailDraft, updateEmailDraft } from '#contract/email-drafts.ts';
import { getEmailMessage, listEmailThreads, moveEmailThread } from '#contract/email.ts';
import { createEmailInbox } from '#contract/email-inboxes.ts';
import { createEmailRule } from '#contract/email-rules.ts';
import { startJob } from '../core/jobs.ts';
import { useService } from '../core/service.double.ts';
import { connectImap } from './imap-threads.ts';
import { SignInRefused, type Mailbox } from './mailbox.ts';
import { letter, startMailServers } from './mail-servers.double.ts';
import { fileLateLetters } from './sent-copies.ts';
import { sendBySmtp, trySmtp } from './smtp.ts';
import { pushMarks, syncMailbox } from './sync.ts';
import { syncSoon } from './sync-job.ts';

const { service, db, companyId, person, soon } = useService();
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

const connect = (auth: object) => connectImap(service(), servers.imap, { user: servers.user.name, ...auth });
const signIn = () => connect({ pass: servers.user.password });
async function sync() {
  const mailbox = await signIn();
  await pushMarks(db(), inbox.id, mailbox);
  await syncMailbox(db(), inbox, { mailbox, stopped: () => false });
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
    connectImap(service(), { ...servers.imap, port: 1 }, { user: 'x', pass: 'y' })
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
  ['refused@x.rs busy@x.rs', 'later', 'refused@x.rs: 550 No such mailbox; busy@x.rs: 451 Try later'],
  ['refused@x.rs', 'refused', '550 No such mailbox'],
  ['busy@x.rs', 'later'],
  ['spam@x.rs', 'refused'],
  ['silent@x.rs', 'unknown']
])('a letter to %s is "%s"', async (to, outcome, each?) => {
  const source = letter({ id: `to-${to}` });
  let began = false;
  const result = await sendBySmtp(
    service(),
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
  if (each)
    expect(
      result.outcome === 'sent' ? result.unreached.map(({ can_retry: retry }) => retry) : result.reason
    ).toEqual(each);
  expect(began).toBe(!/^(refused|busy)/.test(to));
});

const part = (type: string, content: string, more = '') =>
  ['--b', `Content-Type: ${type}`, ...(more ? [more] : []), '', content].join('\r\n');
const longPicture = (name = 'a.png') =>
  part(`image/png; name="${name}"`, 'A'.repeat(600_000), 'Content-Transfer-Encoding: base64');
const long = (id: string, ...parts: string[]) =>
  [
    `Message-ID: <${id}>`,
    'From: Petar <petar@partner.rs>',
    'Content-Type: multipart/mixed; boundary=b',
    '',
    ...parts,
    '--b--'
  ].join('\r\n');

test('of a long message the words are whole, and its files as large as they are', async () => {
  const picture = longPicture();
  const words = part('text/plain', 'Slika je u prilogu.');
  servers.arrives(long('l1', words, picture));
  servers.arrives(long('l2', words, picture, part('text/plain', 'Pozdrav')));
  await sync();
  const kept = db().all<{ truncated: number; text: string; size: number }>(
    `SELECT truncated, text, email_attachments.size FROM email_messages
     JOIN email_bodies ON email_bodies.message_id = email_messages.id
     JOIN email_attachments ON email_attachments.message_id = email_messages.id
     WHERE header_id IN ('<l1>', '<l2>') ORDER BY header_id`
  );
  expect(kept.map(({ truncated, text }) => [truncated, text.trim()])).toEqual([
    [0, 'Slika je u prilogu.'],
    [0, expect.stringMatching(/^Slika je u prilogu\.\s+Pozdrav$/)]
  ]);
  for (const { size } of kept) expect(Math.abs(size - 450_000)).toBeLessThan(15_000);
});

test('what was cut or misread when it was fetched is read again', async () => {
  const milica = await person('milica.saric', 'Sava');
  const words = [part('text/plain', 'Slika je u prilogu.'), part('text/plain', 'Pozdrav')] as const;
  // "Račun.png" in the region's code page.
  servers.arrives(Buffer.from(long('r1', words[0], longPicture('Ra\u00e8un.png'), words[1]), 'latin1'));
  const { id } = await milica.call(createEmailInbox, { body: { ...formOf(), email: 'arhiva@firma.rs' } });
  const kept = () =>
    db().one<{ id: string }>(
      `SELECT email_messages.id, text, truncated, preview, filename, last_message_preview FROM email_messages
       JOIN email_bodies ON email_bodies.message_id = email_messages.id
       JOIN email_attachments ON email_attachments.message_id = email_messages.id
       JOIN email_threads ON email_threads.id = thread_id
       WHERE email_messages.inbox_id = :id AND header_id = '<r1>'`,
      { id }
    );
  const whole = await soon(() => {
    const found = kept();
    expect(found).toMatchObject({
      preview: 'Slika je u prilogu. Pozdrav',
      filename: 'Račun.png',
      truncated: 0
    });
    return found!;
  });
  const ofMessage = { message: whole.id };
  db().run("UPDATE email_bodies SET text = 'Slika', truncated = 1 WHERE message_id = :message", ofMessage);
  db().run("UPDATE email_attachments SET filename = 'Raèun.png' WHERE message_id = :message", ofMessage);
  db().update('email_messages', whole.id, { preview: 'Slika' });
  await soon(() =>
    expect(db().one('SELECT state FROM email_inboxes WHERE id = :id', { id })).toEqual({ state: 'ready' })
  );
  startJob(db(), 'EMAIL_READ_AGAIN', {}, { inboxId: id, after: '' });
  await soon(() => expect(kept()).toEqual(whole));
  const found = await milica.call(listEmailThreads, { query: { inbox_id: id, q: 'pozdrav' } });
  expect(found.threads).not.toEqual([]);
});

test('a mailbox says that its server is silent, also before its first message', async () => {
  const { user, imap } = servers;
  const silent = { id: 'silent', company_id: companyId('Sava') };
  const imapAt = (port: number) => JSON.stringify({ ...imap, port });
  db().insert('email_inboxes', {
    ...silent,
    email: 'tiho@firma.rs',
    display_name: 'Tiho',
    provider: 'imap',
    username: user.name,
    password: db().vault.seal(user.password),
    imap: imapAt(1),
    state: 'syncing',
    connected_at: inbox.connected_at
  });
  const becomes = async (state: string) => {
    syncSoon(db(), silent);
    await soon(() =>
      expect(db().one("SELECT state FROM email_inboxes WHERE id = 'silent'")).toEqual({ state })
    );
  };
  await becomes('unreachable');
  db().update('email_inboxes', 'silent', { imap: imapAt(imap.port) });
  await becomes('ready');
});

const formOf = () => {
  const { user, imap, smtp } = servers;
  const address = { display_name: 'Nabavka', email: 'nabavka@firma.rs' };
  return { ...address, username: user.name, password: user.password, imap, smtp };
};

/** A server on this machine that says these words to whoever calls it, and to all that he says. */
async function talker(greeting: string, answer: (line: string, socket: Socket) => void = () => {}) {
  const server = createServer((socket) => {
    socket.on('error', () => {}).write(greeting);
    createInterface(socket)
      .on('error', () => {})
      .on('line', (line) => answer(line, socket));
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  onTestFinished(() => void server.close());
  return (server.address() as AddressInfo).port;
}

test.each([
  ['lies inside', 'imap', { host: '127.0.0.2' }, 'MAIL_SERVER_INSIDE'],
  ['has a certificate for another name', 'imap', { host: 'localhost' }, 'MAIL_CERTIFICATE_INVALID'],
  ['has a certificate for another name', 'smtp', { host: 'localhost' }, 'MAIL_CERTIFICATE_INVALID'],
  ['offers no encryption', 'imap', {}, 'MAIL_ENCRYPTION_MISSING'],
  ['offers no encryption', 'smtp', {}, 'MAIL_ENCRYPTION_MISSING'],
  ['isn’t there', 'smtp', { port: 1 }, 'MAIL_SERVER_UNREACHABLE']
] as const)('of a server that %s its owner hears that (%s)', async (_fault, field, more, code) => {
  const milica = await person('milica.saric', 'Sava');
  const form = formOf();
  const port = code === 'MAIL_ENCRYPTION_MISSING' ? await talker('220 mail\r\n') : form[field].port;
  const body = { ...form, [field]: { ...form[field], port, ...more } };
  expect(await milica.call(createEmailInbox, { body })).toMatchObject({ code, field });
});

/** Says the same again and again, as long as somebody listens. */
function pour(socket: Socket, words: string) {
  while (!socket.destroyed && socket.write(words));
  socket.once('drain', () => pour(socket, words));
}

test.each([
  ['names folders', 'LIST', '* LIST () "/" "Fascikla"\r\n'],
  ['announces a folder of 100 MB', 'LIST', '* LIST () "/" {100000000}\r\n'],
  ['greets', 'NOOP', '* OK Dobar dan\r\n'],
  ['says nothing', 'NOOP', '\r\n']
])('a server that %s without an end loses its line', async (_deed, asked, flood) => {
  const port = await talker('* OK [CAPABILITY IMAP4rev1] mail\r\n', (line, socket) => {
    const [tag, command = ''] = line.split(' ');
    if (command === asked) pour(socket, flood.repeat(1000));
    else if (command === 'SELECT') socket.write(`* 1 EXISTS\r\n${tag} OK\r\n`);
    else socket.write(`${tag} OK\r\n`);
  });
  const server = { host: '127.0.0.1', port, security: 'none' } as const;
  const look = async () => {
    const mailbox = await connectImap(service(), server, { user: 'ana', pass: 'lozinka' });
    await mailbox.folders();
    await mailbox.in('INBOX', (folder) => folder.list());
  };
  await expect(look()).rejects.toThrow();
});

test('so does one that answers a sign-in with empty lines', async () => {
  const port = await talker('220 mail\r\n', (line, socket) => {
    if (line.startsWith('EHLO')) socket.write('250 AUTH PLAIN\r\n');
    else pour(socket, '\r\n'.repeat(30_000));
  });
  const server = { host: '127.0.0.1', port, security: 'none' } as const;
  await expect(trySmtp(service(), server, { user: 'ana', password: 'lozinka' })).rejects.toThrow(
    'without an end'
  );
});

test('a mailbox whose first answer was lost is connected once, and known', async () => {
  const milica = await person('milica.saric', 'Sava');
  const body = formOf();
  const connected = await milica.call(createEmailInbox, { body: { ...body, operation_id: 'first' } });
  expect(connected).toMatchObject({ email: body.email });
  expect(await milica.call(createEmailInbox, { body: { ...body, operation_id: 'first' } })).toEqual(
    connected
  );
  expect(await milica.call(createEmailInbox, { body })).toMatchObject({ code: 'INBOX_EXISTS' });
});

test('whoever moves a message while its server is away hears of that, and not of a fault here', async () => {
  const milica = await person('milica.saric', 'Sava');
  const { id: inboxId } = await milica.call(createEmailInbox, {
    body: { ...formOf(), email: 'servis@firma.rs' }
  });
  const thread = await soon(async () => {
    const { threads } = await milica.call(listEmailThreads, {
      query: { inbox_id: inboxId, folder: 'inbox' }
    });
    expect(threads).not.toEqual([]);
    return threads[0]!;
  });
  db().update('email_inboxes', inboxId, { imap: JSON.stringify({ ...servers.imap, port: 1 }) });
  const move = { params: { threadId: thread.id }, body: { folder: 'trash' as const } };
  expect(await milica.call(moveEmailThread, move)).toMatchObject({ code: 'MAIL_SERVER_UNREACHABLE' });
});

test('what is sent while its mailbox is out of reach stays, and is filed later', async () => {
  const milica = await person('milica.saric', 'Sava');
  const { id } = await milica.call(createEmailInbox, { body: { ...formOf(), email: 'izvoz@firma.rs' } });
  const setPort = (port: number) =>
    db().update('email_inboxes', id, { imap: JSON.stringify({ ...servers.imap, port }) });
  setPort(1);
  const letter = { inbox_id: id, to: ['kupac@x.rs'], cc: [], bcc: [], subject: 'Carinska deklaracija' };
  const draft = await milica.call(createEmailDraft, {
    body: { ...letter, body_html: 'Šaljem.', template_id: null, signature_id: null, drive_node_ids: [] }
  });
  const sent = await milica.call(sendEmailDraft, {
    params: { emailDraftId: draft.id },
    body: { version: draft.version, operation_id: 'carina' }
  });
  expect(await milica.call(getEmailMessage, { params: { messageId: sent.message_id } })).toMatchObject({
    subject: letter.subject
  });

  const isFiled = () => servers.messagesIn('Poslato').some(({ raw }) => raw.includes(letter.subject));
  expect(isFiled()).toBe(false);
  setPort(servers.imap.port);
  syncSoon(db(), { id, company_id: companyId('Sava') });
  await soon(() => expect(isFiled()).toBe(true));
  const isNoted = 'SELECT 1 FROM email_drafts WHERE id = :id AND is_unfiled = 0';
  await soon(() => expect(db().one(isNoted, { id: draft.id })).toBeDefined());

  // A slow mailbox that is asked again meanwhile takes it once.
  db().update('email_drafts', draft.id, { is_unfiled: true });
  let added = 0;
  const taken = Promise.withResolvers<void>();
  const add = () => {
    added += 1;
    return taken.promise;
  };
  const slow = {
    folders: async () => [{ path: 'Poslato', kind: 'sent' }],
    in: (_path: string, work: (folder: object) => unknown) => work({ has: async () => false, add })
  } as unknown as Mailbox;
  const filing = [1, 2].map(() => fileLateLetters(service(), id, slow));
  await soon(() => expect(added).toBeGreaterThan(0));
  taken.resolve();
  await Promise.all(filing);
  expect(added).toBe(1);
});

test('a long message goes on whole, by hand and by a rule, below a letter that keeps its end', async () => {
  const milica = await person('milica.saric', 'Sava');
  const { id } = await milica.call(createEmailInbox, { body: { ...formOf(), email: 'prepiska@firma.rs' } });
  await milica.call(createEmailRule, {
    body: {
      ...{ name: 'Dalje', description: '', condition_logic: 'all', apply_to: 'incoming', is_active: true },
      conditions: [{ field: 'subject', operator: 'equals', value: 'Dugo pismo' }],
      actions: [{ type: 'forward_to', config: { email: 'pravilo@x.rs' } }],
      ...{ inbox_ids: [id], priority: 10 }
    }
  });
  // Its first look would take the message for one that lay there before. Servers count by seconds.
  await soon(() =>
    expect(
      db().one('SELECT 1 FROM email_inboxes WHERE id = :id AND last_synced_at IS NOT NULL', { id })
    ).toBeDefined()
  );
  db().update('email_inboxes', id, { connected_at: yesterday.toISOString() });
  const text = `Bcc: ostaje\r\n${'Stavka ugovora\r\n'.repeat(25_000)}`;
  const original = letter({ id: 'dugo', subject: 'Dugo pismo', text });
  // Whom a hidden copy went to is for nobody else.
  servers.arrives(original.replace('Subject:', 'Bcc: tajni@x.rs,\r\n skriveni@x.rs\r\nSubject:'));
  syncSoon(db(), { id, company_id: companyId('Sava') });
  const message = await soon(() => {
    const found = db().one<{ id: string }>(
      "SELECT id FROM email_messages WHERE inbox_id = :id AND header_id = '<dugo>'",
      { id }
    );
    expect(found).toBeDefined();
    return found!;
  });

  const form = {
    ...{ inbox_id: id, cc: [], bcc: [], subject: 'Fwd: Dugo pismo', template_id: null, signature_id: null },
    ...{ drive_node_ids: [], body_html: `${'Član ugovora<br>'.repeat(20_000)}Pozdrav` }
  };
  const forward = (to: string, more = {}) =>
    milica.call(createEmailDraft, { body: { ...form, to: [to], forward_message_id: message.id, ...more } });
  const begun = await forward('brza@x.rs');
  const drafts = [
    await forward('uprava@x.rs', { attach_original: true }),
    // She had begun to write before she had the message.
    await milica.call(updateEmailDraft, {
      params: { emailDraftId: begun.id },
      body: { ...form, to: ['brza@x.rs'], version: begun.version, attach_original: true }
    })
  ];
  for (const { id: emailDraftId, version } of drafts)
    await milica.call(sendEmailDraft, {
      params: { emailDraftId },
      body: { version, operation_id: `dugo ${emailDraftId}` }
    });
  for (const address of ['uprava@x.rs', 'brza@x.rs', 'pravilo@x.rs']) {
    const { source } = await soon(() => {
      const found = servers.received.find(({ to }) => to.includes(address));
      expect(found).toBeDefined();
      return found!;
    });
    const { attachments, text } = await PostalMime.parse(Buffer.from(source, 'latin1'));
    expect(attachments).toMatchObject([{ filename: 'Dugo pismo.eml' }]);
    expect(Buffer.from(attachments[0]!.content as ArrayBuffer).toString()).toBe(original);
    if (address !== 'pravilo@x.rs') expect(text!.trimEnd()).toMatch(/ugovora\nPozdrav$/);
  }
});
