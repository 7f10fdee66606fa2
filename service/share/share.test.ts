import sharp from 'sharp';
import { expect, test } from 'vitest';
import { uploadCompanyLogo } from '#contract/company-settings.ts';
import type { DriveNode } from '#contract/drive.ts';
import {
  createDriveFolder,
  deleteDriveNode,
  fullMask,
  getDriveBreadcrumb,
  getDriveNode,
  listDriveChildren,
  listDriveWorkspaces,
  renameDriveNode,
  restoreDriveNode
} from '#contract/drive.ts';
import {
  addDriveGrant,
  listFolderActivity,
  removeDriveGrant,
  seeFolderActivity
} from '#contract/drive-access.ts';
import { deleteDriveNodes, moveDriveNodes, restoreDriveNodes } from '#contract/drive-batches.ts';
import { uploadDriveFile } from '#contract/drive-files.ts';
import { searchDrive } from '#contract/drive-search.ts';
import { fillPath } from '#contract/endpoint.ts';
import { endWaysIn, listWaysIn } from '#contract/people.ts';
import {
  createShareLink,
  listShareLinks,
  sendShareLink,
  withdrawShareLink,
  type ShareLink
} from '#contract/share.ts';
import {
  changeFolderShare,
  detachMount,
  listFolderShares,
  mountSharedFolder,
  shareFolder,
  suggestFolderRecipients,
  withdrawFolderShare
} from '#contract/share-folders.ts';
import {
  announceReceivedShares,
  createReceivedRule,
  getReceivedSummary,
  listReceivedRules,
  listReceivedShares,
  saveReceivedShare,
  updateReceivedRule
} from '#contract/share-received.ts';
import { useService } from '../core/service.double.ts';

const running = useService();
type Person = Awaited<ReturnType<typeof running.person>>;
type Answered = { status: number; body: { code?: string; node: DriveNode } };

const milica = () => running.person('milica.saric', 'Sava');
const nikola = () => running.person('nikola.djukic', 'Sava');
const jelena = () => running.person('vrsac.prodaja', 'Vršac');
const jelenasAddress = 'kancelarija@vrsacmetal.rs';

async function rootOf({ call }: Person) {
  const drives = await call(listDriveWorkspaces);
  return drives.find((drive) => drive.name === 'Disk firme')!;
}

const upload = ({ send }: Person, nodeId: string, name: string, text = name) => {
  const form = new FormData();
  form.set('file', new Blob([text]), name);
  return send('POST', fillPath(uploadDriveFile.path, { nodeId }), form) as Promise<Answered>;
};
const makeFile = async (person: Person, name: string, text?: string) =>
  (await upload(person, (await rootOf(person)).root_node_id, name, text)).body.node;

const plainLink = { allow_download: true, watermark: false, expires_in: 7 };
const makeLink = async (person: Person, nodeId: string, more: object = {}) =>
  person.call(createShareLink, { body: { node_id: nodeId, ...plainLink, ...more } });

type Public = {
  status: number;
  headers: Headers;
  body: { code?: string; pass: string; share: { document_name: string } | null };
};
const publicPath = ({ url }: ShareLink) => `/share/public/${url.split('/').at(-1)}`;
const open = (link: ShareLink, password?: string, pass?: string) =>
  running.stranger('POST', `${publicPath(link)}/unlock`, { password, pass }) as unknown as Promise<Public>;
const look = (link: ShareLink, query = '') =>
  running.stranger('GET', `${publicPath(link)}${query}`) as unknown as Promise<Public>;

// ---- Links

test('a link with a password tells nothing before it, and ends the guessing', async () => {
  const owner = await milica();
  const file = await makeFile(owner, 'Tajni plan.txt');
  const link = await makeLink(owner, file.id, { password: 'tišina', message: 'Samo za vas' });
  expect(JSON.stringify(link)).not.toContain('tišina');
  expect((await look(link)).body).toEqual({ has_password: true, share: null });
  expect(await open(link)).toMatchObject({ status: 403, body: { code: 'PASSWORD_REQUIRED' } });

  const { body } = await open(link, 'tišina');
  expect(body.share).toMatchObject({
    document_name: 'Tajni plan.txt',
    message: 'Samo za vas',
    preview: 'unsupported'
  });
  const download = await look(link, `/content?pass=${body.pass}&download=true`);
  expect([download.body, download.status]).toEqual(['Tajni plan.txt', 200]);
  expect((await look(link, `/content?pass=wrong&download=true`)).body.code).toBe('PASS_REQUIRED');

  const tries = await Promise.all(Array.from({ length: 12 }, (_, number) => open(link, `pokušaj ${number}`)));
  expect(tries.filter(({ status }) => status === 403)).toHaveLength(8);
  expect(await open(link, 'tišina')).toMatchObject({ status: 429, body: { code: 'TOO_MANY_TRIES' } });
});

