import { beforeAll, expect, test } from 'vitest';
import {
  actOnDeliveryItem,
  addDeliveryDocument,
  deleteDeliveryRule,
  getDeliveryOverview,
  listDeliveries,
  listDeliveryDocuments,
  listDeliveryItems,
  listLinkedEmails,
  saveDeliveryDefaults,
  saveDeliveryRule,
  saveDeliverySource,
  sendDeliveryItems,
  settleDelivery,
  switchDeliveryRule
} from '#contract/accountant-delivery.ts';
import {
  acceptAccountantInvitation,
  endAccountantAccess,
  getAccountantInviteLink,
  getAccountantPortfolio,
  searchClientDocuments,
  searchClientInvoices
} from '#contract/accountant.ts';
import { listAuditLog } from '#contract/audit.ts';
import { createDriveFolder, listDriveWorkspaces, renameDriveNode } from '#contract/drive.ts';
import { deleteDriveNodes, restoreDriveNodes } from '#contract/drive-batches.ts';
import { openEditSession } from '#contract/drive-files.ts';
import { deleteEmailInbox } from '#contract/email-inboxes.ts';
import { fillPath, type Body } from '#contract/endpoint.ts';
import { listShareLinks, sendShareLink, withdrawShareLink, type PublicShare } from '#contract/share.ts';
import { listContextAutomations } from '#contract/share-workflows.ts';
import { emit } from '../core/events.ts';
import { startJob } from '../core/jobs.ts';
import { useService } from '../core/service.double.ts';
import { addLink, listSharedFiles } from '../share/links.ts';

const { person, signIn, stranger, jobsDone, companyId, db, lastMail } = useService();
type Person = Awaited<ReturnType<typeof person>>;
let milica: Person;

beforeAll(async () => {
  milica = await person('milica.saric', 'Sava');
});

const destination = {
  require_review: true,
  send_to_linked: false,
  extra_emails: ['knjige@bilans.rs'],
  schedule: { type: 'monthly' as const, weekdays: [], day_of_month: 31, hour: 8 }
};
const ruleForm = {
  name: 'Ručno',
  source_kind: 'manual' as const,
  doc_types: ['drive_file' as const],
  folder_id: null,
  is_enabled: true,
  preferences_version: 0,
  ...destination
};
const saveRule = async (more = {}) =>
  (await milica.call(saveDeliveryRule, { body: { ...ruleForm, ...more } })).data;

async function add(ruleId: string, name: string) {
  const form = new FormData();
  form.set('rule_id', ruleId);
  form.set('file', new Blob([name]), name);
  const call = await signIn('milica.saric');
  const path = fillPath(addDeliveryDocument.path, { companyId: milica.companyId });
  const { body } = await call('POST', path, form);
  return (body as { data: { id: string; status: string; recipients: string[] } }).data;
}
type Decision = Body<typeof actOnDeliveryItem>['action'];
const act = (id: string, action: Decision, more = {}) =>
  milica.call(actOnDeliveryItem, { params: { deliveryItemId: id }, body: { action, ...more } });
const send = (
  ids: string[],
  recipients: Record<string, string[]> = {},
  operation_id = `send ${ids.join()}`
) => milica.call(sendDeliveryItems, { body: { ids, recipients, operation_id } });
const ruleOf = async (id: string) =>
  (await milica.call(getDeliveryOverview)).data.rules.find((rule) => rule.id === id);
const turnOn = (id: string) =>
  milica.call(switchDeliveryRule, { params: { deliveryRuleId: id }, body: { is_enabled: true } });
const itemOf = async (id: string) =>
  (await milica.call(listDeliveryItems, { query: { per_page: 100 } })).data.items.find(
    (item) => item.id === id
  )!;

test('what was looked through goes out once, to those who were seen', async () => {
  const rule = await saveRule();
  const item = await add(rule.id, 'Putni nalog.txt');
  expect(item).toMatchObject({ status: 'needs_review', recipients: ['knjige@bilans.rs'] });
  expect(await send([item.id])).toMatchObject({ code: 'ITEM_CHANGED' });

  await saveRule({ id: rule.id, version: rule.version, extra_emails: ['nova@bilans.rs'] });
  expect(await itemOf(item.id)).toMatchObject({ recipients_changed: true });
  await act(item.id, 'update_recipients', { rule_version: rule.version + 1 });
  expect(await act(item.id, 'approve', { recipients: ['knjige@bilans.rs'] })).toMatchObject({
    code: 'DESTINATION_CHANGED'
  });
  await act(item.id, 'approve', { recipients: ['nova@bilans.rs'] });
  expect(await send([item.id])).toEqual({ data: { queued: 1 } });
  expect(await send([item.id])).toEqual({ data: { queued: 1 } });
  const { deliveries } = (await milica.call(listDeliveries)).data;
  expect(deliveries.filter(({ recipients }) => recipients[0] === 'nova@bilans.rs')).toMatchObject([
    { status: 'sent', document_count: 1 }
  ]);
  const params = { deliveryId: deliveries[0]!.id };
  expect((await milica.call(listDeliveryDocuments, { params })).data.documents).toMatchObject([
    { name: 'Putni nalog.txt' }
  ]);

  // The company's history names it from the first step to the last.
  const { links } = await milica.call(listShareLinks, { query: { q: 'Putni nalog' } });
  await milica.call(withdrawShareLink, { params: { shareLinkId: links[0]!.id } });
  const { data: log } = await milica.call(listAuditLog, { query: { search: 'Putni nalog' } });
  expect(log.map(({ action }) => action)).toEqual(['deleted', 'changed', 'changed', 'created']);
});

