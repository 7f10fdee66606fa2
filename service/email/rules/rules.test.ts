import { beforeAll, expect, test } from 'vitest';
import { listEmailInboxes } from '#contract/email-inboxes.ts';
import {
  approveSmartInboxItems,
  createEmailRule,
  createSmartInboxRule,
  deleteEmailRule,
  listEmailRules,
  listSmartInboxItems,
  listSmartInboxRules,
  testEmailRule,
  toggleEmailRule,
  type EmailRuleAction,
  type EmailRuleCondition
} from '#contract/email-rules.ts';
import { createEmailDraft, sendEmailDraft } from '#contract/email-drafts.ts';
import { listEmailThreads } from '#contract/email.ts';
import {
  createDriveFolder,
  deleteDriveNode,
  listDriveChildren,
  listDriveWorkspaces
} from '#contract/drive.ts';
import { deleteDriveNodes, purgeDriveNodes, restoreDriveNodes } from '#contract/drive-batches.ts';
import { startJob } from '../../core/jobs.ts';
import { useService } from '../../core/service.double.ts';
import { pdfFile } from '../../drive/sample-files.ts';
import { putMessage } from '../sample-server.ts';
import { holds, type Facts } from './matching.ts';

const { person, service, db, soon, jobsDone } = useService();
type Person = Awaited<ReturnType<typeof person>>;
let milica: Person;
let nikola: Person;
let inboxId: string;
let folderId: string;

beforeAll(async () => {
  milica = await person('milica.saric', 'Sava');
  nikola = await person('nikola.djukic', 'Sava');
  const { inboxes } = await nikola.call(listEmailInboxes);
  inboxId = inboxes[0]!.id;
  const drives = await nikola.call(listDriveWorkspaces);
  folderId = drives.find(({ is_system: isSystem }) => !isSystem)!.root_node_id!;
});

const facts: Facts = {
  from: 'Banka <izvodi@banka.rs>',
  to: 'racuni@firma.rs',
  subject: 'Izvod 118',
  body: 'U prilogu',
  files: ['Izvod 118.pdf'],
  documentTypes: ['bank_statement'],
  isForged: false
};
const condition = (
  field: EmailRuleCondition['field'],
  operator: EmailRuleCondition['operator'],
  value: string
) => ({
  field,
  operator,
  value
});

test.each([
  [[condition('from', 'ends_with', '@banka.rs')], {}, true],
  [[condition('from', 'ends_with', '@banka.rs')], { isForged: true }, false],
  [[condition('subject', 'matches_regex', '^izvod \\d+$')], {}, true],
  [
    [condition('subject', 'not_contains', 'račun'), condition('has_attachment', 'equals', 'false')],
    {},
    false
  ],
  [[condition('document_type', 'equals', 'bank_statement')], {}, true],
  [[], {}, false]
])('%j holds for %j: %s', (conditions, more, expected) => {
  expect(holds({ conditions, logic: 'all', facts: { ...facts, ...more } })).toBe(expected);
});

async function arrives(subject: string, from = 'izvodi@banka.rs') {
  const { bytes } = await pdfFile(['Izvod broj 118', 'Datum: 12.10.2026.', 'Ukupno: 1.200,00 RSD']);
  const source = [
    `Message-ID: <${subject.replace(/\W/g, '')}@banka.rs>`,
    `From: Banka <${from}>`,
    'To: nikola.djukic@savaoprema.rs',
    `Subject: ${subject}`,
    `Date: ${new Date().toUTCString()}`,
    'Content-Type: multipart/mixed; boundary=b',
    '',
    '--b',
    'Content-Type: text/plain; charset=utf-8',
    '',
    'U prilogu je izvod.',
    '--b',
    'Content-Type: application/pdf; name="Izvod 118.pdf"',
    'Content-Disposition: attachment; filename="Izvod 118.pdf"',
    'Content-Transfer-Encoding: base64',
    '',
    Buffer.from(bytes).toString('base64'),
    '--b--'
  ].join('\r\n');
  const address = 'nikola.djukic@savaoprema.rs';
  await putMessage(service(), address, Buffer.from(source), { folder: 'INBOX' });
  const { emit } = await import('../../core/events.ts');
  db().transaction(() => emit(db(), 'email.sample-delivered', { address }));
}