test('a link opens as often and as long as its sender wants', async () => {
  const owner = await milica();
  const file = await makeFile(owner, 'Ponuda.txt');
  const once = await makeLink(owner, file.id, { max_views: 1, allow_download: false });
  const { pass } = (await open(once, undefined, 'own-pass'.repeat(4))).body;
  expect((await open(once)).body.code).toBe('SHARE_USED_UP');
  // The answer got lost on its way.
  expect((await open(once, undefined, pass)).body.share).toMatchObject({ document_name: 'Ponuda.txt' });
  // Whoever has opened it may reload the page, but not keep the file.
  expect((await look(once, `?pass=${pass}`)).body.share).toMatchObject({ document_name: 'Ponuda.txt' });
  expect((await look(once, `/content?pass=${pass}&download=true`)).body.code).toBe('DOWNLOAD_FORBIDDEN');

  const link = await makeLink(owner, file.id);
  // A visitor may bring the same pass to another link, which it doesn’t open by itself.
  expect((await look(link, `/content?pass=${pass}`)).body.code).toBe('PASS_REQUIRED');
  expect((await open(link, undefined, pass)).body.share).toMatchObject({ document_name: 'Ponuda.txt' });
  await owner.call(deleteDriveNode, { params: { nodeId: file.id } });
  expect((await open(link)).body.code).toBe('SHARE_EMPTY');
  // Browsers keep what is gone, unless they are told that it may come back.
  expect((await look(link)).headers.get('cache-control')).toBe('no-store');
  const setDisabled = (at: string | null) =>
    running.db().run('UPDATE companies SET disabled_at = :at WHERE id = :id', { at, id: owner.companyId });
  setDisabled('2027-01-01');
  expect((await open(link)).body.code).toBe('SHARE_RESTS');
  setDisabled(null);
  await owner.call(restoreDriveNode, { params: { nodeId: file.id } });
  expect((await open(link)).status).toBe(200);
  running
    .db()
    .run("UPDATE share_links SET expires_at = '2020-01-01T00:00:00.000Z' WHERE id = :id", { id: link.id });
  expect((await open(link)).body.code).toBe('SHARE_EXPIRED');

  const withdrawn = await makeLink(owner, file.id);
  await owner.call(withdrawShareLink, { params: { shareLinkId: withdrawn.id } });
  expect((await open(withdrawn)).body.code).toBe('SHARE_NOT_FOUND');
});

test('only who may share a file makes links to it', async () => {
  const owner = await milica();
  const file = await makeFile(owner, 'Interno.txt');
  expect(await makeLink(await nikola(), file.id)).toMatchObject({ code: 'FORBIDDEN' });
  expect(await makeLink(await jelena(), file.id)).toMatchObject({ code: 'NOT_FOUND' });
  expect(await makeLink(owner, file.id, { watermark: true })).toMatchObject({
    code: 'WATERMARK_UNSUPPORTED'
  });
});

test('links are found by what their document is called, a page at a time, and not by colleagues', async () => {
  const owner = await milica();
  const file = await makeFile(owner, 'Čekovi za žirante.txt');
  const first = await makeLink(owner, file.id, { name: 'Za banku' });
  await makeLink(owner, file.id);
  expect(
    await owner.call(listShareLinks, { query: { q: 'cekovi za zir', limit: 1, page: 2 } })
  ).toMatchObject({
    total: 2,
    links: [{ id: first.id }]
  });
  const { total } = await (await nikola()).call(listShareLinks, { query: { q: 'cekovi' } });
  expect(total).toBe(0);
});