test('what waits follows its rule: its addresses, its time, and its rest', async () => {
  const scheduled = (schedule: object) => ({ schedule: { ...destination.schedule, ...schedule } });
  const reviewed = await saveRule({ ...scheduled({ type: 'instant' }), extra_emails: ['stara@bilans.rs'] });
  const open = await saveRule({
    ...scheduled({ type: 'instant' }),
    require_review: false,
    extra_emails: ['stara@bilans.rs']
  });
  const later = await saveRule({ ...scheduled({ type: 'instant' }), require_review: false });
  const [seen, unseen, waiting] = [
    await add(reviewed.id, 'Ugovor.txt'),
    await add(open.id, 'Račun.txt'),
    await add(later.id, 'Popis.txt')
  ];
  await act(seen.id, 'approve');
  for (const rule of [reviewed, open]) await saveRule({ ...rule, extra_emails: ['druga@bilans.rs'] });
  await saveRule({ ...later, ...scheduled({ type: 'monthly' }) });
  expect(await send([unseen.id])).toMatchObject({ code: 'DESTINATION_CHANGED' });

  // A minute later.
  for (const { id: ruleId, schedule } of [reviewed, open, later])
    startJob(db(), 'ACCOUNTANT_DELIVERY', milica, { ruleId, schedule: JSON.stringify(schedule) });
  await jobsDone();
  expect(await itemOf(seen.id)).toMatchObject({
    status: 'needs_review',
    reason: 'RECIPIENTS_CHANGED',
    recipients: ['druga@bilans.rs']
  });
  expect(await itemOf(unseen.id)).toBeUndefined();
  expect(lastMail('stara@bilans.rs')).toBe('');
  expect(lastMail('druga@bilans.rs')).toContain('Račun.txt');
  expect((await itemOf(waiting.id)).status).toBe('ready');

  await milica.call(switchDeliveryRule, {
    params: { deliveryRuleId: later.id },
    body: { is_enabled: false }
  });
  expect(await send([waiting.id])).toMatchObject({ code: 'ITEM_CHANGED' });
});

test('what a colleague has kept back stays here, and what nobody has looked through waits once somebody must', async () => {
  const rule = await saveRule({ require_review: false, extra_emails: ['pregled@bilans.rs'] });
  const [excluded, waiting] = [await add(rule.id, 'Plate.txt'), await add(rule.id, 'Izvod 12.txt')];
  await act(excluded.id, 'exclude');
  expect(await act(excluded.id, 'approve')).toMatchObject({ code: 'ITEM_CHANGED' });
  await saveRule({ ...rule, require_review: true });
  expect(await send([waiting.id])).toMatchObject({ code: 'ITEM_CHANGED' });
  expect((await itemOf(waiting.id)).status).toBe('needs_review');
});

test('nobody sends on what he can not open, in his own name or in that of a colleague', async () => {
  const nikola = await person('nikola.djukic', 'Sava');
  const drives = await milica.call(listDriveWorkspaces);
  const root = drives.find(({ is_system: isSystem }) => !isSystem)!.root_node_id!;
  const { node: folder } = await milica.call(createDriveFolder, {
    params: { nodeId: root },
    body: { name: 'Plate' }
  });
  const closed = await saveRule({ name: 'Plate', source_kind: 'drive_folder', folder_id: folder.id });
  const open = await saveRule({ name: 'Fakture', source_kind: 'business_documents' });
  const form = new FormData();
  form.set('file', new Blob(['Plate']), 'Plata direktora.txt');
  await milica.send('POST', `/drive/nodes/${folder.id}/upload`, form);

  const { companyId: id } = milica;
  const ofNikola = `company_id = :id AND user_id = (SELECT id FROM users WHERE username = 'nikola.djukic')`;
  const before = db().one<{ role_id: string }>(`SELECT role_id FROM members WHERE ${ofNikola}`, { id })!;
  const setRights = (permissions: string[], role: string | null) =>
    db().run(`UPDATE members SET permissions = :permissions, role_id = :role WHERE ${ofNikola}`, {
      ...{ id, role },
      permissions: JSON.stringify(permissions)
    });
  setRights(['settings-access'], null);
  const { data } = await nikola.call(saveDeliveryDefaults, {
    body: { ...destination, extra_emails: ['nikola@primer.rs'], apply_to_rules: true }
  });
  expect(data.kept_rules).toContain('Plate');
  expect(data.kept_rules).not.toContain('Fakture');
  const item = (await nikola.call(listDeliveryItems)).data.items.find((one) => one.rule_id === closed.id)!;
  expect(item).toMatchObject({ name: '', recipients: ['knjige@bilans.rs'] });
  const decide = (action: Decision) =>
    nikola.call(actOnDeliveryItem, { params: { deliveryItemId: item.id }, body: { action } });
  expect(await decide('approve')).toMatchObject({ code: 'FILE_HIDDEN' });
  const { rules } = (await nikola.call(getDeliveryOverview)).data;
  const seen = new Map(rules.map((rule) => [rule.id, rule]));
  expect(seen.get(closed.id)).toMatchObject({ folder_name: '', extra_emails: ['knjige@bilans.rs'] });
  expect(seen.get(open.id)).toMatchObject({ extra_emails: ['nikola@primer.rs'] });
  // Nor does a rule of his own, once its folder is closed to him.
  db().run(
    "UPDATE delivery_rules SET created_by = (SELECT id FROM users WHERE username = 'nikola.djukic') WHERE id = :id",
    { id: closed.id }
  );
  startJob(db(), 'ACCOUNTANT_DELIVERY', milica, {
    ruleId: closed.id,
    schedule: JSON.stringify(closed.schedule)
  });
  await jobsDone();
  expect(await ruleOf(closed.id)).toMatchObject({ is_enabled: false, paused_reason: 'RIGHTS_LOST' });
  setRights([], before.role_id);
});

