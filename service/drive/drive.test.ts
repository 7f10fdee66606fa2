import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import type { DriveNode, NameConflict } from '#contract/drive.ts';
import {
  addDriveGrant,
  changeDriveGrant,
  getDriveStorage,
  listDriveAudit,
  listDocumentPings,
  listDriveGrants,
  listPingCandidates,
  pingColleagues,
  removeDriveGrant,
  seeDocumentPings
} from '#contract/drive-access.ts';
import {
  copyDriveNodes,
  deleteDriveNodes,
  downloadDriveNodes,
  emptyDriveTrash,
  getPurgeOperation,
  moveDriveNodes,
  purgeDriveNodes,
  restoreDriveNodes
} from '#contract/drive-batches.ts';
import {
  checkDriveUpload,
  downloadDriveNode,
  getDriveThumbnail,
  listDriveVersions,
  openEditSession,
  saveNodeContent,
  uploadDriveFile
} from '#contract/drive-files.ts';
import {
  askDrive,
  getNodeInsights,
  listNodeTimeline,
  listRelatedNodes,
  searchDrive
} from '#contract/drive-search.ts';
import {
  changeNodeAppearance,
  createDriveFolder,
  deleteDriveNode,
  getDriveBreadcrumb,
  getDriveNode,
  listDriveChildren,
  listDriveRoot,
  listDriveTrash,
  listDriveWorkspaces,
  moveDriveNode,
  noteDriveAccess,
  renameDriveNode,
  restoreDriveNode
} from '#contract/drive.ts';
import { fillPath, type Endpoint } from '#contract/endpoint.ts';
import { listNotifications } from '#contract/notifications.ts';
import { writeCollected } from '../core/counting.ts';
import { during } from '../core/events.ts';
import { startJob } from '../core/jobs.ts';
import { useService } from '../core/service.double.ts';
import { filesAt } from './events.ts';
import { readQuestion } from './question.ts';

const running = useService();
type Person = Awaited<ReturnType<typeof running.person>>;
type Answered = { status: number; body: { code?: string; node: DriveNode } & NameConflict };

const milica = () => running.person('milica.saric', 'Sava');
const nikola = () => running.person('nikola.djukic', 'Sava');
const stranger = () => running.person('vrsac.prodaja', 'Vršac');

async function driveOf({ call }: Person, name = 'Disk firme') {
  const drives = await call(listDriveWorkspaces);
  return drives.find((drive) => drive.name === name)!;
}

/** A folder of its own for each test, so that none sees what another has left. */
async function makeFolder(person: Person, name: string, parentId?: string) {
  const parent = parentId ?? (await driveOf(person)).root_node_id;
  const { node } = await person.call(createDriveFolder, { params: { nodeId: parent }, body: { name } });
  return node;
}

function send(
  { send: request }: Person,
  endpoint: Endpoint,
  nodeId: string,
  text: string,
  { name = 'Beleška.txt', ...fields }: Record<string, string> = {}
) {
  const form = new FormData();
  for (const [key, value] of Object.entries(fields)) form.set(key, value);
  form.set('file', new Blob([text]), name);
  return request(endpoint.method, fillPath(endpoint.path, { nodeId }), form) as Promise<Answered>;
}

const upload = (person: Person, nodeId: string, text: string, fields?: Record<string, string>) =>
  send(person, uploadDriveFile, nodeId, text, fields);
const read = async (person: Person, nodeId: string, query = '') =>
  (await person.send('GET', `/drive/nodes/${nodeId}/download${query}`)).body as unknown as string;
const namesIn = async ({ call }: Person, nodeId: string) =>
  (await call(listDriveChildren, { params: { nodeId } })).map((node) => node.name);

// ---- Rights

/** Every request that names a node. What it sends would be right for somebody who may. */
const requests: [Endpoint, object?][] = [
  [getDriveNode],
  [listDriveChildren],
  [getDriveBreadcrumb],
  [createDriveFolder, { name: 'Nova' }],
  [renameDriveNode, { name: 'Drugo ime' }],
  [moveDriveNode, { new_parent_id: 'own' }],
  [deleteDriveNode],
  [restoreDriveNode],
  [changeNodeAppearance, { color: 'red', icon: null }],
  [noteDriveAccess],
  [downloadDriveNode],
  [listDriveVersions],
  [listNodeTimeline],
  [listRelatedNodes],
  [getDriveThumbnail],
  [checkDriveUpload, { name: 'Nova.txt', size: 1 }],
  [openEditSession],
  [listDriveGrants],
  [addDriveGrant, { user_id: 'own', allow_mask: 1, applies_to_children: true }],
  [listPingCandidates],
  [pingColleagues, { user_ids: ['own'], message: '' }],
  [seeDocumentPings],
  [getNodeInsights]
];

test.each([
  ['another company’s people', stranger, { status: 404, code: 'NOT_FOUND' }],
  ['a colleague without rights on it', nikola, { status: 403, code: 'FORBIDDEN' }]
])('%s get nothing out of a node, whatever they ask', async (_who, other, { status, code }) => {
  const owner = await milica();
  const { root_node_id: root } = await driveOf(owner, 'Uprava');
  const file = (await upload(owner, root, 'Plate', { name: `Plate ${_who.length}.txt` })).body.node;
  const person = await other();
  const own = (await driveOf(person)).root_node_id;
  const before = await owner.call(getDriveNode, { params: { nodeId: file.id } });

  for (const [{ method, path }, body] of requests) {
    const sent = body && JSON.parse(JSON.stringify(body).replaceAll('"own"', JSON.stringify(own)));
    for (const nodeId of [file.id, root]) {
      const address = fillPath(path, { nodeId }) + (path.endsWith('/thumbnail') ? '?revision=1' : '');
      const answer = (await person.send(method, address, sent as object)) as Answered;
      expect([`${method} ${path}`, answer.status, answer.body.node]).toEqual([
        `${method} ${path}`,
        status,
        undefined
      ]);
    }
  }
  expect((await upload(person, root, 'Tuđe')).status).toBe(status);
  const save = await send(person, saveNodeContent, file.id, 'Tuđe', {
    expected_revision: '1',
    operation_id: 'x'
  });
  expect(save.status).toBe(status);

  const ids = { node_ids: [file.id] };
  for (const [answer, key] of [
    [await person.call(moveDriveNodes, { body: { ...ids, new_parent_id: own } }), 'moved'],
    [await person.call(copyDriveNodes, { body: { ...ids, new_parent_id: own } }), 'copied'],
    [await person.call(deleteDriveNodes, { body: ids }), 'deleted'],
    [await person.call(restoreDriveNodes, { body: ids }), 'restored'],
    [
      await person.call(purgeDriveNodes, { body: { ...ids, workspace_id: (await driveOf(person)).id } }),
      'purged'
    ]
  ] as const) {
    expect(answer).toMatchObject({ [key]: 0, errors: [{ node_id: file.id, code }] });
  }
  expect(await person.call(downloadDriveNodes, { body: ids })).toMatchObject({ code });
  expect((await person.call(searchDrive, { query: { q: 'plate' } })).results).toEqual([]);
  expect((await person.call(askDrive, { body: { query: 'plate' } })).results).toEqual([]);
  expect(await owner.call(getDriveNode, { params: { nodeId: file.id } })).toEqual(before);
});

