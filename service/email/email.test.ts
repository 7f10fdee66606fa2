import { beforeAll, expect, test } from 'vitest';
import {
  createEmailDraft,
  getEmailDraft,
  listEmailDrafts,
  searchEmailContacts,
  sendEmailDraft,
  updateEmailDraft
} from '#contract/email-drafts.ts';
import { listEmailSignatures, listEmailTemplates } from '#contract/email-templates.ts';
import { listEmailInboxes } from '#contract/email-inboxes.ts';
import {
  addEmailInvitation,
  getEmailInvitation,
  getEmailThreadMessages,
  getNodeEmailContext,
  listEmailThreads,
  listSharedEmailThreads,
  moveEmailThread,
  saveEmailAttachment,
  setEmailThreadRead,
  shareEmailThread
} from '#contract/email.ts';
import { listDriveWorkspaces } from '#contract/drive.ts';
import { quoteStart } from '#domain/email-frames.ts';
import { emit } from '../core/events.ts';
import { startJob } from '../core/jobs.ts';
import { useService } from '../core/service.double.ts';
import { putMessage } from './sample-server.ts';

const { person, service, db, soon } = useService();
type Person = Awaited<ReturnType<typeof person>>;
let milica: Person;
let nikola: Person;
let inboxId: string;

beforeAll(async () => {
  milica = await person('milica.saric', 'Sava');
  nikola = await person('nikola.djukic', 'Sava');
  const { inboxes } = await milica.call(listEmailInboxes);
  inboxId = inboxes.find(({ email }) => email.startsWith('prodaja'))!.id;
});

const find = async (who: Person, q: string) => (await who.call(listEmailThreads, { query: { q } })).threads;

test('mail is for its owner, and for whom he shares a thread with', async () => {
  const [thread] = await find(milica, 'hidrauličnu presu');
  expect(thread).toMatchObject({ message_count: 3, labels: ['Ponude'], has_document: true });
  const params = { threadId: thread!.id };
  expect(await nikola.call(getEmailThreadMessages, { params })).toMatchObject({ code: 'NOT_FOUND' });

  const colleague = db().one<{ id: string }>("SELECT id FROM users WHERE username = 'nikola.djukic'")!;
  await milica.call(shareEmailThread, { params, body: { user_id: colleague.id } });
  const search = async (q: string) =>
    (await nikola.call(listSharedEmailThreads, { query: { q } })).threads.length;
  expect([await search(''), await search('presu hidraulicnu'), await search('faktura prevoz')]).toEqual([
    1, 1, 0
  ]);
  const { messages, last_message_body: last } = await nikola.call(getEmailThreadMessages, { params });
  expect(messages).toHaveLength(3);
  expect(last!.body_text).toContain('985.000 dinara');
  expect(await nikola.call(setEmailThreadRead, { params, body: { read: false } })).toMatchObject({
    code: 'NOT_FOUND'
  });
});

test('an attachment goes into the drive, an invitation into the calendar, once', async () => {
  const [thread] = await find(milica, 'faktura prevoz');
  const { messages } = await milica.call(getEmailThreadMessages, { params: { threadId: thread!.id } });
  const [file] = messages[0]!.attachments;
  const drives = await milica.call(listDriveWorkspaces);
  const drive = drives.find(({ is_system: isSystem }) => !isSystem)!;
  const saved = await milica.call(saveEmailAttachment, {
    params: { emailAttachmentId: file!.attachment_id },
    body: { parent_node_id: drive.root_node_id!, message_id: messages[0]!.id }
  });
  expect(saved.path).toBe(drive.name);
  const node = { params: { nodeId: saved.node_id } };
  expect(await milica.call(getNodeEmailContext, node)).toEqual({
    email_context: { date: messages[0]!.sent_at, inbox_email: expect.stringContaining('@') }
  });
  // Mail is personal: who sees the file needn't know of it.
  expect(await nikola.call(getNodeEmailContext, node)).toEqual({ email_context: null });

  const [meeting] = await find(milica, 'sastanak nabavke');
  const {
    messages: [invitation]
  } = await milica.call(getEmailThreadMessages, { params: { threadId: meeting!.id } });
  const params = { emailAttachmentId: invitation!.attachments[0]!.attachment_id };
  expect(await milica.call(getEmailInvitation, { params })).toMatchObject({ location: 'Vršac, Žitna 1' });
  const added = await milica.call(addEmailInvitation, { params });
  expect(await milica.call(addEmailInvitation, { params })).toEqual(added);
});

