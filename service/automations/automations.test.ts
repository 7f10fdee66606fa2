import { beforeAll, beforeEach, expect, test } from 'vitest';
import { listAuditLog } from '#contract/audit.ts';
import { createDriveFolder, fullMask, listDriveWorkspaces } from '#contract/drive.ts';
import {
  deleteDriveNodes,
  moveDriveNodes,
  purgeDriveNodes,
  restoreDriveNodes
} from '#contract/drive-batches.ts';
import { openEditSession } from '#contract/drive-files.ts';
import { sendShareLink } from '#contract/share.ts';
import { createReceivedRule, listReceivedShares } from '#contract/share-received.ts';
import {
  createShareContact,
  createShareGroup,
  createShareWorkflow,
  deleteShareContact,
  deleteShareWorkflow,
  listShareContacts,
  listShareWorkflowLogs,
  listShareWorkflows,
  previewShareWorkflow,
  toggleShareWorkflow,
  updateShareContact,
  updateShareGroup,
  updateShareWorkflow,
  type ShareTriggerType
} from '#contract/share-workflows.ts';
import { dayLength } from '../core/days.ts';
import { emit } from '../core/events.ts';
import { startJob } from '../core/jobs.ts';
import { useService } from '../core/service.double.ts';
import { listSharedFiles, type LinkRow } from '../share/links.ts';

const { person, db, jobsDone, signIn } = useService();
type Person = Awaited<ReturnType<typeof person>>;
let milica: Person;
let nikola: Person;
let workspaceId: string;
let rootId: string;
let folderId: string;
let contact: number;

beforeAll(async () => {
  milica = await person('milica.saric', 'Sava');
  nikola = await person('nikola.djukic', 'Sava');
  contact = await addContact('advokat@kancelarija.rs');
});
beforeEach(async () => {
  const drives = await milica.call(listDriveWorkspaces);
  const drive = drives.find(({ is_system: isSystem }) => !isSystem)!;
  rootId = drive.root_node_id!;
  workspaceId = drive.id;
  const name = `Za advokata ${Math.random()}`;
  folderId = (await milica.call(createDriveFolder, { params: { nodeId: rootId }, body: { name } })).node.id;
});

const addContact = async (email: string) =>
  (await milica.call(createShareContact, { body: { name: email.split('@')[0]!, email } })).contact.id;

const rule = (more = {}) => ({
  name: 'Za advokata',
  trigger_types: ['file_uploaded'] as ShareTriggerType[],
  scope: { document_type_ids: [], folder_ids: [folderId], invoice_types: [] },
  contact_ids: [contact],
  group_ids: [],
  allow_download: true,
  watermark: false,
  expires_in: null,
  notify_internally: false,
  is_active: true,
  ...more
});
const create = async (more = {}) => (await milica.call(createShareWorkflow, { body: rule(more) })).workflow;

async function upload(name: string) {
  const form = new FormData();
  form.set('file', new Blob([name]), name);
  const call = await signIn('milica.saric');
  const { status, body } = await call('POST', `/drive/nodes/${folderId}/upload`, form);
  expect(status).toBe(200);
  return (body as { node: { id: string } }).node.id;
}
/** As after the minute in which a rule gathers what comes. */
async function gather(...workflowIds: number[]) {
  const then = new Date(Date.now() - 60_000).toISOString();
  for (const workflowId of workflowIds) {
    db().run(
      'UPDATE share_workflow_items SET noted_at = :then WHERE workflow_id = :workflowId AND shared_at IS NULL',
      { workflowId, then }
    );
  }
  for (const workflowId of workflowIds) {
    startJob(
      db(),
      'WORKFLOW_SHARING',
      { companyId: milica.companyId },
      { workflowId },
      { line: `now ${workflowId}` }
    );
    await jobsDone();
  }
}
const find = async (id: number) =>
  (await milica.call(listShareWorkflows)).workflows.find((workflow) => workflow.id === id);
const logs = async (id: number) =>
  (await milica.call(listShareWorkflowLogs, { query: { workflow_id: id, limit: 100 } })).logs;