test('a right reaches as far as it was given, and nobody gives more than he has', async () => {
  const [owner, colleague] = [await milica(), await nikola()];
  const { id: drive, root_node_id: root } = await driveOf(owner, 'Uprava');
  const folder = await makeFolder(owner, 'Budžet', root);
  const inside = await makeFolder(owner, 'Skice', folder.id);
  const userId = running
    .db()
    .one<{ id: string }>("SELECT id FROM users WHERE username = 'nikola.djukic'")!.id;
  const on = { params: { nodeId: folder.id } };
  const grant = await owner.call(addDriveGrant, {
    ...on,
    body: { user_id: userId, allow_mask: 9, applies_to_children: false }
  });
  expect(await colleague.call(getDriveNode, on)).toMatchObject({
    node: { allow_mask: 9, children_mask: 0, applies_to_children: false, parent_id: null }
  });
  expect(
    (await colleague.call(listDriveRoot, { params: { workspaceId: drive } })).map((node) => node.name)
  ).toContain('Budžet');
  expect(await colleague.call(getDriveNode, { params: { nodeId: inside.id } })).toMatchObject({
    code: 'FORBIDDEN'
  });

  const change = { params: { nodeId: folder.id, grantId: grant.id } };
  expect(await colleague.call(changeDriveGrant, { ...change, body: { allow_mask: 15 } })).toMatchObject({
    code: 'MORE_THAN_HELD'
  });
  expect(
    await colleague.call(changeDriveGrant, { ...change, body: { applies_to_children: true } }),
    'for himself, or a second account of his'
  ).toMatchObject({ code: 'MORE_THAN_HELD' });
  const copying = { node_ids: [folder.id], new_parent_id: (await driveOf(colleague)).root_node_id };
  expect(await colleague.call(copyDriveNodes, { body: copying })).toMatchObject({
    errors: [{ code: 'FORBIDDEN' }]
  });
  await owner.call(changeDriveGrant, { ...change, body: { allow_mask: 1, applies_to_children: true } });
  expect(await colleague.call(getDriveNode, { params: { nodeId: inside.id } })).toMatchObject({
    node: { allow_mask: 1, parent_id: folder.id }
  });
  await owner.call(removeDriveGrant, change);
  expect(await colleague.call(getDriveNode, on)).toMatchObject({ code: 'FORBIDDEN' });
});

test('nobody moves a file to where he could delete it, but for one that he has brought from there', async () => {
  const [owner, colleague] = [await milica(), await nikola()];
  const { root_node_id: root } = await driveOf(owner, 'Uprava');
  const folder = await makeFolder(owner, 'Bez brisanja', root);
  const { id: userId } = running
    .db()
    .one<{ id: string }>("SELECT id FROM users WHERE username = 'nikola.djukic'")!;
  await owner.call(addDriveGrant, {
    params: { nodeId: folder.id },
    body: { user_id: userId, allow_mask: 3, applies_to_children: true }
  });
  const [inside, own] = [
    await makeFolder(owner, 'Unutra', folder.id),
    await makeFolder(colleague, 'Njegova')
  ];
  const kept = (await upload(owner, folder.id, 'Čuva se')).body.node;
  const his = (await upload(colleague, own.id, 'Njegov', { name: 'Njegov.txt' })).body.node;
  const move = async (nodeId: string, target: string) =>
    (await colleague.call(moveDriveNode, { params: { nodeId }, body: { new_parent_id: target } })).code;
  expect([
    await move(kept.id, own.id),
    await move(kept.id, inside.id),
    await move(kept.id, own.id),
    await move(his.id, folder.id),
    await move(his.id, own.id)
  ]).toEqual(['GAINS_DELETING', undefined, 'GAINS_DELETING', undefined, undefined]);
});

test('what somebody doesn’t see in a folder he neither reaches by moving it nor deletes with it', async () => {
  const [owner, colleague] = [await milica(), await nikola()];
  const { root_node_id: root } = await driveOf(owner, 'Uprava');
  const { id: user_id } = running
    .db()
    .one<{ id: string }>("SELECT id FROM users WHERE username = 'nikola.djukic'")!;
  const give = async (name: string, allow_mask: number, applies_to_children: boolean) => {
    const { id: nodeId } = await makeFolder(owner, name, root);
    const body = { user_id, allow_mask, applies_to_children };
    await owner.call(addDriveGrant, { params: { nodeId }, body });
    return nodeId;
  };
  const [partly, empty, target] = [
    await give('Samo spolja', 7, false),
    await give('Prazna', 7, false),
    await give('Otvorena', 3, true)
  ];
  const { id: hidden } = (await upload(owner, partly, 'Plate')).body.node;
  const move = async (nodeId: string) =>
    (await colleague.call(moveDriveNode, { params: { nodeId }, body: { new_parent_id: target } })).code;
  expect([await move(partly), await move(empty)]).toEqual(['GAINS_RIGHTS', undefined]);
  const deleted = await colleague.call(deleteDriveNodes, { body: { node_ids: [partly] } });
  expect(deleted).toMatchObject({ deleted: 0, errors: [{ code: 'FORBIDDEN' }] });
  expect(await colleague.call(getDriveNode, { params: { nodeId: hidden } })).toMatchObject({
    code: 'FORBIDDEN'
  });
});

test('whoever was given only a folder can take back what he has done with it', async () => {
  const [owner, colleague] = [await milica(), await nikola()];
  const { id: drive, root_node_id: root } = await driveOf(owner, 'Uprava');
  const around = await makeFolder(owner, 'Oko nje', root);
  const folder = await makeFolder(owner, 'Samo ova', around.id);
  const { id: userId } = running
    .db()
    .one<{ id: string }>("SELECT id FROM users WHERE username = 'nikola.djukic'")!;
  const give = (nodeId: string, allow_mask: number, applies_to_children: boolean) =>
    owner.call(addDriveGrant, {
      params: { nodeId },
      body: { user_id: userId, allow_mask, applies_to_children }
    });
  await give(folder.id, 7, true);
  const ids = { node_ids: [folder.id] };
  const isBack = async () => expect(await namesIn(owner, around.id)).toEqual(['Samo ova']);

  await colleague.call(deleteDriveNodes, { body: ids });
  expect(await colleague.call(restoreDriveNodes, { body: ids })).toMatchObject({ restored: 1, errors: [] });
  await isBack();
  await owner.call(deleteDriveNodes, { body: ids });
  expect(await colleague.call(restoreDriveNodes, { body: ids })).toMatchObject({
    errors: [{ code: 'FORBIDDEN' }]
  });
  await owner.call(restoreDriveNodes, { body: ids });

  // He sees the drive itself now, and still what lies deeper.
  await give(root, 1, false);
  const seen = await colleague.call(listDriveRoot, { params: { workspaceId: drive } });
  expect(seen.map(({ name }) => name)).toContain('Samo ova');

  await give(around.id, 1, true);
  const own = await makeFolder(colleague, 'Kod njega');
  for (const new_parent_id of [own.id, around.id])
    expect(await colleague.call(moveDriveNodes, { body: { ...ids, new_parent_id } })).toMatchObject({
      moved: 1
    });
  await isBack();
  const others = await makeFolder(owner, 'Tuđa', around.id);
  expect(await colleague.call(moveDriveNodes, { body: { ...ids, new_parent_id: others.id } })).toMatchObject({
    errors: [{ code: 'FORBIDDEN' }]
  });

  const inside = await makeFolder(colleague, 'U njoj', folder.id);
  for (const { id } of [inside, folder]) await colleague.call(deleteDriveNodes, { body: { node_ids: [id] } });
  const body = { workspace_id: drive, node_ids: [folder.id, inside.id] };
  expect(await colleague.call(purgeDriveNodes, { body })).toMatchObject({ purged: 2, errors: [] });
});