test('whoever may no longer open a file learns no new name of it, and sends its link to nobody', async () => {
  const [owner, maker] = [await milica(), await nikola()];
  const file = await makeFile(owner, 'Plan.txt');
  const { id: shareLinkId } = await makeLink(owner, file.id);
  const { id } = running.db().one<{ id: string }>("SELECT id FROM users WHERE username = 'nikola.djukic'")!;
  running.db().update('share_links', shareLinkId, { created_by: id });
  await owner.call(renameDriveNode, { params: { nodeId: file.id }, body: { name: 'Otpuštanja.txt' } });
  const { role_id: role } = running
    .db()
    .one<{ role_id: string }>('SELECT role_id FROM members WHERE user_id = :id', { id })!;
  const setRole = (role_id: string | null) =>
    running.db().run('UPDATE members SET role_id = :role_id WHERE user_id = :id', { id, role_id });

  setRole(null);
  const find = (q: string) => maker.call(listShareLinks, { query: { q } });
  expect(await find('plan')).toMatchObject({ links: [{ document_name: 'Plan.txt' }] });
  expect((await find('otpuštanja')).total).toBe(0);
  const body = { recipients: [{ name: '', email: 'novi@primer.rs' }] };
  expect(await maker.call(sendShareLink, { params: { shareLinkId }, body })).toMatchObject({
    code: 'FORBIDDEN'
  });
  setRole(role);
});

test('whoever takes a right away finds the links by which its holder would read on, and only these', async () => {
  const [owner, maker] = [await milica(), await nikola()];
  // Which his role doesn't open.
  const closed = (await owner.call(listDriveWorkspaces)).find(({ name }) => name === 'Uprava')!;
  const { node: folder } = await owner.call(createDriveFolder, {
    params: { nodeId: closed.root_node_id! },
    body: { name: 'Plate' }
  });
  const { body } = await upload(owner, folder.id, 'Januar.txt');
  const { id: user_id } = running
    .db()
    .one<{ id: string }>("SELECT id FROM users WHERE username = 'nikola.djukic'")!;
  const { id: grantId } = await owner.call(addDriveGrant, {
    params: { nodeId: folder.id },
    body: { user_id, allow_mask: fullMask, applies_to_children: true }
  });
  const [own, others] = [await makeLink(maker, body.node.id), await makeLink(owner, body.node.id)];
  const losing = { node_id: folder.id, user_id };
  const count = async () => (await owner.call(listWaysIn, { query: losing })).links;
  expect(await count()).toBe(0);
  await owner.call(removeDriveGrant, { params: { nodeId: folder.id, grantId } });
  expect(await count()).toBe(1);
  await owner.call(endWaysIn, { body: { ...losing, ends_links: true } });
  expect([(await open(own)).status, (await open(others)).status]).toEqual([404, 200]);
});

test('whoever mails a link hears whom it has reached, and only these count', async () => {
  const owner = await milica();
  const { results } = await owner.call(searchDrive, { query: { q: 'isporuci oplenac' } });
  const recipients = ['kupac', 'refused', 'silent'].map((name) => ({ name, email: `${name}@primer.rs` }));
  const link = await makeLink(owner, results[0]!.id, { recipients });
  expect(link.recipients.map(({ email_status: status }) => status)).toEqual(['sent', 'failed', 'unknown']);
  expect(link.deliveries).toBe(1);
  const again = { params: { shareLinkId: link.id }, body: { recipients: recipients.slice(0, 1) } };
  expect(await owner.call(sendShareLink, again)).toMatchObject({ deliveries: 2 });
});

test('a marked document never leaves without its mark', async () => {
  const owner = await milica();
  const { results } = await owner.call(searchDrive, { query: { q: 'isporuci oplenac' } });
  const link = await makeLink(owner, results[0]!.id, { watermark: true });
  const { pass } = (await open(link)).body;
  const [marked, again] = await Promise.all([1, 2].map(() => look(link, `/content?pass=${pass}`)));
  expect(marked).toMatchObject({ status: 200, body: again!.body });
  const plain = await owner.send('GET', `/drive/nodes/${results[0]!.id}/download`);
  expect(marked!.body).toMatch(/^%PDF/);
  expect(marked!.body).not.toBe(plain.body);
  const made = running.db().all('SELECT marked FROM share_marked_files');
  expect(made).toHaveLength(1);
});

// ---- Folders between companies