const rule = (actions: EmailRuleAction[], inboxIds = [inboxId]) => ({
  name: 'Izvodi',
  description: '',
  conditions: [condition('from', 'contains', 'izvodi@banka.rs')],
  condition_logic: 'all' as const,
  actions,
  apply_to: 'incoming' as const,
  inbox_ids: inboxIds,
  priority: 10,
  is_active: true
});

test('a rule does its deeds once for each new message, and for no other', async () => {
  const label: EmailRuleAction = { type: 'apply_label', config: { label: 'Banka' } };
  expect(await nikola.call(createEmailRule, { body: rule([label], []) })).toMatchObject({
    code: 'RULE_SCOPE'
  });
  const save: EmailRuleAction = { type: 'save_to_drive', config: { folder_id: folderId } };
  const forward: EmailRuleAction = { type: 'forward_to', config: { email: 'prodaja@savaoprema.rs' } };
  const forwardToNobody: EmailRuleAction = { type: 'forward_to', config: { email: 'refused@primer.rs' } };
  const { id } = await nikola.call(createEmailRule, { body: rule([label, save, forward, forwardToNobody]) });

  await arrives('Izvod 118');
  await soon(async () => {
    const { rules } = await nikola.call(listEmailRules);
    expect(rules[0]).toMatchObject({ matches: 1, paused_reason: '' });
  });
  expect((await nikola.call(listEmailThreads, { query: { inbox_id: inboxId } })).threads[0]).toMatchObject({
    labels: ['Banka']
  });
  const files = () =>
    db().all<{ id: number }>(
      "SELECT id FROM drive_nodes WHERE name LIKE 'Izvod 118%' AND parent_id = :folderId",
      {
        folderId
      }
    );
  expect(files()).toHaveLength(1);
  const told = db().one("SELECT 1 FROM notifications WHERE subtitle LIKE 'refused@primer.rs%'");
  expect(told).toBeDefined();
  await soon(async () =>
    expect((await milica.call(listEmailThreads, { query: { q: 'fwd izvod' } })).threads).toHaveLength(1)
  );

  const { conditions, condition_logic, apply_to, inbox_ids } = rule([]);
  expect(
    await nikola.call(testEmailRule, { body: { conditions, condition_logic, apply_to, inbox_ids } })
  ).toMatchObject({ match_count: 1 });
  await nikola.call(deleteEmailRule, { params: { emailRuleId: id } });

  // Nobody is asked where to put what the rule has filed.
  const nodeId = String(files()[0]!.id);
  await soon(async () => {
    const { items } = await nikola.call(listSmartInboxItems);
    expect(items).toMatchObject([{ status: 'auto_filed', node_id: nodeId }]);
  });
  await nikola.call(deleteDriveNode, { params: { nodeId } });
});

test('a rule files what was sent, also where the mailbox keeps no sent mail', async () => {
  const save: EmailRuleAction = { type: 'save_to_drive', config: { folder_id: folderId } };
  const conditions = [condition('subject', 'equals', 'Potpisan ugovor')];
  const form = { ...rule([save]), conditions, apply_to: 'outgoing' as const };
  const { id } = await nikola.call(createEmailRule, { body: form });
  const children = await nikola.call(listDriveChildren, { params: { nodeId: folderId } });
  const file = children.find(({ node_type: type }) => type === 'file')!;
  const draft = await nikola.call(createEmailDraft, {
    body: {
      ...{ inbox_id: inboxId, to: ['prodaja@savaoprema.rs'], cc: [], bcc: [], subject: 'Potpisan ugovor' },
      ...{ body_html: 'U prilogu.', template_id: null, signature_id: null, drive_node_ids: [file.id] }
    }
  });
  readMailbox(false);
  await nikola.call(sendEmailDraft, {
    params: { emailDraftId: draft.id },
    body: { version: draft.version, operation_id: 'ugovor' }
  });
  await soon(async () => expect(await ruleOf(id)).toMatchObject({ is_active: true, matches: 1 }));
  readMailbox(true);
  await nikola.call(deleteEmailRule, { params: { emailRuleId: id } });
});

const ruleOf = async (id: string) => (await nikola.call(listEmailRules)).rules.find((one) => one.id === id);