test('an accountant who moves or leaves gets nothing before somebody has agreed, and then all of it', async () => {
  const id = companyId('Bilans');
  const { email: before } = db().one<{ email: string }>('SELECT email FROM companies WHERE id = :id', {
    id
  })!;
  const setAddress = (email: string) =>
    db().run('UPDATE companies SET email = :email WHERE id = :id', { email, id });
  const rule = await saveRule({
    ...{ source_kind: 'business_documents', doc_types: ['sales_invoice'], require_review: false },
    ...{ send_to_linked: true, extra_emails: [] }
  });
  const invoices = db().all<{ id: string; number: string }>(
    `SELECT id, invoice_number AS number FROM invoices
     WHERE company_id = :companyId AND sales_type = 'sales' AND status = 'sent' LIMIT 3`,
    { companyId: milica.companyId }
  );
  const issue = async (place: number) => {
    emit(db(), 'invoice.issued', { ...milica, invoiceId: invoices[place]!.id });
    startJob(db(), 'ACCOUNTANT_DELIVERY', milica, {
      ruleId: rule.id,
      schedule: JSON.stringify(rule.schedule)
    });
    await jobsDone();
  };
  setAddress('clan@privatno.rs');
  await issue(0);
  expect(await ruleOf(rule.id)).toMatchObject({ is_enabled: false, paused_reason: 'ADDRESS_CHANGED' });
  expect(lastMail('clan@privatno.rs')).toBe('');

  const ana = await person('ana.kovac', 'Bilans');
  const { url } = await ana.call(getAccountantInviteLink);
  await milica.call(endAccountantAccess);
  expect(await turnOn(rule.id)).toMatchObject({ code: 'RECIPIENT_REQUIRED' });
  await issue(1);
  setAddress('knjige@bilans-plus.rs');
  const params = { accountantToken: new URL(url).pathname.split('/').at(-1)! };
  await milica.call(acceptAccountantInvitation, { params });
  await turnOn(rule.id);
  await issue(2);
  const mail = lastMail('knjige@bilans-plus.rs');
  expect(invoices.filter(({ number }) => !mail.includes(number))).toEqual([]);
  setAddress(before);
});

test.each([
  ['goes on when the company takes the same accountant back', '', { is_enabled: true, paused_reason: '' }],
  [
    'waits for consent where he has moved',
    'preseljeni@bilans.rs',
    { is_enabled: false, paused_reason: 'ADDRESS_CHANGED' }
  ]
])('a rule that nobody was left to receive %s', async (_promise, movesTo, expected) => {
  const id = companyId('Bilans');
  const ana = await person('ana.kovac', 'Bilans');
  const { url } = await ana.call(getAccountantInviteLink);
  const { linked } = (await milica.call(listLinkedEmails)).data;
  const rule = await saveRule({ send_to_linked: true, extra_emails: [], require_review: false });
  const early = await add(rule.id, `Pre ${movesTo}.txt`);
  await milica.call(endAccountantAccess);
  expect(await ruleOf(rule.id)).toMatchObject({ is_enabled: false, paused_reason: 'NO_RECIPIENT' });

  if (movesTo) db().run('UPDATE companies SET email = :movesTo WHERE id = :id', { movesTo, id });
  const params = { accountantToken: new URL(url).pathname.split('/').at(-1)! };
  await milica.call(acceptAccountantInvitation, { params });
  expect(await ruleOf(rule.id)).toMatchObject(expected);
  await deliver(rule);
  expect((await itemOf(early.id))?.status).toBe(movesTo ? 'ready' : undefined);
  if (movesTo) db().run('UPDATE companies SET email = :before WHERE id = :id', { before: linked[0]!, id });
});

test('what was looked through is what goes out: a newer file is looked at again', async () => {
  const rule = await saveRule();
  const { id } = await add(rule.id, 'Popis.txt');
  const { doc_id: nodeId, revision } = await itemOf(id);
  db().run("UPDATE drive_versions SET hash = 'newer' WHERE node_id = :nodeId", { nodeId: Number(nodeId) });
  expect(await act(id, 'approve', { revision })).toMatchObject({ code: 'FILE_CHANGED' });
  expect(await itemOf(id)).toMatchObject({ status: 'needs_review', revision: 'newer' });
});