async function shareWithJelena(name: string, mask: number) {
  const [owner, guest] = [await milica(), await jelena()];
  const { node: folder } = await owner.call(createDriveFolder, {
    params: { nodeId: (await rootOf(owner)).root_node_id },
    body: { name }
  });
  const share = await owner.call(shareFolder, {
    body: { node_id: folder.id, email: jelenasAddress, allow_mask: mask }
  });
  const params = { folderShareId: share.share_id };
  const { node: mount } = await guest.call(mountSharedFolder, {
    params,
    body: { company_id: guest.companyId }
  });
  return { owner, guest, folder, mount, params };
}

test('a guest company works in the folder itself, and nowhere else', async () => {
  const { owner, guest, folder, mount } = await shareWithJelena('Zajednička montaža', 3);
  expect(mount).toMatchObject({
    is_shared_mount: true,
    source_node_id: folder.id,
    source_workspace: { is_system: false },
    source_company: { name: 'Sava Oprema d.o.o.' }
  });
  const { node: file } = (await upload(guest, folder.id, 'Od gosta.txt')).body;
  expect(file).toMatchObject({
    allow_mask: 3,
    workspace: { is_system: false },
    is_external_read_only: false
  });
  const inside = await owner.call(listDriveChildren, { params: { nodeId: folder.id } });
  expect(inside.map((node) => node.created_by_name)).toEqual(['Jelena Marić']);
  expect(await guest.call(listDriveChildren, { params: { nodeId: mount.id } })).toMatchObject([
    { id: file.id }
  ]);
  expect(await guest.call(searchDrive, { query: { q: 'gosta' } })).toMatchObject({
    results: [{ id: file.id, access_scope: 'shared' }]
  });
  expect(await guest.call(searchDrive, { query: { q: 'zajednička montaža' } })).toMatchObject({
    results: [{ id: mount.id }],
    total: 1
  });

  const params = { nodeId: folder.id };
  expect(await guest.call(renameDriveNode, { params, body: { name: 'Moje' } })).toMatchObject({
    code: 'SHARED_FOLDER'
  });
  const body = { name: 'Montaža sa Savom' };
  await guest.call(renameDriveNode, { params: { nodeId: mount.id }, body });
  expect(await guest.call(getDriveBreadcrumb, { params })).toEqual([{ id: folder.id, ...body }]);
  expect(await guest.call(deleteDriveNode, { params })).toMatchObject({ code: 'FORBIDDEN' });
  expect(await makeLink(guest, file.id)).toMatchObject({ code: 'FORBIDDEN' });
  expect(
    await guest.call(shareFolder, {
      body: { node_id: folder.id, email: 'ana.kovac@bilansplus.rs', allow_mask: 1 }
    })
  ).toMatchObject({ code: 'SHARED_FOLDER' });
  expect(await guest.call(getDriveNode, { params: { nodeId: folder.parent_id! } })).toMatchObject({
    code: 'NOT_FOUND'
  });
});

test('each company sees what the other has changed in the shared folder, until it has looked', async () => {
  const { owner, guest, folder } = await shareWithJelena('Novosti', 3);
  const { node: file } = (await upload(guest, folder.id, 'Novo.txt')).body;
  const query = { root_node_id: folder.id };
  const seenBy = async (person: Person) => {
    const { entries, new_node_ids: marks } = await person.call(listFolderActivity, { query });
    return { ...entries[0], isMarked: marks.includes(file.id) };
  };
  const entry = { node_id: file.id, action: 'uploaded', actor_name: 'Jelena Marić' };
  expect(await seenBy(guest)).toMatchObject({
    ...entry,
    is_own_change: true,
    is_new: false,
    isMarked: false
  });
  expect(await seenBy(owner)).toMatchObject({ ...entry, is_own_change: false, is_new: true, isMarked: true });
  await owner.call(seeFolderActivity, { body: { node_id: file.id } });
  expect(await seenBy(owner)).toMatchObject({ is_new: false, isMarked: false });
});