test('administrators see who was refused', async () => {
  const owner = await milica();
  const folder = await makeFolder(owner, 'Zaključano', (await driveOf(owner, 'Uprava')).root_node_id);
  const colleague = await nikola();
  for (const _time of [1, 2]) await colleague.call(listDriveChildren, { params: { nodeId: folder.id } });
  writeCollected(running.db());
  const { entries } = await owner.call(listDriveAudit, { query: { outcome: 'denied', q: 'zakljucano' } });
  expect(entries).toMatchObject([
    { action: 'denied', node_id: folder.id, username: 'Nikola Đukić', metadata: { times: 2 } }
  ]);
});

test('nobody changes what the system keeps', async () => {
  const owner = await milica();
  const { root_node_id: root, id } = await driveOf(owner, 'Arhiva');
  const [file] = await owner.call(listDriveRoot, { params: { workspaceId: id } });
  expect(file).toMatchObject({ allow_mask: 1, workspace: { is_system: true } });
  expect((await upload(owner, root, 'Novo')).body.code).toBe('PROTECTED_DRIVE');
  expect(await owner.call(deleteDriveNode, { params: { nodeId: file!.id } })).toMatchObject({
    code: 'PROTECTED_DRIVE'
  });
});

// ---- Uploads and saves

test('an upload whose answer was lost is there once', async () => {
  const owner = await milica();
  const folder = await makeFolder(owner, 'Izgubljen odgovor');
  await owner.send('POST', '/test/faults', { path: `/drive/nodes/${folder.id}/upload`, kind: 'lost-answer' });
  const fields = { operation_id: 'upload-1', folder_path: 'Slike/2026' };
  await expect(upload(owner, folder.id, 'Jedan', fields)).rejects.toThrow();
  const again = await upload(owner, folder.id, 'Jedan', fields);
  expect(again).toMatchObject({ status: 200, body: { node: { name: 'Beleška.txt', size_bytes: 5 } } });
  expect(await namesIn(owner, again.body.node.parent_id!)).toEqual(['Beleška.txt']);
  expect(await namesIn(owner, folder.id)).toEqual(['Slike']);
});

test('a taken name is asked about, and only what was seen is overwritten', async () => {
  const owner = await milica();
  const folder = await makeFolder(owner, 'Sukobi');
  const first = (await upload(owner, folder.id, 'Prvi')).body.node;
  // The same letters, composed in another way.
  const conflict = await upload(owner, folder.id, 'Drugi', { name: 'BELEŠKA.txt'.normalize('NFD') });
  expect(conflict).toMatchObject({
    status: 409,
    body: {
      code: 'NAME_TAKEN',
      requested_name: 'BELEŠKA.txt',
      existing_node: { id: first.id },
      suggested_name: 'BELEŠKA (2).txt',
      allowed_resolutions: ['cancel', 'overwrite', 'keep_both'],
      content_revision: '1'
    }
  });
  const overwriting = { conflict_action: 'overwrite' };
  expect((await upload(owner, folder.id, 'Drugi', overwriting)).body.code).toBe('OVERWRITE_UNCONFIRMED');
  const confirmed = {
    ...overwriting,
    expected_conflict_node_id: first.id,
    expected_conflict_revision: conflict.body.conflict_revision,
    expected_revision: conflict.body.content_revision
  };
  expect((await upload(owner, folder.id, 'Drugi', confirmed)).body.node).toMatchObject({
    id: first.id,
    content_revision: '2',
    has_version_history: true
  });
  expect((await upload(owner, folder.id, 'Treći', confirmed)).body.code).toBe('NAME_TAKEN');
  expect((await upload(owner, folder.id, 'Treći', { conflict_action: 'keep_both' })).body.node.name).toBe(
    'Beleška (2).txt'
  );
  expect([await read(owner, first.id), await read(owner, first.id, '?expected_revision=1')]).toEqual([
    'Drugi',
    'Prvi'
  ]);
});

test.each(['../tajna.txt', 'a/b', '..', 'red\nred', 'x'.repeat(300)])('refuses the name %j', async (name) => {
  const owner = await milica();
  const { root_node_id: root } = await driveOf(owner);
  expect(await owner.call(createDriveFolder, { params: { nodeId: root }, body: { name } })).toMatchObject({
    code: expect.stringMatching(/INVALID_(NAME|REQUEST)/)
  });
});

test.each([
  ['Ponuda "Sava".txt', 'Ponuda "Sava".txt'],
  [' Čačak.txt '.normalize('NFD'), 'Čačak.txt'],
  ['\u202Efdp.exe', 'fdp.exe']
])('an uploaded %j is called %j', async (name, shown) => {
  const owner = await milica();
  const folder = await makeFolder(owner, `Imena ${shown.length}`);
  expect((await upload(owner, folder.id, 'Tekst', { name })).body.node.name).toBe(shown);
});

test('of two windows that save the same file, the later one hears of the other', async () => {
  const [first, second] = [await milica(), await nikola()];
  const folder = await makeFolder(first, 'Dva prozora');
  const { id } = (await upload(first, folder.id, 'Početak')).body.node;
  const params = { nodeId: id };
  const { content_revision: revision } = await first.call(openEditSession, { params });
  expect(await second.call(openEditSession, { params })).toMatchObject({ content_revision: revision });

  const save = (person: Person, text: string, expected: string, operation: string) =>
    send(person, saveNodeContent, id, text, { expected_revision: expected, operation_id: operation });
  expect(await save(first, 'Od prvog', revision, 'save-1')).toMatchObject({
    body: { content_revision: '2' }
  });
  expect(await save(second, 'Od drugog', revision, 'save-2')).toMatchObject({
    status: 409,
    body: { code: 'REVISION_CONFLICT' }
  });
  // The first window's answer was lost: its repetition is no conflict with itself.
  expect(await save(first, 'Od prvog', revision, 'save-1')).toMatchObject({
    body: { content_revision: '2' }
  });
  expect(await read(first, id)).toBe('Od prvog');
  expect(await first.call(listDriveVersions, { params, query: { limit: 1 } })).toMatchObject({
    versions: [{ is_current: true, size_bytes: 8, author_name: 'Milica Šarić' }],
    has_more: true,
    next_cursor: '2'
  });
});