test('files of a folder go out as one mail, once, to each person once', async () => {
  const other = await addContact('busy@kancelarija.rs');
  const refused = await addContact('refused@kancelarija.rs');
  const silent = await addContact('silent@kancelarija.rs');
  const { group } = await milica.call(createShareGroup, {
    body: { name: 'Pravnici', contact_ids: [contact, other, refused, silent] }
  });
  const { id } = await create({ group_ids: [group.id] });
  await upload('Ugovor.txt');
  await upload('Aneks.txt');
  await gather(id);
  await gather(id);
  expect(
    (await logs(id))
      .map(({ recipient, status, item_count: count }) => `${recipient} ${status} ${count}`)
      .sort()
  ).toEqual([
    'advokat@kancelarija.rs sent 2',
    'busy@kancelarija.rs waiting 2',
    'refused@kancelarija.rs failed 2',
    'silent@kancelarija.rs ambiguous 2'
  ]);
  // An unknown outcome doesn't hide a refusal: they stand apart in the list of notices.
  const told = db().all<{ subtitle: string }>(
    `SELECT subtitle FROM notifications WHERE notification_type = 'workflow_undelivered'
     GROUP BY group_key ORDER BY subtitle`
  );
  expect(told).toEqual([{ subtitle: 'refused@kancelarija.rs' }, { subtitle: 'silent@kancelarija.rs' }]);
  expect(
    await milica.call(previewShareWorkflow, { body: { ...rule({ group_ids: [group.id] }) } })
  ).toMatchObject({ recipient_count: 4, overlaps: [{ id }] });

  // What a server has refused goes to the right address once somebody has mended it.
  await milica.call(updateShareContact, {
    params: { shareContactId: String(refused) },
    body: { name: 'Sud', email: 'pisarnica@kancelarija.rs' }
  });
  const missed = (await logs(id)).find(({ status }) => status === 'failed')!;
  await milica.call(sendShareLink, {
    params: { shareLinkId: missed.link!.id },
    body: { recipients: [{ name: '', email: missed.link!.email }] }
  });
  expect((await logs(id)).find((log) => log.id === missed.id)).toMatchObject({
    recipient: 'pisarnica@kancelarija.rs',
    status: 'sent'
  });

  // The busy server is asked again though the service has paused the rule, but not once somebody switches it off.
  const { id: logId } = (await logs(id)).find(({ status }) => status === 'waiting')!;
  const tryAgain = async () => {
    startJob(db(), 'RULE_LETTER', milica, { kind: 'workflow', id: logId, since: new Date().toISOString() });
    await jobsDone();
    return (await logs(id)).find((log) => log.id === logId);
  };
  db().run("UPDATE share_workflows SET is_active = 0, paused_reason = 'RIGHTS_LOST' WHERE id = :id", { id });
  expect(await tryAgain()).toMatchObject({ status: 'waiting' });
  await milica.call(toggleShareWorkflow, {
    params: { shareWorkflowId: String(id) },
    body: { is_active: false }
  });
  expect(await tryAgain()).toMatchObject({ status: 'failed', reason: 'withdrawn' });
});

async function change(nodeId: string, text: string) {
  const { content_revision: revision } = await milica.call(openEditSession, { params: { nodeId } });
  const form = new FormData();
  form.set('file', new Blob([text]), 'Izmena.txt');
  form.set('expected_revision', revision);
  form.set('operation_id', `${nodeId} ${text}`);
  await milica.send('PUT', `/drive/nodes/${nodeId}/content`, form);
}

/** What somebody finds behind each link that was mailed to him. */
const seenBy = (email: string) =>
  db()
    .all<LinkRow>(
      `SELECT DISTINCT share_links.* FROM share_links JOIN share_deliveries ON link_id = share_links.id
       WHERE email = :email ORDER BY share_links.created_at, share_links.id`,
      { email }
    )
    .map((link) => listSharedFiles(db(), link).map(({ name, size }) => `${name} ${size}`));