/** What the accountant gets by the link beside this name in his last mail. */
async function behindLink(recipient: string, name: string) {
  const line = lastMail(recipient)
    .split('\n')
    .find((text) => text.includes(name))!;
  const path = `/share/public/${line.split('/').at(-1)}`;
  const { pass, share } = (await stranger('POST', `${path}/unlock`, {})).body as {
    pass: string;
    share: PublicShare;
  };
  return {
    share,
    content: (await stranger('GET', `${path}/content?pass=${pass}&download=true`)).body as string
  };
}

const nodeOf = (itemId: string) =>
  db().one<{ doc_id: string }>('SELECT doc_id FROM delivery_items WHERE id = :itemId', { itemId })!.doc_id;

async function change(nodeId: string, text: string) {
  const { content_revision: revision } = await milica.call(openEditSession, { params: { nodeId } });
  const form = new FormData();
  form.set('file', new Blob([text]), 'Izmena.txt');
  form.set('expected_revision', revision);
  form.set('operation_id', text);
  await milica.send('PUT', `/drive/nodes/${nodeId}/content`, form);
}

test('the link shows what somebody has looked through, and a newer file once he has seen that, too', async () => {
  const address = 'cenovnik@bilans.rs';
  const rule = await saveRule({ extra_emails: [address] });
  const { id } = await add(rule.id, 'Cenovnik.txt');
  const approveAndSend = async (operation: string) => {
    await act(id, 'approve');
    await send([id], {}, operation);
  };
  await approveAndSend('first');
  const nodeId = nodeOf(id);
  await change(nodeId, 'nove cene');
  expect((await behindLink(address, 'Cenovnik.txt')).content).toBe('Cenovnik.txt');
  expect(await itemOf(id)).toMatchObject({ status: 'needs_review', reason: 'CHANGED' });
  await approveAndSend('second');
  expect((await behindLink(address, 'Cenovnik.txt')).content).toBe('nove cene');
  const { deliveries } = (await milica.call(listDeliveries)).data;
  expect(deliveries.filter(({ recipients }) => recipients[0] === address)).toHaveLength(1);

  // Who gets nothing any more keeps what he has.
  await saveRule({ ...rule, extra_emails: ['novi@bilans.rs'] });
  await change(nodeId, 'najnovije cene');
  await act(id, 'update_recipients');
  await approveAndSend('third');
  expect((await behindLink('novi@bilans.rs', 'Cenovnik.txt')).content).toBe('najnovije cene');
  expect((await behindLink(address, 'Cenovnik.txt')).content).toBe('nove cene');
});

test('an accountant who was dismissed keeps a file as it was, and the others see each newer one', async () => {
  const { linked } = (await milica.call(listLinkedEmails)).data;
  const [accountant, other] = [linked[0]!, 'vlasnik@primer.rs'];
  const rule = await saveRule({ send_to_linked: true, extra_emails: [other], require_review: false });
  const { id } = await add(rule.id, 'Zalihe.txt');
  await send([id]);
  const nodeId = nodeOf(id);
  const seen = async (recipient: string) => {
    const { share, content } = await behindLink(recipient, 'Zalihe.txt');
    return `${share.document_name}: ${content}`;
  };
  await change(nodeId, 'nove');
  expect(await seen(accountant)).toBe('Zalihe.txt: nove');

  const ana = await person('ana.kovac', 'Bilans');
  const { url } = await ana.call(getAccountantInviteLink);
  const { id: anaId } = db().one<{ id: string }>("SELECT id FROM users WHERE username = 'ana.kovac'")!;
  const ownLink = addLink(db(), {
    ...{ company_id: milica.companyId, node_id: Number(nodeId), name: 'Zalihe', is_handmade: 1 },
    ...{ allow_download: true, watermark: false, created_by: anaId, created_at: new Date().toISOString() }
  });
  await milica.call(endAccountantAccess);
  await milica.call(renameDriveNode, { params: { nodeId }, body: { name: 'Manjkovi.txt' } });
  await change(nodeId, 'najnovije');
  expect([await seen(accountant), await seen(other)]).toEqual([
    'Zalihe.txt: nove',
    'Manjkovi.txt: najnovije'
  ]);
  expect(listSharedFiles(db(), ownLink)).toMatchObject([{ name: 'Zalihe.txt', size: 'nove'.length }]);

  // Before, all recipients of a rule had the same link. Whoever is new there is sent nothing because it changes.
  db().run(
    `UPDATE delivered_documents SET link_id = (
       SELECT link_id FROM delivered_documents WHERE recipient = :other AND doc_id = :nodeId)
     WHERE recipient = :accountant AND doc_id = :nodeId`,
    { accountant, other, nodeId }
  );
  const changed = await saveRule({ ...rule, extra_emails: [other, 'novi@primer.rs'] });
  const changeAndSend = async (text: string) => {
    await change(nodeId, text);
    const schedule = JSON.stringify(rule.schedule);
    startJob(db(), 'ACCOUNTANT_DELIVERY', milica, { ruleId: changed.id, schedule });
    await jobsDone();
  };
  await changeAndSend('poslednje');
  expect(await seen(other)).toBe('Manjkovi.txt: poslednje');
  expect(lastMail('novi@primer.rs')).toBe('');

  // Once he is back, he gets what has become of it.
  const params = { accountantToken: new URL(url).pathname.split('/').at(-1)! };
  await milica.call(acceptAccountantInvitation, { params });
  await changeAndSend('ponovo zajedno');
  expect(await seen(accountant)).toBe('Manjkovi.txt: ponovo zajedno');
});