test('what is cut into the other company is a copy there, and lies in its own trash', async () => {
  const { owner, guest, folder } = await shareWithJelena('Predaja', 7);
  const { root_node_id: root } = await rootOf(guest);
  const around = await guest.call(createDriveFolder, {
    params: { nodeId: root },
    body: { name: 'Iz Vršca' }
  });
  const file = (await upload(guest, around.node.id, 'U njoj.txt')).body.node;
  // What lies in a chosen folder goes with it, even if it was chosen, too.
  expect(
    await guest.call(moveDriveNodes, {
      body: { node_ids: [file.id, around.node.id], new_parent_id: folder.id }
    })
  ).toEqual({
    moved: 1,
    copied: 1,
    errors: []
  });
  expect(await owner.call(listDriveChildren, { params: { nodeId: folder.id } })).toMatchObject([
    { name: 'Iz Vršca' }
  ]);
  const params = { nodeId: around.node.id };
  expect((await guest.call(getDriveNode, { params })).node.deleted_at).not.toBeNull();
});

test('a folder does not go into a shared one that has its place in it', async () => {
  const { guest, folder, mount } = await shareWithJelena('U saradnji', 7);
  const { node: around } = await guest.call(createDriveFolder, {
    params: { nodeId: mount.parent_id! },
    body: { name: 'Saradnja' }
  });
  await guest.call(moveDriveNodes, { body: { node_ids: [mount.id], new_parent_id: around.id } });
  const body = { node_ids: [around.id], new_parent_id: folder.id };
  expect(await guest.call(moveDriveNodes, { body })).toMatchObject({ errors: [{ code: 'INTO_ITSELF' }] });
  const { folder: another } = await shareWithJelena('U drugoj saradnji', 7);
  expect(await guest.call(moveDriveNodes, { body: { ...body, new_parent_id: another.id } })).toMatchObject({
    errors: [{ code: 'SHARED_MOUNT' }]
  });
});

test('what is sent to an address waits for nobody who has only registered with it', async () => {
  const db = running.db();
  const owner = await milica();
  const companyId = running.companyId('Triglav');
  const email = 'direktor@kupac.rs';
  const password = 'velmora2026';
  const account = { first_name: 'Lazar', last_name: 'Lažni', email, username: 'lazni', password };
  await running.stranger('POST', '/user/register', { ...account, terms_accepted: true });
  const { id: user_id } = db.one<{ id: string }>("SELECT id FROM users WHERE username = 'lazni'")!;
  const member = {
    id: user_id,
    user_id,
    company_id: companyId,
    permissions: '["*"]',
    created_at: '2027-01-01'
  };
  db.insert('members', member);

  const { node: folder } = await owner.call(createDriveFolder, {
    params: { nodeId: (await rootOf(owner)).root_node_id },
    body: { name: 'Za direktora' }
  });
  const offer = () => owner.call(shareFolder, { body: { node_id: folder.id, email, allow_mask: 1 } });
  const file = await makeFile(owner, 'Ugovor za direktora.txt');
  const send = async () => {
    await makeLink(owner, file.id, { recipients: [{ name: '', email }] });
    return db.all("SELECT id FROM received_shares WHERE name LIKE 'Ugovor za direktora%'").length;
  };
  expect(await send()).toBe(0);
  expect(await offer()).toMatchObject({ code: 'RECIPIENT_UNKNOWN' });

  await running.stranger('POST', '/user/password-links', { login: email });
  const [, token] = /token=([\w-]+)/.exec(running.lastMail(email)) ?? [];
  await running.stranger('POST', `/user/password-links/${token}`, { user_id, password });
  expect(await send()).toBe(1);
  expect(await offer()).toMatchObject({ target_company: { id: companyId } });

  // In a disabled company he would find nothing.
  const other = running.companyId('Lipov gaj');
  db.insert('members', { ...member, id: 'other', company_id: other, created_at: '2027-01-02' });
  const setDisabled = (at: string | null) =>
    db.run('UPDATE companies SET disabled_at = :at WHERE id = :companyId', { at, companyId });
  setDisabled('2027-01-02');
  expect(await offer()).toMatchObject({ target_company: { id: other } });
  setDisabled(null);
});

test('a folder is proposed to the accountant by an address that can receive it', async () => {
  const owner = await milica();
  const { node } = await owner.call(createDriveFolder, {
    params: { nodeId: (await rootOf(owner)).root_node_id },
    body: { name: 'Za knjigovođu' }
  });
  const [accountant] = await owner.call(suggestFolderRecipients, { query: { node_id: node.id } });
  expect(accountant).toMatchObject({ name: 'Ana Kovač', held_mask: 7 });
  expect(
    await owner.call(shareFolder, { body: { node_id: node.id, email: accountant!.email, allow_mask: 1 } })
  ).toMatchObject({ target_company: { name: accountant!.company } });
});