test('whoever is taken out of a rule keeps its files as they were, and the others see each newer one', async () => {
  const [leaving, staying] = [await addContact('odlazi@primer.rs'), await addContact('ostaje@primer.rs')];
  const { id, version } = await create({ contact_ids: [leaving, staying] });
  const alone = await upload('Sam.txt');
  await gather(id);
  const together = [await upload('Prvi.txt'), await upload('Drugi.txt')];
  await gather(id);
  const files = [alone, ...together];
  const changeAll = async (text: string) => {
    for (const node of files) await change(node, text);
  };
  const all = (size: number) => [[`Sam.txt ${size}`], [`Prvi.txt ${size}`, `Drugi.txt ${size}`]];
  const params = { shareWorkflowId: String(id) };

  await changeAll('1');
  expect([seenBy('odlazi@primer.rs'), seenBy('ostaje@primer.rs')]).toEqual([all(1), all(1)]);
  await milica.call(updateShareWorkflow, { params, body: { ...rule({ contact_ids: [staying] }), version } });
  await milica.call(moveDriveNodes, { body: { node_ids: together, new_parent_id: rootId } });
  await changeAll('22');
  expect([seenBy('odlazi@primer.rs'), seenBy('ostaje@primer.rs')]).toEqual([all(1), all(2)]);

  // Before, they all had the same link.
  db().run(
    `UPDATE share_workflow_logs SET link_id = (SELECT link_id FROM share_workflow_logs
       WHERE recipient = 'ostaje@primer.rs' AND node_id = :node) WHERE recipient = 'odlazi@primer.rs' AND node_id = :node`,
    { node: Number(alone) }
  );
  await change(alone, '333');
  await gather(id);
  expect(seenBy('ostaje@primer.rs')).toEqual([['Sam.txt 2'], all(2)[1], ['Sam.txt 3']]);

  await milica.call(deleteShareWorkflow, { params });
  await changeAll('4444');
  expect(seenBy('ostaje@primer.rs')).toEqual([['Sam.txt 2'], all(2)[1], ['Sam.txt 3']]);
  // A rule that is made again for their folder goes on with them.
  const { id: next } = await create({ contact_ids: [staying] });
  await change(alone, '55555');
  await gather(next);
  expect(seenBy('ostaje@primer.rs').at(-1)).toEqual(['Sam.txt 5']);

  // One that was deleted for good since is nobody's any more, and holds up no rule.
  await milica.call(deleteDriveNodes, { body: { node_ids: together } });
  await milica.call(purgeDriveNodes, { body: { workspace_id: workspaceId, node_ids: [together[0]!] } });
  await jobsDone();
  const answer = await milica.call(toggleShareWorkflow, {
    params: { shareWorkflowId: String(next) },
    body: { is_active: true }
  });
  expect(answer.workflow).toMatchObject({ is_active: true });
});

test('whoever is put back into a rule gets what its files have become, and nobody else is mailed again', async () => {
  const [back, staying] = [await addContact('vraca-se@primer.rs'), await addContact('tu-je@primer.rs')];
  const { id, version } = await create({ contact_ids: [back, staying] });
  const node = await upload('Plan.txt');
  await gather(id);
  const setContacts = (contacts: number[], seen: number) =>
    milica.call(updateShareWorkflow, {
      params: { shareWorkflowId: String(id) },
      body: { ...rule({ contact_ids: contacts }), version: seen }
    });
  await setContacts([staying], version);
  await change(node, '1');
  await setContacts([back, staying], version + 1);
  // Also if it never changes again.
  await gather(id);
  expect(seenBy('vraca-se@primer.rs')).toEqual([['Plan.txt 8'], ['Plan.txt 1']]);
  // Wherever it lies by now.
  await milica.call(moveDriveNodes, { body: { node_ids: [node], new_parent_id: rootId } });
  await change(node, '22');
  await gather(id);
  await change(node, '333');
  await gather(id);
  expect([seenBy('vraca-se@primer.rs'), seenBy('tu-je@primer.rs')]).toEqual([
    [['Plan.txt 8'], ['Plan.txt 3']],
    [['Plan.txt 3']]
  ]);

  // Who has another address now gets there what the file becomes, by one mail, even if that is refused.
  const moveTo = async (email: string) => {
    const body = { name: 'Tu', email };
    await milica.call(updateShareContact, { params: { shareContactId: String(staying) }, body });
    for (const text of ['4444', '55555']) {
      await change(node, text + email);
      await gather(id);
    }
  };
  await moveTo('sada-tamo@primer.rs');
  expect([seenBy('tu-je@primer.rs'), seenBy('sada-tamo@primer.rs')]).toEqual([
    [['Plan.txt 3']],
    [['Plan.txt 24']]
  ]);
  await moveTo('refused@primer.rs');
  expect((await logs(id)).filter(({ recipient }) => recipient === 'refused@primer.rs')).toHaveLength(1);
});