test('to whom a rule sends no more, he keeps its files as they were, though others still send him theirs', async () => {
  const { linked } = (await milica.call(listLinkedEmails)).data;
  const leaving = [linked[0]!, 'plate@bilans.rs'];
  const form = { send_to_linked: true, require_review: false };
  await saveRule({ ...form, extra_emails: ['plate@bilans.rs'] });
  const rule = await saveRule({ ...form, extra_emails: ['plate@bilans.rs', 'ostaje@bilans.rs'] });
  const { id } = await add(rule.id, 'Plate.txt');
  await send([id]);
  await saveRule({ ...rule, send_to_linked: false, extra_emails: ['ostaje@bilans.rs'] });
  await change(nodeOf(id), 'nove plate');
  const seen = [...leaving, 'ostaje@bilans.rs'].map((address) => behindLink(address, 'Plate.txt'));
  expect((await Promise.all(seen)).map(({ content }) => content)).toEqual([
    'Plate.txt',
    'Plate.txt',
    'nove plate'
  ]);
});

/** As when its time has come. */
async function deliver(rule: { id: string; schedule: object }) {
  startJob(db(), 'ACCOUNTANT_DELIVERY', milica, { ruleId: rule.id, schedule: JSON.stringify(rule.schedule) });
  await jobsDone();
}

test('a firm that moves gets newer files at its new address once somebody agrees, and not at the old one', async () => {
  const { linked } = (await milica.call(listLinkedEmails)).data;
  const [before, after] = [linked[0]!, 'nova-adresa@bilans.rs'];
  const rule = await saveRule({ send_to_linked: true, extra_emails: [], require_review: false });
  const { id } = await add(rule.id, 'Kasa.txt');
  await send([id]);
  const move = (email: string) =>
    db().run('UPDATE companies SET email = :email WHERE id = :id', { email, id: companyId('Bilans') });
  move(after);
  await change(nodeOf(id), 'novo stanje');
  await deliver(rule);
  expect(lastMail(after)).toBe('');
  await turnOn(rule.id);
  await deliver(rule);
  await change(nodeOf(id), 'poslednje stanje');
  const seen = [before, after].map(async (address) => (await behindLink(address, 'Kasa.txt')).content);
  expect(await Promise.all(seen)).toEqual(['Kasa.txt', 'poslednje stanje']);
  move(before);
});

test.each([
  ['newer files go out as before', false, 'Dugovi u maju'],
  ['a newer file waits for whoever looks it through', true, 'Dugovi.txt']
])('where a rule was deleted and made again, %s', async (_promise, isReviewed, shown) => {
  const address = `dugovi-${isReviewed}@bilans.rs`;
  const form = { extra_emails: [address], require_review: false };
  const rule = await saveRule(form);
  const { id } = await add(rule.id, 'Dugovi.txt');
  await send([id]);
  const nodeId = nodeOf(id);
  await milica.call(deleteDeliveryRule, { params: { deliveryRuleId: rule.id } });
  await change(nodeId, isReviewed ? 'Dugovi u junu' : 'Dugovi u maju');
  await deliver(await saveRule({ ...form, require_review: isReviewed }));
  expect((await behindLink(address, 'Dugovi.txt')).content).toBe(shown);
  const { items } = (await milica.call(listDeliveryItems, { query: { per_page: 100 } })).data;
  expect(items.filter(({ doc_id: doc }) => doc === nodeId)).toHaveLength(isReviewed ? 1 : 0);
});

test('newer files wait only for as long as somebody looks them through', async () => {
  const address = 'kalkulacije@bilans.rs';
  const rule = await saveRule({ extra_emails: [address], require_review: false });
  const { id } = await add(rule.id, 'Kalkulacije.txt');
  await send([id]);
  await saveRule({ ...rule, require_review: true });
  await change(nodeOf(id), 'nove kalkulacije');
  expect((await behindLink(address, 'Kalkulacije.txt')).content).toBe('Kalkulacije.txt');
  await act(id, 'approve');
  await send([id], {}, 'kalkulacije');
  expect((await behindLink(address, 'Kalkulacije.txt')).content).toBe('nove kalkulacije');

  // Once nobody does any more, newer ones need no review either.
  const open = await saveRule({ ...rule, version: rule.version + 1 });
  await change(nodeOf(id), 'poslednje kalkulacije');
  await deliver(open);
  expect((await behindLink(address, 'Kalkulacije.txt')).content).toBe('poslednje kalkulacije');
});