test('a large file hears before its way that its name is taken, also deep in a dropped folder', async () => {
  const owner = await milica();
  const folder = await makeFolder(owner, 'Najave');
  await upload(owner, folder.id, 'Film', { name: 'Film.mp4', folder_path: 'Snimci/Maj' });
  const check = (folder_path: string) =>
    owner.call(checkDriveUpload, {
      params: { nodeId: folder.id },
      body: { name: 'film.mp4', size: 2e9, folder_path }
    });
  expect(await check('Snimci/Maj')).toMatchObject({ code: 'NAME_TAKEN', suggested_name: 'film (2).mp4' });
  expect(await check('Snimci/Jun')).toEqual({});
  expect(await namesIn(owner, folder.id)).toEqual(['Snimci']);
});

test('a preview is drawn of each content, and goes with the last file that has it', async () => {
  const owner = await milica();
  const folder = await makeFolder(owner, 'Slike');
  const picture = await sharp({ create: { width: 900, height: 900, channels: 3, background: 'teal' } })
    .png()
    .toBuffer();
  const form = new FormData();
  form.set('file', new Blob([new Uint8Array(picture)]), 'Hala.png');
  const { node } = (
    (await owner.send('POST', `/drive/nodes/${folder.id}/upload`, form)) as unknown as Answered
  ).body;
  const ask = (id: string) => owner.send('GET', `/drive/nodes/${id}/thumbnail?revision=1`);
  const preview = await ask(node.id);
  expect([preview.status, preview.headers.get('content-type')]).toEqual([200, 'image/webp']);
  const text = (await upload(owner, folder.id, 'Bez slike')).body.node;
  expect((await ask(text.id)).status).toBe(404);

  const kept = () =>
    running.db().one<{ count: number }>('SELECT count(*) AS count FROM drive_previews')!.count;
  const before = kept();
  const drive = await driveOf(owner);
  await owner.call(deleteDriveNode, { params: { nodeId: node.id } });
  await owner.call(purgeDriveNodes, { body: { workspace_id: drive.id, node_ids: [node.id] } });
  expect(kept()).toBe(before - 1);
});

test('a scan that came before the program for it is read once somebody has installed that', async () => {
  const owner = await milica();
  const folder = await makeFolder(owner, 'Skenirano');
  const text = { text: 'GARANCIJA', dpi: 300, rgba: true };
  const scan = await sharp({ text }).flatten({ background: 'white' }).png().toBuffer();
  const form = new FormData();
  form.set('file', new Blob([new Uint8Array(scan)]), 'Skener.png');
  await owner.send('POST', `/drive/nodes/${folder.id}/upload`, form);
  await running.jobsDone();
  const find = () => owner.call(searchDrive, { query: { q: 'garancija skener' } });
  expect(await find()).toMatchObject({ total: 1 });
  const asWithout = "UPDATE drive_texts SET status = 'unsupported', text = '', missing_program = 'tesseract'";
  const which = `WHERE node_id = (SELECT id FROM drive_nodes WHERE name = 'Skener.png')`;
  running.db().run(`${asWithout} ${which}`);
  startJob(running.db(), 'DRIVE_READING_AGAIN', {}, { since: '', until: '' });
  await running.jobsDone();
  const read = `SELECT status, text, missing_program FROM drive_texts ${which}`;
  expect(running.db().one(read)).toEqual({ status: 'ready', text: 'GARANCIJA', missing_program: '' });
});

test('a file that is renamed while its text is read is found by its new name', async () => {
  const owner = await milica();
  const folder = await makeFolder(owner, 'Čita se');
  const { files } = running.service();
  const { bytes } = files;
  const { promise: isRead, resolve: begin } = Promise.withResolvers<void>();
  const { promise: isRenamed, resolve: goOn } = Promise.withResolvers<void>();
  const reading = vi.spyOn(files, 'bytes').mockImplementation(async (hash) => {
    begin();
    await isRenamed;
    return bytes.call(files, hash);
  });
  try {
    const { id } = (await upload(owner, folder.id, 'Vetrenjača kod Bavaništa', { name: 'Skica.txt' })).body
      .node;
    await isRead;
    await owner.call(renameDriveNode, { params: { nodeId: id }, body: { name: 'Predračun.txt' } });
    goOn();
    await running.jobsDone();
  } finally {
    reading.mockRestore();
  }
  const totalOf = async (q: string) => (await owner.call(searchDrive, { query: { q } })).total;
  expect([await totalOf('predračun vetrenjača'), await totalOf('skica vetrenjača')]).toEqual([1, 0]);
});

test('what an earlier version has read is still found after its file got another name', async () => {
  const owner = await milica();
  const folder = await makeFolder(owner, 'Ranije pročitano');
  const form = new FormData();
  form.set('file', new Blob(['Čuvar svetionika na Đavoljoj steni']), 'Priča.txt');
  const { node } = (await owner.send('POST', `/drive/nodes/${folder.id}/upload`, form)).body as {
    node: { id: string };
  };
  await running.jobsDone();
  running.db().run('UPDATE drive_texts SET words = NULL WHERE node_id = :id', { id: Number(node.id) });
  await owner.call(renameDriveNode, { params: { nodeId: node.id }, body: { name: 'Pripovetka.txt' } });
  const totalOf = async (q: string) => (await owner.call(searchDrive, { query: { q } })).total;
  expect(await totalOf('pripovetka svetionik')).toBe(1);
  expect(await totalOf('priča svetionik')).toBe(0);
});

// ---- Moving, trash

test('what was deleted from a folder that has gone to another drive is still in the trash', async () => {
  const owner = await milica();
  const folder = await makeFolder(owner, 'Seli se u drugi disk');
  const file = (await upload(owner, folder.id, 'Ostaje')).body.node;
  await owner.call(deleteDriveNode, { params: { nodeId: file.id } });
  const other = await driveOf(owner, 'Uprava');
  await owner.call(moveDriveNode, {
    params: { nodeId: folder.id },
    body: { new_parent_id: other.root_node_id }
  });
  const drive = await driveOf(owner);
  const trash = await owner.call(listDriveTrash, { query: { workspace_id: drive.id } });
  expect(trash.map((node) => node.id)).toContain(file.id);
  expect((await owner.call(restoreDriveNode, { params: { nodeId: file.id } })).node.parent_id).toBe(
    drive.root_node_id
  );
});