test('a file that comes into a rule’s folder brings its people what it has become', async () => {
  const contact_ids = [await addContact('prati@primer.rs')];
  const first = await create({ contact_ids });
  const node = await upload('Seli se.txt');
  await gather(first.id);
  await milica.call(deleteShareWorkflow, { params: { shareWorkflowId: String(first.id) } });
  await change(node, '1');
  const { node: next } = await milica.call(createDriveFolder, {
    params: { nodeId: rootId },
    body: { name: `Sledeća ${Math.random()}` }
  });
  const scope = { document_type_ids: [], folder_ids: [next.id], invoice_types: [] };
  const { id } = await create({ contact_ids, scope });
  await milica.call(moveDriveNodes, { body: { node_ids: [folderId], new_parent_id: next.id } });
  await gather(id);
  expect(seenBy('prati@primer.rs')).toEqual([['Seli se.txt 11']]);
  await milica.call(moveDriveNodes, { body: { node_ids: [node], new_parent_id: next.id } });
  await gather(id);
  expect(seenBy('prati@primer.rs')).toEqual([['Seli se.txt 11'], ['Seli se.txt 1']]);
});

test('while a server is busy an address can be mended, and a link that ends there has not arrived', async () => {
  const [moving, waiting] = [await addContact('busy@seli-se.rs'), await addContact('busy@kasni.rs')];
  const { id, version } = await create({ contact_ids: [moving, waiting], expires_in: 1 });
  await upload('Poziv.txt');
  await gather(id);
  // Deleted by mistake, and made anew.
  await milica.call(deleteShareContact, { params: { shareContactId: String(waiting) } });
  const contacts = [moving, await addContact('busy@kasni.rs')];
  await milica.call(updateShareWorkflow, {
    params: { shareWorkflowId: String(id) },
    body: { ...rule({ contact_ids: contacts, expires_in: 1 }), version }
  });
  const tryAgain = async (since: string) => {
    for (const log of await logs(id))
      startJob(db(), 'RULE_LETTER', milica, { kind: 'workflow', id: log.id, since });
    await jobsDone();
    const noted = (await logs(id)).map(({ recipient, status, reason }) => `${recipient} ${status} ${reason}`);
    return noted.sort();
  };
  const today = new Date().toISOString();
  expect(await tryAgain(today)).toEqual(['busy@kasni.rs waiting later', 'busy@seli-se.rs waiting later']);
  await milica.call(updateShareContact, {
    params: { shareContactId: String(moving) },
    body: { name: 'Sud', email: 'novi@seli-se.rs' }
  });
  db().run(
    `UPDATE share_links SET expires_at = created_at WHERE id IN (
       SELECT link_id FROM share_workflow_logs WHERE recipient = 'busy@kasni.rs')`
  );
  expect(await tryAgain(today)).toEqual(['busy@kasni.rs failed later', 'novi@seli-se.rs sent ']);
  expect(db().one("SELECT 1 FROM notifications WHERE subtitle = 'busy@kasni.rs'")).toBeDefined();
});

test('a mail that the service itself can not hand over waits for a day, and then people are told', async () => {
  const { id } = await create({ contact_ids: [await addContact('busy@kvar.rs')] });
  await upload('Kvar.txt');
  await gather(id);
  const [log] = await logs(id);
  db().run("UPDATE share_contacts SET email = 'radi@kvar.rs' WHERE email = 'busy@kvar.rs'");
  db().run(
    `CREATE TRIGGER broken BEFORE INSERT ON share_deliveries BEGIN SELECT RAISE(ABORT, 'broken'); END`
  );
  const input = { kind: 'workflow', id: log!.id };
  const states = [];
  for (const days of [0, 2]) {
    const since = new Date(Date.now() - days * dayLength).toISOString();
    startJob(db(), 'RULE_LETTER', milica, { ...input, since });
    await jobsDone();
    states.push((await logs(id))[0]!.status);
  }
  db().run('DROP TRIGGER broken');
  expect(states).toEqual(['waiting', 'failed']);
  expect(db().one("SELECT 1 FROM notifications WHERE subtitle = 'radi@kvar.rs'")).toBeDefined();
});