test('a delivery’s link that somebody has also sent on by hand goes on for all, and nobody is mailed again', async () => {
  const address = 'posao@bilans.rs';
  const rule = await saveRule({ extra_emails: [address], require_review: false });
  const { id } = await add(rule.id, 'Porudžbine.txt');
  await send([id]);
  const { links } = await milica.call(listShareLinks, { query: { q: 'Porudžbine' } });
  await milica.call(sendShareLink, {
    params: { shareLinkId: links[0]!.id },
    body: { recipients: [{ name: '', email: 'banka@primer.rs' }] }
  });
  const before = lastMail(address);
  await change(nodeOf(id), 'nove porudžbine');
  startJob(db(), 'ACCOUNTANT_DELIVERY', milica, { ruleId: rule.id, schedule: JSON.stringify(rule.schedule) });
  await jobsDone();
  expect(lastMail(address)).toBe(before);
  expect((await behindLink(address, 'Porudžbine.txt')).content).toBe('nove porudžbine');
});

test('a photographed receipt arrives as its picture, with number, day and sum', async () => {
  const address = 'racuni@bilans.rs';
  const rule = await saveRule({
    ...{ source_kind: 'business_documents', doc_types: ['fiscal_receipt'] },
    ...{ require_review: false, extra_emails: [address] }
  });
  const receipt = db().one<{ id: string; number: string; total: number }>(
    'SELECT id, pfr_number AS number, total_amount AS total FROM fiscal_receipts WHERE company_id = :companyId',
    { companyId: milica.companyId }
  )!;
  db().run(
    `UPDATE fiscal_receipts SET vendor_name = '', journal = '', items = '[]', picture_hash = (
       SELECT hash FROM drive_versions WHERE size > 0 LIMIT 1) WHERE id = :id`,
    { id: receipt.id }
  );
  emit(db(), 'fiscal-receipt.kept', { receiptId: receipt.id });
  startJob(db(), 'ACCOUNTANT_DELIVERY', milica, { ruleId: rule.id, schedule: JSON.stringify(rule.schedule) });
  await jobsDone();
  const { share, content } = await behindLink(address, receipt.number);
  expect(share).toMatchObject({
    mime_type: 'image/jpeg',
    fiscal_receipt: { number: receipt.number, total: receipt.total / 100 }
  });
  expect(content).not.toBe('');
});

test('a rule rests when its maker may no longer send, and nothing that comes meanwhile is lost', async () => {
  const address = 'fakture@bilans.rs';
  const rule = await saveRule({
    ...{ source_kind: 'business_documents', doc_types: ['sales_invoice'] },
    ...{ require_review: false, extra_emails: [address] }
  });
  const issue = (invoiceId: string) => emit(db(), 'invoice.issued', { ...milica, invoiceId });
  const deliver = async () => {
    const schedule = JSON.stringify(rule.schedule);
    startJob(db(), 'ACCOUNTANT_DELIVERY', milica, { ruleId: rule.id, schedule });
    await jobsDone();
  };
  const [first, second] = db().all<{ id: string }>(
    "SELECT id FROM invoices WHERE company_id = :companyId AND sales_type = 'sales' AND status = 'sent' LIMIT 2",
    { companyId: milica.companyId }
  );
  db().run(
    "UPDATE delivery_rules SET created_by = (SELECT id FROM users WHERE username = 'nikola.djukic') WHERE id = :id",
    { id: rule.id }
  );
  issue(first!.id);
  await deliver();
  expect(await ruleOf(rule.id)).toMatchObject({ is_enabled: false, paused_reason: 'RIGHTS_LOST' });
  issue(second!.id);
  await turnOn(rule.id);
  await deliver();
  const { deliveries } = (await milica.call(listDeliveries)).data;
  expect(deliveries.filter(({ recipients }) => recipients[0] === address)).toMatchObject([
    { status: 'sent', document_count: 2 }
  ]);
});

test('a rule takes files of an own folder, and rests only while that lies in the trash', async () => {
  const ofOthers = db().one<{ id: number }>(
    `SELECT id FROM drive_nodes WHERE share_id IS NOT NULL AND workspace_id IN (
       SELECT id FROM drive_workspaces WHERE company_id = :companyId)`,
    { companyId: milica.companyId }
  )!;
  const refused = { ...ruleForm, source_kind: 'drive_folder' as const, folder_id: String(ofOthers.id) };
  expect(await milica.call(saveDeliveryRule, { body: refused })).toMatchObject({ code: 'FOLDER_NOT_OWN' });

  const drives = await milica.call(listDriveWorkspaces);
  const root = drives.find(({ is_system: isSystem }) => !isSystem)!.root_node_id!;
  const { node } = await milica.call(createDriveFolder, {
    params: { nodeId: root },
    body: { name: 'Za knjige' }
  });
  const { id } = await saveRule({ source_kind: 'drive_folder', folder_id: node.id });
  const { id: waiting } = await saveRule({ source_kind: 'drive_folder', folder_id: node.id });
  db().run("UPDATE delivery_rules SET is_enabled = 0, paused_reason = 'RIGHTS_LOST' WHERE id = :waiting", {
    waiting
  });
  await milica.call(deleteDriveNodes, { body: { node_ids: [node.id] } });
  expect(await ruleOf(id)).toMatchObject({ is_enabled: false, paused_reason: 'FOLDER_TRASHED' });
  expect(await turnOn(id)).toMatchObject({ code: 'IN_TRASH' });
  await milica.call(restoreDriveNodes, { body: { node_ids: [node.id] } });
  expect(await ruleOf(id)).toMatchObject({ is_enabled: true, paused_reason: '' });
  expect(await ruleOf(waiting)).toMatchObject({ is_enabled: false, paused_reason: 'RIGHTS_LOST' });
});