test('an offered folder is neither seen nor placed by a colleague of its recipient', async () => {
  const [owner, recipient] = [await milica(), await jelena()];
  const colleague = await running.person('vrsac.nabavka', 'Vršac');
  const { node: folder } = await owner.call(createDriveFolder, {
    params: { nodeId: (await rootOf(owner)).root_node_id },
    body: { name: 'Ponuda za prodaju' }
  });
  const { share_id: folderShareId } = await owner.call(shareFolder, {
    body: { node_id: folder.id, email: jelenasAddress, allow_mask: 3 }
  });
  const isSeenBy = async ({ call }: Person) =>
    (await call(listFolderShares, { query: { direction: 'offered' } })).some(
      (share) => share.share_id === folderShareId
    );
  const place = ({ call, companyId }: Person) =>
    call(mountSharedFolder, { params: { folderShareId }, body: { company_id: companyId } });

  expect(await Promise.all([recipient, colleague].map(isSeenBy))).toEqual([true, false]);
  expect(await place(colleague)).toMatchObject({ code: 'NOT_FOUND' });
  expect(await place(recipient)).toMatchObject({ share: { mounted: true } });
});

test('companies part again without losing a file', async () => {
  const { owner, guest, folder, mount, params } = await shareWithJelena('Rastanak', 3);
  const { node: file } = (await upload(guest, folder.id, 'Ostaje.txt')).body;

  await owner.call(changeFolderShare, { params, body: { allow_mask: 1 } });
  expect((await upload(guest, folder.id, 'Kasno.txt')).status).toBe(403);
  expect(await guest.call(getDriveNode, { params: { nodeId: file.id } })).toMatchObject({
    node: { is_external_read_only: true }
  });
  await owner.call(deleteDriveNode, { params: { nodeId: folder.id } });
  expect(await guest.call(getDriveNode, { params: { nodeId: file.id } })).toMatchObject({
    code: 'NOT_FOUND'
  });
  const isInGuestsDrive = async () =>
    (await guest.call(listDriveChildren, { params: { nodeId: mount.parent_id! } })).some(
      ({ id }) => id === mount.id
    );
  expect(await isInGuestsDrive()).toBe(false);
  await owner.call(restoreDriveNode, { params: { nodeId: folder.id } });
  expect(await isInGuestsDrive()).toBe(true);

  await guest.call(detachMount, { params: { mountId: mount.id } });
  const offers = await guest.call(listFolderShares, { query: { direction: 'offered' } });
  expect(offers.find((offer) => offer.source_node_id === folder.id)).toMatchObject({
    mounted: false,
    mount: null
  });
  await owner.call(withdrawFolderShare, { params });
  expect(await guest.call(getDriveNode, { params: { nodeId: file.id } })).toMatchObject({
    code: 'NOT_FOUND'
  });
  expect((await owner.call(getDriveNode, { params: { nodeId: file.id } })).node.name).toBe('Ostaje.txt');
});

test('a company shows its logo to those it deals with', async () => {
  const { owner, guest, folder } = await shareWithJelena('Sa logotipom', 1);
  const logoShown = async () =>
    (await guest.call(listFolderShares, { query: { direction: 'offered' } })).find(
      (share) => share.source_node_id === folder.id
    )!.source_company.logo_url;
  expect(await logoShown()).toBe('');

  const picture = sharp({ create: { width: 300, height: 200, channels: 3, background: '#246' } });
  const form = new FormData();
  form.set('file', new Blob([new Uint8Array(await picture.png().toBuffer())]), 'logo.png');
  await owner.send('POST', uploadCompanyLogo.path, form);
  // A picture in a page is asked for without the caller's rights.
  const answer = await fetch(running.address() + (await logoShown()));
  expect(await sharp(await answer.arrayBuffer()).metadata()).toMatchObject({ format: 'png', width: 96 });
});

// ---- Received documents