/** Nobody asks again for a copy that was broken off, and the service starts anew. */
async function endCopies() {
  running.db().run("UPDATE jobs SET start_at = created_at WHERE type = 'DRIVE_COPY'");
  running.service().resume();
  await running.jobsDone();
}

test('a folder is copied whole, also to another company, and only once', async () => {
  const owner = await milica();
  const folder = await makeFolder(owner, 'Velika');
  const inside = await makeFolder(owner, 'Unutra', folder.id);
  const names = Array.from({ length: 90 }, (_, index) => `${index + 10}.txt`);
  for (const name of names) await upload(owner, inside.id, 'Isto', { name });
  const copiesOf = async (parentId: string) => {
    const found = await owner.call(listDriveChildren, { params: { nodeId: parentId } });
    return found
      .filter(({ name }) => name.startsWith('Velika'))
      .toSorted((a, b) => Number(a.id) - Number(b.id));
  };
  const expectWhole = async (copy: DriveNode) => {
    const [below] = await owner.call(listDriveChildren, { params: { nodeId: copy.id } });
    expect(await namesIn(owner, below!.id)).toEqual(names);
  };

  const body = { node_ids: [folder.id], operation_id: 'whole-folder' };
  let savesLeft = 60;
  during('file.saved', () => {
    if (--savesLeft === 0) throw new Error('Broken off');
  });
  expect(await owner.call(copyDriveNodes, { body })).toMatchObject({ code: 'INTERNAL_ERROR' });
  // Sent again while it is still at work on the first.
  const tries = await Promise.all([1, 2].map(() => owner.call(copyDriveNodes, { body })));
  expect(tries).toMatchObject([{ copied: 1 }, { copied: 1 }]);
  const copies = await copiesOf(folder.parent_id!);
  expect(copies).toHaveLength(2);
  await expectWhole(copies[1]!);

  savesLeft = 60;
  const lone = { node_ids: [folder.id], new_parent_id: copies[1]!.id };
  expect(await owner.call(copyDriveNodes, { body: lone })).toMatchObject({ code: 'INTERNAL_ERROR' });
  await endCopies();
  const [begun] = await copiesOf(copies[1]!.id);
  await expectWhole(begun!);
  await owner.call(deleteDriveNodes, { body: { node_ids: [begun!.id] } });

  const other = await driveOf(await running.person('milica.saric', 'Triglav'), 'Company drive');
  const target = { node_ids: [folder.id], new_parent_id: other.root_node_id };
  expect(await owner.call(moveDriveNodes, { body: target })).toMatchObject({ moved: 1, copied: 1 });
  await expectWhole((await copiesOf(other.root_node_id))[0]!);
  expect(await copiesOf(folder.parent_id!)).toHaveLength(1);
});

test('what others do to a folder while it is copied neither gets lost nor makes the copy endless', async () => {
  const owner = await milica();
  const folder = await makeFolder(owner, 'Menja se');
  const first = (await upload(owner, folder.id, 'Staro', { name: '1.txt' })).body.node;
  const target = await makeFolder(owner, 'Odredište');
  const other = await driveOf(await running.person('milica.saric', 'Triglav'), 'Company drive');
  let meanwhile: (() => void) | undefined;
  during('file.saved', () => {
    const work = meanwhile;
    meanwhile = undefined;
    work?.();
  });

  const newer = (await upload(owner, target.id, 'Novo')).body.node;
  meanwhile = () =>
    running.db().run(
      `UPDATE drive_versions SET hash = newer.hash FROM drive_versions newer
       WHERE newer.node_id = :newer AND drive_versions.node_id = :first`,
      { first: Number(first.id), newer: Number(newer.id) }
    );
  const away = { node_ids: [folder.id], new_parent_id: other.root_node_id };
  expect(await owner.call(moveDriveNodes, { body: away })).toMatchObject({
    moved: 0,
    copied: 1,
    errors: [{ node_id: folder.id, code: 'ORIGINAL_STAYS' }]
  });
  expect(await namesIn(owner, folder.id)).toEqual(['1.txt']);
  expect(await namesIn(owner, other.root_node_id)).toContain('Menja se');

  for (let number = 2; number < 50; number++) {
    await upload(owner, folder.id, 'Isto', { name: `${number}.txt` });
  }

  const layInto = ({ id, root_node_id: root }: { id: string; root_node_id: string }) =>
    running.db().run('UPDATE drive_nodes SET parent_id = :root, workspace_id = :id WHERE id = :folder', {
      folder: Number(folder.id),
      root: Number(root),
      id: Number(id)
    });
  const [home, hidden] = [await driveOf(owner), await driveOf(owner, 'Uprava')];
  meanwhile = () => layInto(hidden);
  const body = { node_ids: [folder.id], new_parent_id: home.root_node_id };
  expect(await (await nikola()).call(copyDriveNodes, { body })).toMatchObject({
    copied: 0,
    errors: [{ node_id: folder.id, code: 'FORBIDDEN' }]
  });
  layInto(home);

  const place = await makeFolder(await nikola(), 'Prekinuto');
  meanwhile = () => {
    throw new Error('Broken off');
  };
  const lone = { node_ids: [folder.id], new_parent_id: place.id };
  expect(await (await nikola()).call(copyDriveNodes, { body: lone })).toMatchObject({
    code: 'INTERNAL_ERROR'
  });
  layInto(hidden);
  await endCopies();
  const [begun] = await owner.call(listDriveChildren, { params: { nodeId: place.id } });
  expect(await namesIn(owner, begun!.id)).toEqual([]);
  const { notifications } = await (await nikola()).call(listNotifications);
  expect(notifications).toContainEqual(expect.objectContaining({ notification_type: 'job_given_up' }));
  layInto(home);

  meanwhile = () =>
    running.db().run('UPDATE drive_nodes SET parent_id = :folder WHERE id = :target', {
      folder: Number(folder.id),
      target: Number(target.id)
    });
  const near = { node_ids: [folder.id], new_parent_id: target.id };
  expect(await owner.call(copyDriveNodes, { body: near })).toMatchObject({
    copied: 0,
    errors: [{ node_id: folder.id, code: 'INTO_ITSELF' }]
  });
});

test('a company whose room is full gets neither copies nor uploads', async () => {
  const owner = await milica();
  const folder = await makeFolder(owner, 'Puno');
  await upload(owner, folder.id, 'Nešto');
  const { id } = await driveOf(owner);
  const take = (bytes: number) =>
    running.db().run('UPDATE drive_workspaces SET bytes = bytes + :bytes WHERE id = :id', { id, bytes });

  const second = await makeFolder(owner, 'Puno i ovo');
  await upload(owner, second.id, 'Nešto');
  const { used_bytes: used, limit_bytes: limit } = await owner.call(getDriveStorage);
  // Each of them has six bytes.
  const taken = limit - used - 8;
  take(taken);
  try {
    const body = { node_ids: [folder.id, second.id] };
    expect(await owner.call(copyDriveNodes, { body })).toMatchObject({
      copied: 1,
      errors: [{ node_id: second.id, code: 'STORAGE_FULL' }]
    });
  } finally {
    take(-taken);
  }

  take(100 * 1024 ** 3);
  try {
    expect(await owner.call(copyDriveNodes, { body: { node_ids: [folder.id] } })).toMatchObject({
      copied: 0,
      errors: [{ code: 'STORAGE_FULL' }]
    });
    const body = { name: 'Film.mp4', size: 10 ** 9 };
    expect(await owner.call(checkDriveUpload, { params: { nodeId: folder.id }, body })).toMatchObject({
      code: 'STORAGE_FULL'
    });
  } finally {
    take(-100 * 1024 ** 3);
  }
});