test('an attachment reaches the accountant though it was filed before, until its inbox is gone', async () => {
  const file = db().one<{ id: string; filename: string; message: string; inbox: string; sender: string }>(
    `SELECT email_attachments.id, filename, message_id AS message, inbox_id AS inbox, from_email AS sender
     FROM email_attachments JOIN email_messages ON email_messages.id = message_id
     WHERE filename LIKE 'Faktura ŠT-131%' AND inbox_id IN (SELECT id FROM email_inboxes WHERE company_id = :companyId)`,
    { companyId: milica.companyId }
  )!;
  const rule = await saveRule({ source_kind: 'email', is_enabled: false });
  expect(await turnOn(rule.id)).toMatchObject({ code: 'INBOX_REQUIRED' });
  const { data: preview } = await milica.call(saveDeliverySource, {
    body: {
      ...{ name: 'Prevoz', inbox_id: file.inbox, example_message_id: file.message, sender: file.sender },
      ...{ subject_contains: 'faktura', delivery_rule_id: rule.id, require_review: true },
      attachment_patterns: [{ filename_contains: 'Faktura', extension: 'pdf' }]
    }
  });
  expect(preview).toMatchObject({ example_matches: true, attachment_count: 1 });
  await turnOn(rule.id);
  const place = { context_type: 'email_inbox' as const, context_id: file.inbox };
  expect((await milica.call(listContextAutomations, { query: place })).automations).toContainEqual(
    expect.objectContaining({ engine: 'accountant_delivery', id: rule.id })
  );
  const { id: nodeId } = db().one<{ id: number }>(
    `SELECT id FROM drive_nodes WHERE is_file = 1 AND origin_id IS NULL AND workspace_id IN (
       SELECT id FROM drive_workspaces WHERE company_id = :companyId AND is_system = 0)`,
    { companyId: milica.companyId }
  )!;
  db().run('UPDATE email_attachments SET saved_node_id = :nodeId WHERE id = :id', { nodeId, id: file.id });
  // Nobody answers for the rule when the mail comes, so that waits for somebody who does.
  db().run('UPDATE delivery_rules SET created_by = NULL WHERE id = :id', { id: rule.id });
  emit(db(), 'email.arrived', { inboxId: file.inbox, messageId: file.message });
  await jobsDone();
  expect(await ruleOf(rule.id)).toMatchObject({ paused_reason: 'MAKER_LEFT' });
  await turnOn(rule.id);
  db().run("UPDATE jobs SET start_at = created_at WHERE type = 'ACCOUNTANT_MAIL'");
  emit(db(), 'email.arrived', { inboxId: file.inbox, messageId: 'another' });
  await jobsDone();
  const { items } = (await milica.call(listDeliveryItems, { query: { per_page: 100 } })).data;
  expect(items.filter(({ rule_id: id }) => id === rule.id)).toMatchObject([
    { name: file.filename, doc_id: String(nodeId) }
  ]);

  // Whoever changes which mail it takes may be called away before he switches it on again.
  const { recipients: _recipients, paused_reason: _reason, ...known } = (await ruleOf(rule.id))!;
  await milica.call(saveDeliveryRule, { body: { ...known, is_enabled: false } });
  expect(await ruleOf(rule.id)).toMatchObject({ is_enabled: false, paused_reason: 'BEING_CHANGED' });

  await milica.call(deleteEmailInbox, { params: { inboxId: file.inbox } });
  expect(await ruleOf(rule.id)).toMatchObject({ is_enabled: false, paused_reason: 'INBOX_DELETED' });
});

/** As after the pause that a busy server has asked for. */
async function tryAgain(recipient: string) {
  const { id } = db().one<{ id: string }>('SELECT id FROM deliveries WHERE recipient = :recipient', {
    recipient
  })!;
  startJob(db(), 'RULE_LETTER', milica, { kind: 'delivery', id, since: new Date().toISOString() });
  await jobsDone();
  return id;
}

test('what is kept back while a server is busy never arrives there', async () => {
  const rule = await saveRule({ require_review: false, extra_emails: ['busy@a.rs', 'refused@a.rs'] });
  const item = await add(rule.id, 'Otkaz.txt');
  await send([item.id]);
  await act(item.id, 'exclude');
  const id = await tryAgain('busy@a.rs');
  expect(db().one('SELECT status, reason FROM deliveries WHERE id = :id', { id })).toEqual({
    status: 'failed',
    reason: 'withdrawn'
  });

  const open = await saveRule({ require_review: false, extra_emails: ['busy@b.rs'] });
  const other = await add(open.id, 'Opozvano.txt');
  await send([other.id]);
  const { links } = await milica.call(listShareLinks, { query: { node_id: nodeOf(other.id) } });
  await milica.call(withdrawShareLink, { params: { shareLinkId: links[0]!.id } });
  await tryAgain('busy@b.rs');
  expect(await itemOf(other.id)).toMatchObject({ status: 'failed', reason: 'LINKS_WITHDRAWN' });
});