test('another company here receives each file, hears of it once, and files it by its rules', async () => {
  const jelena = await person('vrsac.prodaja', 'Vršac');
  const { id: drive, root_node_id: root } = (await jelena.call(listDriveWorkspaces)).find(
    ({ is_system: isSystem }) => !isSystem
  )!;
  await jelena.call(createReceivedRule, {
    body: {
      ...{ name: 'Iz Save', source_company_id: milica.companyId, shared_by_id: null, is_active: true },
      ...{ company_id: jelena.companyId, workspace_id: drive, parent_node_id: root! }
    }
  });
  const { id } = await create({ contact_ids: [await addContact('kancelarija@vrsacmetal.rs')] });
  await upload('Cenovnik.txt');
  await upload('Uslovi.txt');
  await gather(id);
  const { items } = await jelena.call(listReceivedShares);
  expect(items.map(({ document, saved_node_id: saved }) => [document.name, saved !== null])).toEqual([
    ['Uslovi.txt', true],
    ['Cenovnik.txt', true]
  ]);
  const told = `SELECT subtitle FROM notifications JOIN users ON users.id = user_id
    WHERE notification_type = 'received_document_shared' AND username = 'vrsac.prodaja'`;
  expect(db().all(told)).toEqual([{ subtitle: 'Cenovnik.txt i još 1' }]);
});

test('what two rules take goes to the same person once, and to others by both', async () => {
  const other = await addContact('revizor@kancelarija.rs');
  const first = await create({ name: 'Prvo' });
  await upload('Račun.txt');
  const second = await create({ name: 'Drugo', contact_ids: [contact, other] });
  await upload('Ugovor o zakupu.txt');
  await gather(first.id, second.id);
  const { id } = await create({ name: 'Treće' });
  await upload('Aneks zakupa.txt');
  await gather(first.id, id, second.id);
  const shown = async (ruleId: number) =>
    (await logs(ruleId)).map(
      ({ recipient, status, item_name: name }) => `${recipient.split('@')[0]} ${status} ${name}`
    );
  expect(await shown(first.id)).toEqual(['advokat sent Aneks zakupa.txt', 'advokat sent Račun.txt']);
  expect((await shown(second.id)).sort()).toEqual([
    'advokat known Aneks zakupa.txt',
    'advokat known Ugovor o zakupu.txt',
    'revizor sent Aneks zakupa.txt',
    'revizor sent Ugovor o zakupu.txt'
  ]);
  expect(await shown(id)).toEqual(['advokat known Aneks zakupa.txt']);

  // The one may rest while the other sends, and is deleted.
  await upload('Otkaz zakupa.txt');
  db().run("UPDATE share_workflows SET is_active = 0, paused_reason = 'RIGHTS_LOST' WHERE id = :id", { id });
  await gather(first.id);
  await milica.call(deleteShareWorkflow, { params: { shareWorkflowId: String(first.id) } });
  await milica.call(toggleShareWorkflow, {
    params: { shareWorkflowId: String(id) },
    body: { is_active: true }
  });
  await gather(id);
  expect((await shown(id))[0]).toBe('advokat known Otkaz zakupa.txt');
});

test('a rule that rests shares nothing, later neither, and what was deleted or moved meanwhile stays here', async () => {
  const { id } = await create();
  await milica.call(toggleShareWorkflow, {
    params: { shareWorkflowId: String(id) },
    body: { is_active: false }
  });
  // Contacts and groups are counted from 1, too, and aren't meant.
  const { data } = await milica.call(listAuditLog, { query: { per_page: 1 } });
  expect(data).toMatchObject([{ subject: 'Za advokata' }]);
  await upload('Tajno.txt');
  await milica.call(toggleShareWorkflow, {
    params: { shareWorkflowId: String(id) },
    body: { is_active: true }
  });
  const node = await upload('Pogrešno.txt');
  await milica.call(deleteDriveNodes, { body: { node_ids: [node] } });
  const misplaced = await upload('Za drugu fasciklu.txt');
  await milica.call(moveDriveNodes, { body: { node_ids: [misplaced], new_parent_id: rootId } });
  await gather(id);
  expect(await logs(id)).toEqual([]);
});