/** Whether the service looks for what is new there. */
const readMailbox = (does: boolean) =>
  db().update('email_inboxes', inboxId, { state: does ? 'ready' : 'sign_in' });

test('documents wait for a folder, and the next of their kind knows it', async () => {
  await arrives('Izvod 119');
  const {
    items: [item]
  } = await soon(async () => {
    const list = await nikola.call(listSmartInboxItems, { query: { status: 'pending' } });
    expect(list.items).toHaveLength(1);
    return list;
  });
  expect(item).toMatchObject({ ai_doc_type: 'bank_statement', suggested_folder_id: null });
  expect(await nikola.call(approveSmartInboxItems, { body: { ids: [item!.id] } })).toMatchObject({
    failed: [{ code: 'FOLDER_REQUIRED' }]
  });
  const approve = () =>
    nikola.call(approveSmartInboxItems, { body: { ids: [item!.id], folder_id: folderId } });
  const { items } = await approve();
  expect(items[0]).toMatchObject({ status: 'approved', node_id: expect.any(String) });
  expect((await approve()).items[0]!.node_id).toBe(items[0]!.node_id);

  await arrives('Izvod 120');
  await soon(async () => {
    const list = await nikola.call(listSmartInboxItems, { query: { status: 'pending' } });
    expect(list.items).toMatchObject([{ suggested_folder_id: folderId }]);
  });
  const params = { nodeId: folderId };
  const { node } = await nikola.call(createDriveFolder, { params, body: { name: 'Izvodi' } });
  await nikola.call(createSmartInboxRule, {
    body: {
      name: 'Banka',
      match_type: 'document_type',
      match_value: 'bank_statement',
      auto_file: true,
      priority: 10,
      is_active: true,
      target_folder_id: node.id
    }
  });
  await arrives('Izvod 121');
  await soon(async () =>
    expect((await nikola.call(listSmartInboxItems)).counts).toMatchObject({ auto_filed: 2, pending: 1 })
  );

  await nikola.call(deleteDriveNode, { params: { nodeId: node.id } });
  await arrives('Izvod 122');
  await soon(async () => {
    const list = await nikola.call(listSmartInboxItems, { query: { status: 'pending' } });
    expect(list.items[0]).toMatchObject({ suggested_folder_id: null });
    expect(list.items).toHaveLength(2);
  });
  expect(await nikola.call(listSmartInboxRules)).toMatchObject([{ target_folder_path: '' }]);
});

test('while a company is disabled its rules wait, and go on with what came meanwhile', async () => {
  const label: EmailRuleAction = { type: 'apply_label', config: { label: 'Posle pauze' } };
  const { id } = await nikola.call(createEmailRule, { body: rule([label]) });
  const setDisabled = (at: string | null) =>
    db().run('UPDATE companies SET disabled_at = :at WHERE id = :id', { at, id: nikola.companyId });
  const waiting = () =>
    db().all<{ id: string }>(
      "SELECT id FROM jobs WHERE type = 'EMAIL_RULES' AND status = 'queued' AND start_at > :now",
      { now: new Date().toISOString() }
    );
  setDisabled(new Date().toISOString());
  await arrives('Izvod 130');
  await soon(() => expect(waiting()).toHaveLength(1));
  expect(db().one('SELECT is_active, matches FROM email_rules WHERE id = :id', { id })).toEqual({
    is_active: 1,
    matches: 0
  });

  setDisabled(null);
  db().update('jobs', waiting()[0]!.id, { start_at: new Date().toISOString() });
  await arrives('Izvod 131');
  await soon(async () => {
    const { rules } = await nikola.call(listEmailRules);
    expect(rules[0]).toMatchObject({ id, matches: 2 });
  });
});