test('an accountant who leaves while his server is busy gets nothing', async () => {
  const rule = await saveRule({ require_review: false, extra_emails: ['busy@stara-kancelarija.rs'] });
  const item = await add(rule.id, 'Ugovor o radu.txt');
  await send([item.id]);
  await saveRule({ ...rule, extra_emails: ['nova@kancelarija.rs'] });
  const id = await tryAgain('busy@stara-kancelarija.rs');
  expect(await itemOf(item.id)).toMatchObject({ status: 'failed', reason: 'RECIPIENTS_CHANGED' });
  const { deliveries } = (await milica.call(listDeliveries)).data;
  expect(deliveries.find((delivery) => delivery.id === id)).toMatchObject({
    status: 'failed',
    next_attempt_at: null
  });
  expect(db().one("SELECT 1 FROM notifications WHERE subtitle = 'busy@stara-kancelarija.rs'")).toBeDefined();
});

test('an unknown outcome waits for a person, and a refusal can be sent again', async () => {
  const rule = await saveRule({
    require_review: false,
    extra_emails: ['silent@bilans.rs', 'refused@bilans.rs']
  });
  const item = await add(rule.id, 'Izvod.txt');
  expect(await send([item.id])).toEqual({ data: { queued: 0 } });
  await jobsDone();
  const { deliveries } = (await milica.call(listDeliveries)).data;
  const to = (address: string) => deliveries.find(({ recipients }) => recipients[0] === address)!;
  expect(to('refused@bilans.rs').status).toBe('failed');
  expect(await itemOf(item.id)).toMatchObject({ status: 'failed', reason: 'MAIL_REFUSED' });
  await act(item.id, 'retry');
  await send([item.id], {}, 'once more');
  // What nobody has got leaves no link behind.
  const { links } = await milica.call(listShareLinks, { query: { node_id: nodeOf(item.id) } });
  expect(links).toHaveLength(1);
  const silent = to('silent@bilans.rs');
  expect(silent.status).toBe('ambiguous');
  const settle = (arrived: boolean, operation_id: string, { sent_at } = silent) =>
    milica.call(settleDelivery, {
      params: { deliveryId: silent.id },
      body: { arrived, sent_at, operation_id }
    });
  // Of mails from long ago nobody knows the links.
  db().run("UPDATE deliveries SET documents = json_remove(documents, '$[0].link_id') WHERE id = :id", {
    id: silent.id
  });
  const { data: again } = await settle(false, 'first reviewer');
  expect(again.status).toBe('ambiguous');
  expect(await settle(false, 'second reviewer')).toMatchObject({ code: 'ITEM_CHANGED' });
  expect((await settle(true, 'seen', again)).data.status).toBe('sent');
});

test('the accountant sees all her clients with the rights that they gave, and nobody else does', async () => {
  const ana = await person('ana.kovac', 'Bilans');
  const { clients } = await ana.call(getAccountantPortfolio);
  expect(clients.map(({ name }) => name)).toContain('Sava Oprema d.o.o.');
  expect(await milica.call(getAccountantPortfolio)).toMatchObject({ code: 'FORBIDDEN' });
  const invoices = await ana.call(searchClientInvoices, { query: { sales_type: 'sales', per_page: 5 } });
  expect(invoices.data).toHaveLength(5);
  expect(invoices.total_items).toBe(invoices.owner_companies.reduce((sum, { count }) => sum + count, 0));
  const found = await ana.call(searchClientDocuments, { query: { q: 'ugovor' } });
  expect(
    found.results.every(({ company_name: name }) => clients.some((client) => client.name === name))
  ).toBe(true);

  const { url } = await ana.call(getAccountantInviteLink);
  const accountantToken = new URL(url).pathname.split('/').at(-1)!;
  // The page's address would be taken for a file's.
  expect(accountantToken).not.toContain('.');
  const triglav = await person('milica.saric', 'Triglav');
  expect((await triglav.call(listLinkedEmails)).data.firm_name).toBe('');
  const forged = { params: { accountantToken: `${companyId('Bilans')}~x` } };
  expect(await triglav.call(acceptAccountantInvitation, forged)).toMatchObject({ code: 'NOT_FOUND' });
  await triglav.call(acceptAccountantInvitation, { params: { accountantToken } });
  expect((await triglav.call(listLinkedEmails)).data.firm_name).toMatch(/^Bilans/);
  expect((await triglav.call(getDeliveryOverview)).data.rules).toEqual([]);
  await triglav.call(endAccountantAccess);
  const { data: log } = await triglav.call(listAuditLog, { query: { per_page: 2 } });
  expect(log.map(({ subject }) => subject)).toEqual(Array(2).fill('Bilans Plus, knjigovodstvo'));
});