const letter = (to: string[], more = {}) => ({
  inbox_id: inboxId,
  to,
  cc: [],
  bcc: [],
  subject: 'Potvrda ponude',
  body_html: '<p>Potvrđujemo.</p>',
  template_id: null,
  signature_id: null,
  drive_node_ids: [],
  ...more
});
const write = (to: string[], more = {}) => milica.call(createEmailDraft, { body: letter(to, more) });
const send = ({ id, version }: { id: string; version: number }, operation_id = `send-${id}`) =>
  milica.call(sendEmailDraft, { params: { emailDraftId: id }, body: { version, operation_id } });

test('a letter arrives once, joins its thread, and can be asked for again', async () => {
  const [thread] = await find(milica, 'sastanak nabavke');
  const { messages } = await milica.call(getEmailThreadMessages, { params: { threadId: thread!.id } });
  const draft = await write(['Nikola Đukić <nikola.djukic@savaoprema.rs>', 'busy@x.rs', 'busy@y.rs'], {
    reply_message_id: messages[0]!.id,
    body_html: `Potvrđujemo.${quoteStart}Može u utorak?</div>`,
    template_id: (await milica.call(listEmailTemplates))[0]!.id,
    signature_id: (await milica.call(listEmailSignatures))[0]!.id
  });
  const sent = await send(draft);
  const busy = ['busy@x.rs', 'busy@y.rs'];
  expect(sent).toMatchObject({
    thread_id: thread!.id,
    refused: busy.map((email) => ({ email, can_retry: true }))
  });
  // Together, whoever gets it first would get it again with each try for the other.
  const tries = db().all<{ to: string }>(
    "SELECT input ->> '$.to' AS \"to\" FROM jobs WHERE type = 'EMAIL_RETRY'"
  );
  expect(tries.map(({ to }) => JSON.parse(to) as string[])).toEqual(busy.map((email) => [email]));
  expect(await send(draft)).toEqual(sent);
  expect(await milica.call(getEmailDraft, { params: { emailDraftId: draft.id } })).toMatchObject({
    code: 'NOT_FOUND'
  });
  await soon(async () => expect(await find(nikola, 'potvrda ponude')).toMatchObject([{ message_count: 1 }]));
  expect((await find(milica, 'potvrda ponude'))[0]).toMatchObject({ message_count: 2 });
  const [arrived] = await find(nikola, 'potvrda ponude');
  const { last_message_body: body } = await nikola.call(getEmailThreadMessages, {
    params: { threadId: arrived!.id }
  });
  expect(body?.body_html).toMatch(/Potvrđujemo\..*Milica Šarić.*Može u utorak\?.*Savski nasip/s);
});

test('whom one has written to is suggested; what was thrown away is only found in the trash', async () => {
  await send(await write(['Vera Kostić <vera@novi.rs>'], { subject: 'Raspored isporuke' }));
  expect(await milica.call(searchEmailContacts, { query: { q: 'kostic' } })).toMatchObject([
    { email: 'vera@novi.rs', source: 'correspondence' }
  ]);
  const [thread] = await find(milica, 'regalu magacinu');
  await milica.call(moveEmailThread, { params: { threadId: thread!.id }, body: { folder: 'trash' } });
  await soon(async () => {
    const query = { q: 'regalu magacinu', folder: 'trash' };
    expect((await milica.call(listEmailThreads, { query })).threads).toHaveLength(1);
  });
  // Until its new folder was read it lies nowhere, and is found everywhere.
  await soon(async () => expect(await find(milica, 'regalu magacinu')).toEqual([]));
});