test('a full disk takes no files, but still lets people sign in and empty the trash', async () => {
  const owner = await milica();
  const folder = await makeFolder(owner, 'Pun disk');
  const { id } = (await upload(owner, folder.id, 'Nešto')).body.node;
  const disk = vi.spyOn(running.service().files, 'freeBytes').mockReturnValue(100 * 1024 ** 2);
  try {
    expect(await upload(owner, folder.id, 'Još')).toMatchObject({
      status: 507,
      body: { code: 'STORAGE_FULL' }
    });
    expect(await owner.call(copyDriveNodes, { body: { node_ids: [id] } })).toMatchObject({
      code: 'STORAGE_FULL'
    });
    const again = await milica();
    await again.call(deleteDriveNode, { params: { nodeId: id } });
    const body = { workspace_id: folder.workspace_id };
    expect((await again.call(emptyDriveTrash, { body })).purged).toBeGreaterThan(0);
  } finally {
    disk.mockRestore();
  }
});

test('a folder goes neither into itself nor below itself; the others of the batch do', async () => {
  const owner = await milica();
  const outer = await makeFolder(owner, 'Spoljna');
  const inner = await makeFolder(owner, 'Unutrašnja', outer.id);
  const other = await makeFolder(owner, 'Seli se');
  const body = { node_ids: [outer.id, other.id], new_parent_id: inner.id };
  expect(await owner.call(moveDriveNodes, { body })).toMatchObject({
    moved: 1,
    errors: [{ node_id: outer.id, code: 'INTO_ITSELF' }]
  });
  expect(await namesIn(owner, inner.id)).toEqual(['Seli se']);
  expect(
    await owner.call(copyDriveNodes, { body: { node_ids: [outer.id], new_parent_id: outer.id } })
  ).toMatchObject({
    copied: 0,
    errors: [{ code: 'INTO_ITSELF' }]
  });
});

test('what got another name on its way gets its own back with its place, unless it was renamed since', async () => {
  const owner = await milica();
  const [from, to] = [await makeFolder(owner, 'Odakle'), await makeFolder(owner, 'Dokle')];
  await upload(owner, to.id, 'Tamo', { name: 'par.txt' });
  const { id } = (await upload(owner, from.id, 'Ovde', { name: 'par.txt' })).body.node;
  const move = async (target: string) => {
    await owner.call(moveDriveNodes, { body: { node_ids: [id], new_parent_id: target } });
    return namesIn(owner, target);
  };
  expect(await move(to.id)).toEqual(['par (2).txt', 'par.txt']);
  expect(await move(from.id)).toEqual(['par.txt']);
  expect(await move(to.id)).toEqual(['par (2).txt', 'par.txt']);
  await owner.call(renameDriveNode, { params: { nodeId: id }, body: { name: 'drugi.txt' } });
  expect(await move(from.id)).toEqual(['drugi.txt']);
});

test('nobody renames what a colleague has just given another name', async () => {
  const owner = await milica();
  const folder = await makeFolder(owner, 'Ponude');
  const rename = (name: string, seen: string) =>
    owner.send('PUT', `/drive/nodes/${folder.id}/rename`, { name, seen_name: seen });
  expect(await rename('Ponude 2026', 'Ponude')).toMatchObject({ status: 200 });
  expect(await rename('Ponude 2027', 'Ponude')).toMatchObject({
    status: 409,
    body: { code: 'RENAMED', name: 'Ponude 2026' }
  });
  // After a lost answer the same is asked for again.
  expect(await rename('Ponude 2026', 'Ponude')).toMatchObject({ status: 200 });
});

test('what comes back from the trash finds a free name, and a place when its folder is gone', async () => {
  const owner = await milica();
  const folder = await makeFolder(owner, 'Korpa');
  const inside = await makeFolder(owner, 'Privremeno', folder.id);
  const old = (await upload(owner, folder.id, 'Staro')).body.node;
  const lost = (await upload(owner, inside.id, 'Bez fascikle', { name: 'Siroče.txt' })).body.node;
  // Of two windows that delete the same, each finds it done.
  for (const _window of [1, 2]) {
    expect(await owner.call(deleteDriveNodes, { body: { node_ids: [old.id, lost.id] } })).toEqual({
      deleted: 2,
      errors: []
    });
  }
  await upload(owner, folder.id, 'Novo');

  const back = await owner.call(restoreDriveNode, { params: { nodeId: old.id } });
  expect(back.node).toMatchObject({ name: 'Beleška (2).txt', parent_id: folder.id, deleted_at: null });

  await owner.call(deleteDriveNode, { params: { nodeId: inside.id } });
  expect(await owner.call(listDriveChildren, { params: { nodeId: inside.id } })).toMatchObject({
    code: 'IN_TRASH'
  });
  const drive = await driveOf(owner);
  const trash = await owner.call(listDriveTrash, { query: { workspace_id: drive.id } });
  expect(trash[0]).toMatchObject({
    name: 'Privremeno',
    original_parent_name: 'Korpa',
    deleted_by_name: 'Milica Šarić'
  });
  const pageAfter = (after?: string) =>
    owner.call(listDriveTrash, { query: { workspace_id: drive.id, limit: 1, ...(after && { after }) } });
  expect([...(await pageAfter()), ...(await pageAfter(inside.id))]).toEqual(trash.slice(0, 2));
  const purged = await owner.call(purgeDriveNodes, {
    body: { workspace_id: drive.id, node_ids: [inside.id] }
  });
  expect(purged).toMatchObject({ purged: 1, status: 'completed', purged_count: 1, total_nodes: 1 });
  expect(await owner.call(restoreDriveNodes, { body: { node_ids: [lost.id] } })).toEqual({
    restored: 1,
    moved_to_root: 1,
    errors: []
  });
  expect(await owner.call(getDriveNode, { params: { nodeId: lost.id } })).toMatchObject({
    node: { parent_id: drive.root_node_id }
  });
});