test('while its company is disabled a rule waits', async () => {
  const { id } = await create();
  await upload('Za kasnije.txt');
  const { companyId } = milica;
  db().run("UPDATE companies SET disabled_at = '2027' WHERE id = :companyId", { companyId });
  await gather(id);
  db().run('UPDATE companies SET disabled_at = NULL WHERE id = :companyId', { companyId });
  expect([await find(id), await logs(id)]).toMatchObject([{ is_active: true }, []]);
  await gather(id);
  expect((await logs(id)).map(({ status }) => status)).toEqual(['sent']);
});

test('an empty list means everything, so no deed makes one', async () => {
  const refused = await milica.call(createShareWorkflow, {
    body: rule({ scope: { document_type_ids: [], folder_ids: ['999999999999'], invoice_types: [] } })
  });
  expect(refused).toMatchObject({ code: 'FOLDER_NOT_OWN', field: 'folder_ids' });

  const only = await addContact('sam@kancelarija.rs');
  const { id } = await create({ contact_ids: [only] });
  await milica.call(deleteShareContact, { params: { shareContactId: String(only) } });
  const { workflows } = await milica.call(listShareWorkflows);
  expect(workflows.find((workflow) => workflow.id === id)).toMatchObject({
    is_active: false,
    paused_reason: 'NO_RECIPIENT'
  });
});

test('what came before a rule was changed is shared only where it still fits', async () => {
  const { id, version } = await create();
  await upload('Za advokata.txt');
  const before = folderId;
  folderId = (
    await milica.call(createDriveFolder, { params: { nodeId: before }, body: { name: 'Za banku' } })
  ).node.id;
  const change = (folders: string[], seen: number) =>
    milica.call(updateShareWorkflow, {
      params: { shareWorkflowId: String(id) },
      body: { ...rule({ scope: { ...rule().scope, folder_ids: folders } }), version: seen }
    });
  await change([before, folderId], version);
  await upload('Za banku.txt');
  await change([folderId], version + 1);
  await gather(id);
  expect((await logs(id)).map(({ item_name: name }) => name)).toEqual(['Za banku.txt']);
});

test('a rule stops when the last of its folders is gone with the one around it', async () => {
  const inner = await milica.call(createDriveFolder, {
    params: { nodeId: folderId },
    body: { name: 'Unutra' }
  });
  const { id } = await create({ scope: { ...rule().scope, folder_ids: [inner.node.id] } });
  await milica.call(deleteDriveNodes, { body: { node_ids: [folderId] } });
  await milica.call(purgeDriveNodes, { body: { workspace_id: workspaceId, node_ids: [folderId] } });
  expect(await find(id)).toMatchObject({ is_active: false, paused_reason: 'TARGET_DELETED' });
});

test('a rule rests while its folder lies in the trash, and goes on by itself once that is back', async () => {
  const { id } = await create();
  const { id: switchedOff } = await create({ is_active: false });
  const only = await addContact('otpad@kancelarija.rs');
  const { id: lonely } = await create({ contact_ids: [only] });
  await upload('Pre brisanja.txt');
  await milica.call(deleteDriveNodes, { body: { node_ids: [folderId] } });
  expect(await find(id)).toMatchObject({ is_active: false, paused_reason: 'TARGET_TRASHED' });
  const start = { params: { shareWorkflowId: String(id) }, body: { is_active: true } };
  expect(await milica.call(toggleShareWorkflow, start)).toMatchObject({ code: 'FOLDER_NOT_OWN' });
  await milica.call(deleteShareContact, { params: { shareContactId: String(only) } });

  await milica.call(restoreDriveNodes, { body: { node_ids: [folderId] } });
  expect(await find(id)).toMatchObject({ is_active: true, paused_reason: '' });
  expect(await find(switchedOff)).toMatchObject({ is_active: false, paused_reason: '' });
  expect(await find(lonely)).toMatchObject({ is_active: false, paused_reason: 'NO_RECIPIENT' });
  await gather(id);
  expect((await logs(id)).map(({ item_name: name }) => name)).toEqual(['Pre brisanja.txt']);
});