test('what comes while nobody answers for a rule waits for whoever switches it on again', async () => {
  const label: EmailRuleAction = { type: 'apply_label', config: { label: 'Opet uključeno' } };
  const { id } = await nikola.call(createEmailRule, { body: rule([label]) });
  const find = async () => (await nikola.call(listEmailRules)).rules.find((one) => one.id === id)!;
  // As if its maker had lost the mailbox.
  db().run(
    "UPDATE email_rules SET created_by = (SELECT id FROM users WHERE username = 'operator') WHERE id = :id",
    {
      id
    }
  );
  const waiting = () => db().all('SELECT message_id FROM email_rule_waiting WHERE rule_id = :id', { id });
  for (const count of [1, 2]) {
    await arrives(`Izvod 14${count}`);
    await soon(() => expect(waiting()).toHaveLength(count));
  }
  db().run('UPDATE email_rules SET created_by = :userId WHERE id = :id', {
    id,
    userId: db().one<{ id: string }>("SELECT id FROM users WHERE username = 'nikola.djukic'")!.id
  });
  const { version, ...paused } = await find();
  expect(paused).toMatchObject({ is_active: false, paused_reason: 'RIGHTS_LOST', matches: 0 });
  await nikola.call(toggleEmailRule, { params: { emailRuleId: id }, body: { is_active: true, version } });
  await soon(async () => expect(await find()).toMatchObject({ is_active: true, matches: 2 }));
  await soon(() => expect(waiting()).toEqual([]));
});

test('a rule that files into a folder in the trash waits for that, and says when it is gone for good', async () => {
  const { node } = await nikola.call(createDriveFolder, {
    params: { nodeId: folderId },
    body: { name: 'Izvodi u otpadu' }
  });
  const save: EmailRuleAction = { type: 'save_to_drive', config: { folder_id: node.id } };
  const { id } = await nikola.call(createEmailRule, { body: rule([save]) });
  const becomes = (expected: object) =>
    soon(async () =>
      expect((await nikola.call(listEmailRules)).rules.find((one) => one.id === id)).toMatchObject(expected)
    );
  const trashed = { is_active: false, paused_reason: 'TARGET_TRASHED' };
  await nikola.call(deleteDriveNodes, { body: { node_ids: [node.id] } });
  await arrives('Izvod 161');
  await becomes(trashed);
  await nikola.call(restoreDriveNodes, { body: { node_ids: [node.id] } });
  await becomes({ is_active: true, paused_reason: '', matches: 1 });

  await nikola.call(deleteDriveNodes, { body: { node_ids: [node.id] } });
  await arrives('Izvod 162');
  await becomes(trashed);
  const { id: drive } = (await nikola.call(listDriveWorkspaces)).find(
    ({ root_node_id: root }) => root === folderId
  )!;
  await nikola.call(purgeDriveNodes, { body: { workspace_id: drive, node_ids: [node.id] } });
  await becomes({ is_active: false, paused_reason: 'TARGET_DELETED' });
});

test('a message that was moved a moment ago holds up no other rule, and is filed once it is found', async () => {
  await arrives('Izvod 300');
  const message = await soon(async () => {
    const row = db().one<{ id: string }>("SELECT id FROM email_messages WHERE subject = 'Izvod 300'");
    expect(row).toBeDefined();
    return row!;
  });
  await jobsDone();
  readMailbox(false);
  const places = db().all<Record<string, string>>(
    'SELECT * FROM email_places WHERE message_id = :id',
    message
  );
  db().run('DELETE FROM email_places WHERE message_id = :id', message);
  db().run('UPDATE email_attachments SET hash = NULL WHERE message_id = :id', message);

  const save: EmailRuleAction = { type: 'save_to_drive', config: { folder_id: folderId } };
  const label: EmailRuleAction = { type: 'apply_label', config: { label: 'Banka' } };
  const make = async (action: EmailRuleAction, priority: number) =>
    (await nikola.call(createEmailRule, { body: { ...rule([action]), priority } })).id;
  const [first, second] = [await make(save, 1), await make(label, 2)];
  const run = () =>
    startJob(
      db(),
      'EMAIL_RULES',
      nikola,
      { messageId: message.id, direction: 'incoming' },
      { line: inboxId }
    );
  run();
  await soon(async () => expect(await ruleOf(second)).toMatchObject({ matches: 1 }));
  expect(await ruleOf(first)).toMatchObject({ is_active: true, matches: 0 });

  for (const place of places) db().insert('email_places', place);
  run();
  await soon(async () => expect(await ruleOf(first)).toMatchObject({ is_active: true, matches: 1 }));
  expect(await ruleOf(second)).toMatchObject({ matches: 1 });
  readMailbox(true);
  for (const emailRuleId of [first, second]) await nikola.call(deleteEmailRule, { params: { emailRuleId } });
});