test('a folder and what lay in it go and come back together, in whatever order they are named', async () => {
  const owner = await milica();
  const folder = await makeFolder(owner, 'Zajedno');
  const inside = await makeFolder(owner, 'Dublje', folder.id);
  const file = (await upload(owner, inside.id, 'Unutra')).body.node;
  for (const node_ids of [
    [folder.id, file.id, inside.id],
    [file.id, inside.id, folder.id]
  ]) {
    expect(await owner.call(deleteDriveNodes, { body: { node_ids } })).toEqual({ deleted: 3, errors: [] });
    expect(await owner.call(restoreDriveNodes, { body: { node_ids } })).toEqual({
      restored: 3,
      moved_to_root: 0,
      errors: []
    });
    expect(await namesIn(owner, inside.id)).toEqual(['Beleška.txt']);
  }
});

test('a large trash is emptied step by step, and its files leave the disk and the search', async () => {
  const owner = await milica();
  const drive = await driveOf(owner);
  const folder = await makeFolder(owner, 'Za brisanje');
  const file = (await upload(owner, folder.id, 'Nestaje zauvek', { name: 'Prolazno.txt' })).body.node;
  await owner.call(copyDriveNodes, { body: { node_ids: [file.id] } });
  for (let round = 0; round < 7; round += 1) {
    const inside = await owner.call(listDriveChildren, { params: { nodeId: folder.id } });
    const body = { node_ids: inside.map((node) => node.id), operation_id: `copies-${round}` };
    // Asked again after a lost answer, none of them is made twice.
    for (const _try of [1, 2])
      expect((await owner.call(copyDriveNodes, { body })).copied).toBe(2 ** (round + 1));
  }
  const figures = async () => {
    const { workspaces } = await owner.call(getDriveStorage);
    return workspaces.find(({ workspace_id: id }) => id === drive.id)!;
  };
  const before = await figures();
  await owner.call(deleteDriveNode, { params: { nodeId: folder.id } });
  const inTrash = await figures();
  expect(inTrash).toEqual({ ...before, trash_bytes: before.trash_bytes + 256 * file.size_bytes });
  const started = await owner.call(emptyDriveTrash, { body: { workspace_id: drive.id } });
  expect(started.status).toBe('running');
  expect(await owner.call(searchDrive, { query: { q: 'prolazno' } })).toMatchObject({ total: 0 });
  await running.soon(async () => {
    const state = await owner.call(getPurgeOperation, { params: { purgeId: started.operation_id } });
    expect(state).toMatchObject({ status: 'completed', purged_count: started.total_nodes });
  });
  expect(await owner.call(listDriveTrash, { query: { workspace_id: drive.id } })).toEqual([]);
  const left = 'SELECT coalesce(sum(size), 0) AS bytes FROM drive_versions WHERE workspace_id = :id';
  const { bytes } = running
    .db()
    .one<{ bytes: number }>('SELECT bytes FROM drive_workspaces WHERE id = :id', { id: drive.id })!;
  expect(running.db().one(left, { id: drive.id })).toEqual({ bytes });
  const counted = 'SELECT count(*) AS files FROM drive_nodes WHERE workspace_id = :id AND is_file = 1';
  const { files } = running.db().one<{ files: number }>(counted, { id: drive.id })!;
  expect(await figures()).toMatchObject({ trash_bytes: 0, file_count: files });
});

test('a folder that is moved, deleted and restored is one event each, which knows the files in it', async () => {
  const owner = await milica();
  const folder = await makeFolder(owner, 'Događaji');
  const inside = await makeFolder(owner, 'Unutra', folder.id);
  const target = await makeFolder(owner, 'Odredište', (await driveOf(owner, 'Uprava')).root_node_id);
  const heard: unknown[] = [];
  for (const name of [
    'drive.uploaded',
    'drive.moved',
    'drive.trashed',
    'drive.restored',
    'drive.deleted'
  ] as const) {
    during(name, (db, { nodeId, folderId }) => heard.push([name, nodeId, folderId, filesAt(db, nodeId)]));
  }
  const { id } = (await upload(owner, inside.id, 'Sadržaj')).body.node;
  const params = { nodeId: folder.id };
  await owner.call(copyDriveNodes, { body: { node_ids: [id], new_parent_id: target.id } });
  await owner.call(moveDriveNode, { params, body: { new_parent_id: target.id } });
  await owner.call(deleteDriveNode, { params });
  await owner.call(restoreDriveNode, { params });
  await owner.call(deleteDriveNode, { params });
  await owner.call(emptyDriveTrash, { body: { workspace_id: target.workspace_id } });
  const whole = [Number(folder.id), Number(target.id), [Number(id)]];
  expect(heard).toEqual([
    ['drive.uploaded', Number(id), Number(inside.id), [Number(id)]],
    ['drive.moved', ...whole],
    ['drive.trashed', ...whole],
    ['drive.restored', ...whole],
    ['drive.trashed', ...whole],
    ['drive.deleted', ...whole]
  ]);
});

// ---- Finding

test('a document knows what was done to it, and which papers belong to the same business', async () => {
  const owner = await milica();
  const folder = await makeFolder(owner, 'Posao');
  const text = (kind: string) => `${kind} broj: 771-2026\nDatum: 12.05.2026.\nZa uplatu: 1.200,00 RSD`;
  const { body: invoice } = await upload(owner, folder.id, text('Faktura'), { name: 'Faktura.txt' });
  const { body: delivery } = await upload(owner, folder.id, text('Otpremnica'), { name: 'Otpremnica.txt' });
  await owner.call(renameDriveNode, {
    params: { nodeId: invoice.node.id },
    body: { name: 'Faktura 771.txt' }
  });
  await running.jobsDone();

  const params = { nodeId: invoice.node.id };
  const { timeline } = await owner.call(listNodeTimeline, { params });
  expect(timeline.map(({ action, actor_name }) => [action, actor_name])).toEqual([
    ['renamed', 'Milica Šarić'],
    ['uploaded', 'Milica Šarić']
  ]);
  const { relationships } = await owner.call(listRelatedNodes, { params });
  expect(relationships).toMatchObject([{ node: { id: delivery.node.id }, ai_confidence: 0.95 }]);
  await owner.call(deleteDriveNode, { params: { nodeId: delivery.node.id } });
  expect((await owner.call(listRelatedNodes, { params })).relationships).toEqual([]);
});

test('files are found by their text, in either script and in other forms of the word', async () => {
  const owner = await milica();
  const folder = await makeFolder(owner, 'Pretraga');
  await upload(owner, folder.id, 'Aneks potpisuje Đorđe iz Čačka.\nRuši se stara šupa <b>odmah</b>.', {
    name: 'Dopis-0012.txt'
  });
  await running.jobsDone();
  for (const q of ['čačka', 'Чачка', 'djordje', 'šupe', '12 dopis', 'odmah']) {
    const { results, mode } = await owner.call(searchDrive, { query: { q } });
    expect([q, mode, results[0]?.name]).toEqual([q, 'content', 'Dopis-0012.txt']);
  }
  for (const q of ['ugovori', 'cenovnik 2026'])
    expect((await owner.call(searchDrive, { query: { q } })).results[0]?.name).toMatch(
      new RegExp(`^${q}\\b`, 'i')
    );
  const { results } = await owner.call(searchDrive, { query: { q: 'odmah' } });
  expect(results[0]?.snippet).toContainEqual({ text: 'odmah', is_match: true });
});