test('what nobody got can be sent again; what somebody may have got can not', async () => {
  const refused = await write(['refused@x.rs']);
  expect(await send(refused)).toMatchObject({ code: 'MAIL_REFUSED', reason: '550 No such mailbox' });
  expect(await milica.call(getEmailDraft, { params: { emailDraftId: refused.id } })).toMatchObject({
    send_state: 'refused'
  });
  const mended = await milica.call(updateEmailDraft, {
    params: { emailDraftId: refused.id },
    body: { ...letter(['nikola.djukic@savaoprema.rs']), version: refused.version }
  });
  expect(await send(refused, 'old version')).toMatchObject({ code: 'DRAFT_CHANGED' });
  expect(await send(mended, 'again')).toMatchObject({ refused: [] });

  const silent = await write(['silent@x.rs']);
  expect(await send(silent)).toMatchObject({ code: 'DRAFT_SEND_OUTCOME_UNKNOWN' });
  expect(await send(silent, 'again')).toMatchObject({ code: 'DRAFT_LOCKED' });
  expect((await milica.call(listEmailDrafts)).map(({ send_state: state }) => state)).toEqual(['unknown']);

  // The service ended while it was sent.
  const cutShort = await write(['vera@novi.rs'], { subject: 'Prekinuto' });
  db().update('email_drafts', cutShort.id, {
    send_state: 'sending',
    was_begun: true,
    envelope: JSON.stringify({ to: ['vera@novi.rs'] })
  });
  startJob(db(), 'EMAIL_SENDING', milica, { draftId: cutShort.id });
  await soon(() =>
    expect(db().one("SELECT 1 FROM notifications WHERE subtitle LIKE '%Prekinuto'")).toBeDefined()
  );
  expect(await send(cutShort)).toMatchObject({ code: 'DRAFT_LOCKED' });

  // Its password can't be read any more.
  const setSample = (isSample: boolean) =>
    db().run("UPDATE email_inboxes SET is_sample = :isSample, smtp = '{}' WHERE id = :inboxId", {
      isSample,
      inboxId
    });
  const unsent = await write(['vera@novi.rs']);
  setSample(false);
  expect(await send(unsent)).toMatchObject({ code: 'MAIL_REFUSED' });
  setSample(true);
  expect(await send(unsent, 'once more')).toMatchObject({ refused: [] });
});

test('a forwarded message brings the pictures of its text, and what is only called a part of that', async () => {
  const address = db().one<{ email: string }>('SELECT email FROM email_inboxes WHERE id = :inboxId', {
    inboxId
  })!.email;
  const source = [
    'Subject: Plan hale',
    'Content-Type: multipart/related; boundary=b',
    '',
    '--b',
    'Content-Type: text/html',
    '',
    '<p>Plan:</p><img src="cid:plan">',
    '--b',
    'Content-Type: image/png; name="plan.png"',
    'Content-ID: <plan>',
    '',
    'PNG',
    '--b',
    'Content-Type: application/pdf; name="Faktura 7.pdf"',
    'Content-ID: <faktura>',
    '',
    'PDF',
    '--b--'
  ].join('\r\n');
  await putMessage(service(), address, Buffer.from(source), { folder: 'INBOX' });
  db().transaction(() => emit(db(), 'email.sample-delivered', { address }));
  const [thread] = await soon(async () => {
    const found = await find(milica, 'plan hale');
    expect(found).toHaveLength(1);
    return found;
  });
  expect(thread).toMatchObject({ has_attachments: true, has_document: true });
  const { messages } = await milica.call(getEmailThreadMessages, { params: { threadId: thread!.id } });
  const draft = await write(['vera@novi.rs'], { forward_message_id: messages[0]!.id });
  expect(draft.attachments).toMatchObject([{ filename: 'Faktura 7.pdf' }, { filename: 'plan.png' }]);
});