test('an invoice that can not be drawn holds up no other, and several are called what they are', async () => {
  const { id } = await create({
    name: 'Interno: nepouzdani',
    trigger_types: ['invoice_created'],
    scope: { document_type_ids: [], folder_ids: [], invoice_types: [], invoice_direction: 'sales' }
  });
  const invoices = db().all<{ id: string }>(
    "SELECT id FROM invoices WHERE company_id = :companyId AND sales_type = 'sales' AND status = 'sent' LIMIT 3",
    { companyId: milica.companyId }
  );
  for (const { id: invoiceId } of invoices)
    emit(db(), 'invoice.issued', { companyId: milica.companyId, invoiceId });
  db().run("UPDATE invoice_contents SET request_data = '{}' WHERE invoice_id = :id", invoices[0]);
  await gather(id);
  expect((await logs(id)).map(({ status, item_count: count }) => `${status} ${count}`).sort()).toEqual([
    'failed 1',
    'sent 2'
  ]);
  // Its rule's name is for the company alone.
  const link = db().one<{ name: string }>(
    'SELECT name FROM share_links WHERE id IN (SELECT link_id FROM share_workflow_logs WHERE workflow_id = :id)',
    { id }
  )!;
  expect(link.name).toMatch(/\.pdf i još 1$/);
});

/** While Nikola has these in place of his role. */
async function withRights<Result>(permissions: string[], work: () => Promise<Result>) {
  const ofNikola = `company_id = :companyId AND user_id = (SELECT id FROM users WHERE username = 'nikola.djukic')`;
  const { companyId } = milica;
  const before = db().one<{ permissions: string; role_id: string }>(
    `SELECT permissions, role_id FROM members WHERE ${ofNikola}`,
    { companyId }
  )!;
  const set = (rights: { permissions: string; role_id: string | null }) =>
    db().run(`UPDATE members SET permissions = :permissions, role_id = :role_id WHERE ${ofNikola}`, {
      ...rights,
      companyId
    });
  set({ permissions: JSON.stringify(permissions), role_id: null });
  try {
    return await work();
  } finally {
    set(before);
  }
}

test('whoever leads a rule elsewhere answers for it, so he must be able to share by hand what it shares', async () => {
  const person = await addContact('sudija@kancelarija.rs');
  const { group } = await milica.call(createShareGroup, { body: { name: 'Sudije', contact_ids: [person] } });
  const closed = await create({ contact_ids: [person], notify_internally: true });
  await create({ scope: { ...rule().scope, folder_ids: [] }, contact_ids: [], group_ids: [group.id] });
  await upload('Plate.txt');
  await gather(closed.id);
  const moveAddress = (as: Person, email: string) =>
    as.call(updateShareContact, {
      params: { shareContactId: String(person) },
      body: { name: 'Sudija', email }
    });
  const ofNikola = await withRights(['settings-access'], async () => {
    expect(await moveAddress(nikola, 'nikola@primer.rs')).toMatchObject({ code: 'RULE_FORBIDDEN' });
    const own = (
      await nikola.call(createShareContact, { body: { name: 'Nikola', email: 'nikola@primer.rs' } })
    ).contact.id;
    const params = { shareGroupId: String(group.id) };
    const body = { name: 'Sudije', contact_ids: [person, own] };
    expect(await nikola.call(updateShareGroup, { params, body })).toMatchObject({ code: 'RULE_FORBIDDEN' });
    // Nor does he learn what lies there.
    const { workflows } = await nikola.call(listShareWorkflows);
    const seen = workflows.find((workflow) => workflow.id === closed.id)!;
    expect([seen.can_manage, seen.folders]).toEqual([true, [{ id: folderId, name: '' }]]);
    const { logs: noted } = await nikola.call(listShareWorkflowLogs, { query: { workflow_id: closed.id } });
    expect(noted).toMatchObject([{ recipient: 'sudija@kancelarija.rs', item_name: '' }]);
    const everywhere = rule({ scope: { ...rule().scope, folder_ids: [] }, contact_ids: [person] });
    return (await nikola.call(createShareWorkflow, { body: everywhere })).workflow;
  });
  db().run('UPDATE share_workflows SET created_by = NULL WHERE id = :id', { id: closed.id });
  await moveAddress(milica, 'sud@kancelarija.rs');
  // In her name, his rule for all folders would begin to share those that he can't open.
  expect([await find(closed.id), await find(ofNikola.id)]).toMatchObject([
    { created_by_name: 'Milica Šarić' },
    { created_by_name: 'Nikola Đukić' }
  ]);
});