test.each([
  [
    'dospeli računi',
    "doc_type IN ['invoice', 'bill'] AND due_date < ",
    'Račun 77-26 Šumadija Transport.pdf',
    []
  ],
  [
    'računi preko 100.000',
    "doc_type IN ['invoice', 'bill'] AND amount >= '100000'",
    'Račun 2026-118 Dunav Elektro.pdf',
    []
  ],
  ['najveći ugovor', "doc_type = 'contract'", 'Ugovor o isporuci - Voćar Oplenac.pdf', []],
  ['ugovori koji ističu', "doc_type = 'contract' AND end_date >= ", 'Ugovor o zakupu magacina.docx', []],
  // Nobody knows what is paid, so the question must not be answered as if a day that has passed said so.
  [
    'najveći neplaćeni račun',
    "doc_type IN ['invoice', 'bill']",
    'Račun 2026-118 Dunav Elektro.pdf',
    ['payment']
  ],
  ['koliko smo platili Dunav Elektru', '', 'Račun 2026-118 Dunav Elektro.pdf', ['payment']]
])('understands the question "%s"', async (query, filter, name, loosened) => {
  const answer = await (await milica()).call(askDrive, { body: { query } });
  expect(answer.parsed.filter.replace(/'\d{4}-.*/, '')).toBe(filter);
  expect([answer.loosened, answer.results[0]?.name]).toEqual([loosened, name]);
});

test.each([
  [
    'ugovori od 1.3.2026. do 31.3.2026.',
    "doc_type = 'contract' AND doc_date >= '2026-03-01' AND doc_date <= '2026-03-31'",
    ''
  ],
  [
    'pogodbe iz marca 2026',
    "doc_type = 'contract' AND doc_date >= '2026-03-01' AND doc_date <= '2026-03-31'",
    ''
  ],
  ['ugovori između 10.000 i 50.000', "doc_type = 'contract' AND amount >= '10000' AND amount <= '50000'", ''],
  ['ugovori manji od 50.000', "doc_type = 'contract' AND amount <= '50000'", ''],
  [
    'računi koji dospevaju u avgustu',
    "doc_type IN ['invoice', 'bill'] AND due_date >= '2026-08-01' AND due_date <= '2026-08-31'",
    ''
  ],
  [
    'fakture sa rokom plaćanja u martu',
    "doc_type IN ['invoice', 'bill'] AND due_date >= '2026-03-01' AND due_date <= '2026-03-31'",
    ''
  ],
  [
    'fakture iz januara sa rokom plaćanja u februaru',
    "doc_type IN ['invoice', 'bill'] AND doc_date >= '2026-01-01' AND doc_date <= '2026-01-31' " +
      "AND due_date >= '2026-02-01' AND due_date <= '2026-02-28'",
    ''
  ],
  ['istekao rok plaćanja', "due_date < '2026-06-15'", ''],
  ['rok plaćanja 30 dana', '', 'rok placanja 30 dana'],
  ['ugovori koji važe do 1. marta', "doc_type = 'contract' AND end_date = '2026-03-01'", ''],
  ['due in March', "due_date >= '2026-03-01' AND due_date <= '2026-03-31'", ''],
  ['due next month', "due_date >= '2026-07-01' AND due_date <= '2026-07-31'", ''],
  ['dospeva sledeće nedelje', "due_date >= '2026-06-22' AND due_date <= '2026-06-28'", ''],
  ['morgen fällig', "due_date = '2026-06-16'", ''],
  ['due by 20 June', "due_date <= '2026-06-20'", ''],
  ['fällig am 20.6.2026', "due_date = '2026-06-20'", ''],
  ['majica 20. juna', "doc_date = '2025-06-20'", 'majica'],
  ['due June 20', "due_date = '2026-06-20'", ''],
  ['Due 31.1.', "due_date = '2026-01-31'", ''],
  ['od 1. 1. do 31.12.', "doc_date >= '2026-01-01' AND doc_date <= '2026-12-31'", ''],
  ['od 1. do 15. marta 2025', "doc_date >= '2025-03-01' AND doc_date <= '2025-03-15'", ''],
  [
    'kasne fakture iz marta',
    "doc_type IN ['invoice', 'bill'] AND due_date < '2026-06-15' AND doc_date >= '2026-03-01' AND doc_date <= '2026-03-31'",
    ''
  ],
  ['ugovor 2026-118', "doc_type = 'contract'", '2026 118'],
  [
    'ugovori koji ističu ove godine',
    "doc_type = 'contract' AND end_date >= '2026-01-01' AND end_date <= '2026-12-31'",
    ''
  ],
  ['istekli ugovori', "doc_type = 'contract' AND end_date < '2026-06-15'", ''],
  ['isti magacin', '', 'isti magacin'],
  ['last 30 days', "doc_date >= '2026-05-16' AND doc_date <= '2026-06-15'", ''],
  ['majica', '', 'majica']
])('takes "%s" at its word', (asked, filter, words) => {
  const question = readQuestion(asked, '2026-06-15T10:00:00Z');
  expect([question.filter, question.words.join(' ')]).toEqual([filter, words]);
});

test('a question that nothing answers isn’t answered with everything', async () => {
  const ask = async (query: string) => (await milica()).call(askDrive, { body: { query } });
  expect(await ask('avgust 2020')).toMatchObject({ total: 0 });
  const { results, loosened } = await ask('zakup januar 2020');
  expect([results[0]?.name, loosened]).toEqual(['Ugovor o zakupu magacina.docx', ['doc_date']]);
});

test('a ping reaches a colleague once, and goes when he has seen the file', async () => {
  const [owner, colleague] = [await milica(), await nikola()];
  const folder = await makeFolder(owner, 'Pitanja');
  const { id } = (await upload(owner, folder.id, 'Pogledaj')).body.node;
  const { candidates } = await owner.call(listPingCandidates, {
    params: { nodeId: id },
    query: { q: 'djukic' }
  });
  expect(candidates.map((person) => person.username)).toEqual(['Nikola Đukić']);
  await owner.call(pingColleagues, {
    params: { nodeId: id },
    body: { user_ids: [candidates[0]!.user_id], message: 'Šta misliš?' }
  });
  const find = async () =>
    (await colleague.call(listDocumentPings)).summaries.find((ping) => ping.node_id === id);
  expect(await find()).toMatchObject({
    unseen_count: 1,
    latest_message: 'Šta misliš?',
    access_scope: 'workspace',
    ancestor_node_ids: [expect.any(String), folder.id]
  });
  await colleague.call(seeDocumentPings, { params: { nodeId: id } });
  expect(await find()).toBeUndefined();
  const unread = `SELECT 1 FROM notifications
    WHERE notification_type = 'document_ping' AND subject LIKE '%' || :id || '%' AND read_at IS NULL`;
  expect(running.db().one(unread, { id })).toBeUndefined();
});