test('a mailed document arrives at the other company, is announced once and files itself', async () => {
  const [owner, guest] = [await milica(), await jelena()];
  const { id: drive, root_node_id: folder } = await rootOf(guest);
  const rule = {
    name: 'Iz Save',
    shared_by_id: null,
    company_id: guest.companyId,
    workspace_id: drive,
    parent_node_id: folder,
    is_active: true
  };
  expect(await guest.call(createReceivedRule, { body: { ...rule, source_company_id: null } })).toMatchObject({
    code: 'RULE_CONDITION_REQUIRED'
  });
  const elsewhere = {
    ...rule,
    source_company_id: owner.companyId,
    parent_node_id: (await rootOf(owner)).root_node_id
  };
  expect(await guest.call(createReceivedRule, { body: elsewhere })).toMatchObject({ code: 'NOT_FOUND' });
  const { id } = await guest.call(createReceivedRule, {
    body: { ...rule, source_company_id: owner.companyId }
  });
  // Rules of earlier versions may lack a condition. They are shown, but take no document.
  running.db().run(
    `INSERT INTO received_rules SELECT 'any', 'Sve', NULL, NULL, company_id, parent_node_id, 1, 0, created_by, created_at, 1, ''
     FROM received_rules WHERE id = :id`,
    { id }
  );
  expect(await guest.call(listReceivedRules)).toMatchObject([{ id: 'any' }, { id }]);

  const file = await makeFile(owner, 'Specifikacija.txt');
  const recipients = [{ name: 'Jelena', email: jelenasAddress }];
  // What she sends herself is no business of the other company that she works for.
  const herself = { name: 'Milica', email: 'milica.saric@savaoprema.rs' };
  const link = await makeLink(owner, file.id, { recipients: [...recipients, herself] });
  // By the same link her company has it once, however often that is sent.
  await owner.call(sendShareLink, { params: { shareLinkId: link.id }, body: { recipients } });
  const { items: own } = await owner.call(listReceivedShares);
  expect(own.map(({ document }) => document.name)).not.toContain('Specifikacija.txt');
  const locked = await makeLink(owner, (await makeFile(owner, 'Samo pogled.txt')).id, {
    recipients,
    allow_download: false
  });

  const { items } = await guest.call(listReceivedShares, { query: { company_id: guest.companyId } });
  expect(items).toMatchObject([
    { document: { name: 'Samo pogled.txt', can_save: false }, saved_node_id: null, is_new: true },
    { document: { name: 'Specifikacija.txt', can_save: true }, saved_node_id: expect.any(String) }
  ]);
  // Each of her colleagues may get a link of his own. The document is there once, as long as one of them is open.
  await makeLink(owner, file.id, { recipients });
  await owner.call(withdrawShareLink, { params: { shareLinkId: link.id } });
  expect((await guest.call(listReceivedShares)).total).toBe(items.length);
  expect((await guest.send('GET', `/share/received/${items[1]!.id}/content`)).status).toBe(200);
  // So it has reached her, though her mail server is busy.
  const busy = 'busy@vrsacmetal.rs';
  const rename = (from: string, to: string) =>
    ['users', 'password_links'].forEach((table) =>
      running.db().run(`UPDATE ${table} SET email = :to WHERE email = :from`, { from, to })
    );
  rename(jelenasAddress, busy);
  expect(await makeLink(owner, file.id, { recipients: [{ name: '', email: busy }] })).toMatchObject({
    recipients: [{ email_status: 'sent' }]
  });
  rename(busy, jelenasAddress);
  const params = { receivedId: items[0]!.id };
  expect(await guest.call(saveReceivedShare, { params, body: { parent_node_id: folder } })).toMatchObject({
    code: 'COPY_FORBIDDEN'
  });
  expect((await guest.send('GET', `/share/received/${items[0]!.id}/content?download=true`)).status).toBe(403);
  expect((await owner.send('GET', `/share/received/${items[0]!.id}/content`)).status).toBe(404);
  await owner.call(withdrawShareLink, { params: { shareLinkId: locked.id } });
  expect((await guest.send('GET', `/share/received/${items[0]!.id}/content`)).status).toBe(410);

  const take = (bytes: number) =>
    running
      .db()
      .run('UPDATE drive_workspaces SET bytes = bytes + :bytes WHERE id = :drive', { drive, bytes });
  take(100 * 1024 ** 3);
  await makeLink(owner, file.id, { recipients, message: 'Nema mesta' });
  const [unfiled] = (await guest.call(listReceivedShares)).items;
  expect(unfiled).toMatchObject({ message: 'Nema mesta', saved_node_id: null });
  expect(
    await guest.call(saveReceivedShare, {
      params: { receivedId: unfiled!.id },
      body: { parent_node_id: folder }
    })
  ).toMatchObject({ code: 'STORAGE_FULL' });
  take(-100 * 1024 ** 3);

  await guest.call(updateReceivedRule, {
    params: { receivedRuleId: id },
    body: { ...rule, source_company_id: owner.companyId, is_active: false }
  });
  await makeLink(owner, file.id, { recipients, message: 'Još jednom' });
  const [latest] = (await guest.call(listReceivedShares)).items;
  expect(latest).toMatchObject({ message: 'Još jednom', saved_node_id: null });

  const summary = await guest.call(getReceivedSummary, { query: { company_id: guest.companyId } });
  expect(summary).toMatchObject({
    announcement_count: 4,
    companies: [{ name: 'Sava Oprema d.o.o.', new_count: 4 }]
  });
  await guest.call(announceReceivedShares, { body: { through: summary.announcement_through } });
  expect(await guest.call(getReceivedSummary)).toMatchObject({ announcement_count: 0, new_count: 4 });

  // Who may no longer see what the company receives gets none of it by his rule.
  await guest.call(updateReceivedRule, {
    params: { receivedRuleId: id },
    body: { ...rule, source_company_id: owner.companyId }
  });
  const setRights = (permissions: string) =>
    running
      .db()
      .run(
        'UPDATE members SET permissions = :permissions WHERE company_id = :companyId AND user_id = :userId',
        {
          permissions,
          companyId: guest.companyId,
          userId: running.db().one<{ id: string }>("SELECT id FROM users WHERE username = 'vrsac.prodaja'")!
            .id
        }
      );
  setRights('[]');
  await makeLink(owner, file.id, { recipients, message: 'Poverljivo' });
  setRights('["archive-document"]');
  expect((await guest.call(listReceivedShares)).items[0]).toMatchObject({
    message: 'Poverljivo',
    saved_node_id: null
  });
  expect((await guest.call(listReceivedRules)).find((one) => one.id === id)).toMatchObject({
    is_active: false,
    paused_reason: 'RIGHTS_LOST'
  });
  const told = `SELECT username FROM notifications JOIN users ON users.id = user_id
                WHERE notification_type = 'workflow_paused' AND subtitle = 'Iz Save'`;
  expect(running.db().all(told)).toEqual([{ username: 'petar.ilic' }]);

  // It waits for whoever switches the rule on again, and what comes to a disabled company until that works.
  const isFiled = (message: string) =>
    running.soon(async () =>
      expect((await guest.call(listReceivedShares)).items[0]).toMatchObject({
        message,
        saved_node_id: expect.any(String)
      })
    );
  await guest.call(updateReceivedRule, {
    params: { receivedRuleId: id },
    body: { ...rule, source_company_id: owner.companyId }
  });
  await isFiled('Poverljivo');
  const setDisabled = (at: string | null) =>
    running.db().run('UPDATE companies SET disabled_at = :at WHERE id = :id', { at, id: guest.companyId });
  setDisabled('2027');
  await makeLink(owner, file.id, { recipients, message: 'U mirovanju' });
  await running.jobsDone();
  setDisabled(null);
  expect((await guest.call(listReceivedShares)).items[0]).toMatchObject({ saved_node_id: null });
  running.db().run("UPDATE jobs SET start_at = created_at WHERE type = 'RECEIVED_FILING'");
  await isFiled('U mirovanju');

  // Once its folder is back from the trash it goes on by itself.
  const { node } = await guest.call(createDriveFolder, {
    params: { nodeId: folder! },
    body: { name: 'Iz Save' }
  });
  await guest.call(updateReceivedRule, {
    params: { receivedRuleId: id },
    body: { ...rule, source_company_id: owner.companyId, parent_node_id: node.id }
  });
  await guest.call(deleteDriveNodes, { body: { node_ids: [node.id] } });
  await makeLink(owner, file.id, { recipients, message: 'U otpad' });
  const ruleNow = async () => (await guest.call(listReceivedRules)).find((one) => one.id === id);
  expect(await ruleNow()).toMatchObject({ is_active: false, paused_reason: 'TARGET_TRASHED' });
  await guest.call(restoreDriveNodes, { body: { node_ids: [node.id] } });
  await isFiled('U otpad');
  expect(await ruleNow()).toMatchObject({ is_active: true, paused_reason: '' });
});