test('a rule has the rights that its maker has now, and the administrators hear when they no longer suffice', async () => {
  const scope = { document_type_ids: [], folder_ids: [], invoice_types: [], invoice_direction: 'both' };
  const body = rule({ trigger_types: ['invoice_approved'], scope });
  const { id } = await withRights(
    ['settings-access'],
    async () => (await nikola.call(createShareWorkflow, { body })).workflow
  );
  const invoice = db().one<{ id: string }>(
    `SELECT id FROM invoices WHERE company_id = :companyId AND sales_type = 'sales' AND status = 'sent'
     ORDER BY id DESC LIMIT 1`,
    { companyId: milica.companyId }
  )!;
  const status = { companyId: milica.companyId, invoiceId: invoice.id, from: 'Sent', to: 'Approved' };
  emit(db(), 'invoice.status-changed', status);
  await gather(id);
  expect(await logs(id)).toEqual([]);
  expect(await find(id)).toMatchObject({ is_active: false, paused_reason: 'RIGHTS_LOST' });
  const told = db().all<{ username: string }>(
    `SELECT username FROM notifications JOIN users ON users.id = user_id
     WHERE notification_type = 'workflow_paused' AND group_key = :key`,
    { key: `${milica.companyId}:workflow:${id}` }
  );
  expect(told.map(({ username }) => username)).toEqual(['milica.saric']);

  // Whoever switches it on again answers for what it had taken up.
  await milica.call(toggleShareWorkflow, {
    params: { shareWorkflowId: String(id) },
    body: { is_active: true }
  });
  await gather(id);
  expect(await logs(id)).toMatchObject([{ status: 'sent', item_count: 1 }]);
});

test('a purchase that never was on the exchange is shared once it is released for payment', async () => {
  const { id } = await create({
    trigger_types: ['invoice_approved'],
    scope: { document_type_ids: [], folder_ids: [], invoice_types: [], invoice_direction: 'purchase' }
  });
  const [held, foreign] = db().all<{ id: string }>(
    `SELECT id FROM invoices WHERE company_id = :companyId AND sales_type = 'purchase' AND status = 'received'
       AND e_invoice_status <> '' LIMIT 2`,
    { companyId: milica.companyId }
  );
  db().run("UPDATE invoices SET e_invoice_status = '' WHERE id = :id", foreign);
  for (const { id: invoiceId } of [held!, foreign!])
    emit(db(), 'payable.approved', { companyId: milica.companyId, caseId: invoiceId, invoiceId });
  await gather(id);
  expect(await logs(id)).toMatchObject([{ status: 'sent', item_count: 1 }]);
});

test('others see that there is a rule, not what it shares with whom', async () => {
  const { id } = await create();
  const { workflows } = await nikola.call(listShareWorkflows);
  expect(workflows.find((workflow) => workflow.id === id)).toMatchObject({
    can_manage: false,
    contact_ids: [],
    scope: { folder_ids: [] }
  });
  const body = rule({ scope: { document_type_ids: [], folder_ids: [], invoice_types: [] } });
  expect(await nikola.call(createShareWorkflow, { body })).toMatchObject({ code: 'RULE_FORBIDDEN' });
  // Nor whom others share with, before he shares a folder himself; and even then he leads nothing of theirs to himself.
  const own = { name: 'Advokat', email: 'nikola@primer.rs' };
  const redirect = () =>
    nikola.call(updateShareContact, { params: { shareContactId: String(contact) }, body: own });
  expect((await nikola.call(listShareContacts)).contacts).toEqual([]);
  expect(await redirect()).toMatchObject({ code: 'FORBIDDEN' });
  const { node } = await milica.call(createDriveFolder, {
    params: { nodeId: folderId },
    body: { name: 'Nikolina' }
  });
  db().run(
    `INSERT INTO drive_grants (id, node_id, user_id, mask, with_children, created_at)
     SELECT 'nikola shares', :nodeId, id, :mask, 1, '' FROM users WHERE username = 'nikola.djukic'`,
    { nodeId: Number(node.id), mask: fullMask }
  );
  expect((await nikola.call(listShareContacts)).contacts).not.toEqual([]);
  expect(await redirect()).toMatchObject({ code: 'RULE_FORBIDDEN' });
});
