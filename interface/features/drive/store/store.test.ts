import { beforeEach, expect, test, vi } from 'vitest';

await vi.hoisted(async () => {
  const { memoryStorage } = await import('#platform/storage.double.ts');
  Object.assign(globalThis, { sessionStorage: memoryStorage(), localStorage: memoryStorage() });
});

import { deleteDriveNodes, moveDriveNodes, restoreDriveNodes } from '#contract/drive-batches.ts';
import { uploadDriveFile } from '#contract/drive-files.ts';
import {
  getDriveBreadcrumb,
  getDriveNode,
  listDriveChildren,
  listDriveRoot,
  listDriveTrash,
  listDriveWorkspaces,
  type DriveNode,
  type DriveWorkspace
} from '#contract/drive.ts';
import { useAnswers } from '#core/answers.double.ts';
import { companyStore } from '#core/company-store.svelte.ts';
import { writePersistedKey } from '#platform/persisted-keys.ts';
import { rootScope } from './browsing.svelte.ts';
import { hasItemPermission, sortDriveItems } from './records.ts';
import { driveStore } from './store.svelte.ts';

const service = useAnswers();
const system = { id: '1', name: 'Arhiva', is_system: true, is_synthetic: false, root_node_id: '10' };
const own = {
  id: '2',
  name: 'Dokumenti',
  is_system: false,
  is_synthetic: false,
  root_node_id: '20',
  allow_mask: 15
};
const workspaces = [system, own] as DriveWorkspace[];
const node = (id: string, more: Partial<DriveNode> = {}) =>
  ({
    id,
    name: `${id}.txt`,
    isDir: false,
    parent_id: '20',
    workspace_id: '2',
    workspace: own,
    allow_mask: 15,
    children_mask: 15,
    ...more
  }) as DriveNode;
const folder = (id: string) => node(id, { isDir: true, name: id });

let company = 0;
beforeEach(() => {
  service.reset();
  writePersistedKey('region', 'rs');
  // Each test works in a company of its own, as the drive forgets all with the company.
  companyStore.id = String((company += 1));
  service.answerTo(listDriveWorkspaces, () => workspaces);
  service.answerTo(listDriveRoot, () => [folder('a'), folder('b'), node('1'), node('2')]);
  service.answerTo(getDriveBreadcrumb, ({ params }) => [{ id: params.nodeId, name: params.nodeId }]);
  service.answerTo(getDriveNode, ({ params }) => ({ node: folder(params.nodeId) }));
});

test('opens the own drive first, and later the folder where the user was', async () => {
  await driveStore.initDrive();
  expect(driveStore.activeWorkspace?.name).toBe('Dokumenti');

  service.answerTo(listDriveChildren, () => [node('3')]);
  await driveStore.openFolder('a');
  await driveStore.initDrive();
  expect(driveStore.currentNodeId).toBe('a');

  // Gone meanwhile: the drive opens without an error.
  service.answerTo(listDriveChildren, () => {
    throw new Error('gone');
  });
  await driveStore.initDrive();
  expect([driveStore.currentNodeId, driveStore.error, driveStore.items.length]).toEqual([null, undefined, 4]);
});

test('what is typed and brought before the drive has come isn’t lost', async () => {
  let answer = () => {};
  service.answerTo(listDriveWorkspaces, () => new Promise((resolve) => (answer = () => resolve(workspaces))));
  service.answerTo(uploadDriveFile, () => new Promise(() => {}));
  const opening = driveStore.initDrive();
  driveStore.search('2.t');
  const uploading = driveStore.uploadFiles([
    Object.assign(new File(['x'], 'early.txt'), { webkitRelativePath: '' })
  ]);
  answer();
  await Promise.all([opening, uploading]);
  expect(driveStore.shownIds).toEqual(['2']);
  expect(service.callsOf(uploadDriveFile)).toMatchObject([{ params: { nodeId: '20' } }]);
  driveStore.uploads.dismiss();

  await driveStore.openFolder('a');
  expect(driveStore.searchQuery).toBe('');
});

test('a European company has no drives of the system, but a folder in one is its own', async () => {
  writePersistedKey('region', 'eu');
  await driveStore.initDrive();
  expect(driveStore.workspaces.map(({ name }) => name)).toEqual(['Dokumenti']);
  expect(driveStore.activeWorkspace).toMatchObject({ name: 'Dokumenti' });
  await driveStore.open({ ...folder('2027'), workspace_id: '1' });
  expect(driveStore.getScope()).toMatchObject({ view: 'files', workspaceId: '1', nodeId: '2027' });
});

test('an address that a partner has copied leads to the own folder', async () => {
  service.answerTo(listDriveChildren, () => [node('3')]);
  const place = { sharedRootId: 'a', sharedWorkspaceId: '2', mountReturnWorkspaceId: '9' };
  await driveStore.initDrive({ ...rootScope, ...place, view: 'shared', nodeId: 'a' });
  expect(driveStore.getScope()).toEqual({ ...rootScope, workspaceId: '2', nodeId: 'a' });
});

test('an address that its owner has copied leads to what he shares', async () => {
  service.answerTo(getDriveNode, () => ({ node: { ...folder('b'), workspace_id: '77' } }));
  service.answerTo(getDriveBreadcrumb, () => [
    { id: 'a', name: 'Zajedno' },
    { id: 'b', name: 'Crteži' }
  ]);
  await driveStore.initDrive({ ...rootScope, workspaceId: '77', nodeId: 'b' });
  expect(driveStore.getScope()).toMatchObject({ view: 'shared', nodeId: 'b', sharedRootId: 'a' });
  expect(driveStore.notices.current).toBeNull();
});

test('a late answer never puts one folder’s files under another’s name', async () => {
  await driveStore.initDrive();
  let answerFirst = (_nodes: DriveNode[]) => {};
  service.answerTo(listDriveChildren, ({ params }) =>
    params.nodeId === 'a' ? new Promise<DriveNode[]>((resolve) => (answerFirst = resolve)) : [node('of-b')]
  );
  const first = driveStore.openFolder('a');
  await driveStore.openFolder('b');
  answerFirst([node('of-a')]);
  await first;
  expect(driveStore.items.map(({ id }) => id)).toEqual(['of-b']);
});

test('a large folder is read in pages, and its first rows are there before the last', async () => {
  const all = Array.from({ length: 1500 }, (_, index) => node(`n${index}`));
  const seen: number[] = [];
  await driveStore.initDrive();
  service.answerTo(listDriveChildren, ({ query }) => {
    seen.push(driveStore.items.length);
    const start = all.findIndex(({ id }) => id === query.after) + 1;
    return all.slice(start, start + query.limit!);
  });
  await driveStore.openFolder('a');
  expect(driveStore.items).toHaveLength(1500);
  expect(seen).toEqual([0, 200, 1200]);
});

test('what is deleted while a folder loads doesn’t come back with an older answer', async () => {
  await driveStore.initDrive();
  service.answerTo(deleteDriveNodes, () => ({ deleted: 1, errors: [] }));
  let answer = () => {};
  service.answerTo(
    listDriveRoot,
    () => new Promise<DriveNode[]>((resolve) => (answer = () => resolve([node('1'), node('2')])))
  );
  const loading = driveStore.reload();
  await driveStore.deleteItems(['1']);
  answer();
  await loading;
  expect(driveStore.items.map(({ id }) => id)).toEqual(['2']);
});

test('whoever goes after what he has deleted finds it in the trash', async () => {
  await driveStore.initDrive();
  let answer = () => {};
  service.answerTo(
    deleteDriveNodes,
    () => new Promise((resolve) => (answer = () => resolve({ deleted: 1, errors: [] })))
  );
  service.answerTo(listDriveTrash, () => [node('1')]);
  const deleting = driveStore.deleteItems(['1']);
  await driveStore.setView('trash');
  answer();
  await deleting;
  await driveStore.filled;
  expect(driveStore.items.map(({ id }) => id)).toEqual(['1']);
});

test('what was begun in one drive can’t be taken back as the last deed in another', async () => {
  await driveStore.initDrive();
  let answer = () => {};
  service.answerTo(
    deleteDriveNodes,
    () => new Promise((resolve) => (answer = () => resolve({ deleted: 1, errors: [] })))
  );
  const deleting = driveStore.deleteItems(['1']);
  await driveStore.selectWorkspace(workspaces[0]!);
  answer();
  expect(await deleting).toMatchObject({ ok: true });
  expect(driveStore.history.undoCount).toBe(0);
});

test('whoever goes on while a link is on its way isn’t called back', async () => {
  await driveStore.initDrive();
  let answer = () => {};
  service.answerTo(
    getDriveNode,
    ({ params }) =>
      new Promise((resolve) => {
        if (params.nodeId === '9') answer = () => resolve({ node: node('9', { parent_id: 'b' }) });
        else resolve({ node: folder(params.nodeId) });
      })
  );
  service.answerTo(listDriveChildren, () => []);
  const opening = driveStore.openDeepLinkedFile('9');
  await driveStore.openFolder('a');
  answer();
  await opening;
  expect([driveStore.currentNodeId, driveStore.selection.ids]).toEqual(['a', []]);
});

test('a link to a file that is gone still leads to the drive, and one to a deleted file to the trash', async () => {
  service.answerTo(getDriveNode, () => {
    throw new Error('gone');
  });
  await driveStore.start();
  expect(await driveStore.openDeepLinkedFile('9')).toMatchObject({ ok: false });
  expect([driveStore.loading, driveStore.activeWorkspace?.name, driveStore.items.length]).toEqual([
    false,
    'Dokumenti',
    4
  ]);

  const deleted = node('9', { deleted_at: '2026-05-01T08:00:00.000Z' });
  service.answerTo(getDriveNode, () => ({ node: deleted }));
  service.answerTo(listDriveTrash, () => [deleted]);
  await driveStore.openDeepLinkedFile('9');
  expect([driveStore.view, driveStore.selection.ids]).toEqual(['trash', ['9']]);
});

test('what was moved can be put back, and only what was moved leaves the list', async () => {
  await driveStore.initDrive();
  service.answerTo(moveDriveNodes, ({ body }) => ({
    moved: 1,
    copied: 0,
    errors: body.new_parent_id === 'a' ? [{ node_id: '2', code: 'IN_TRASH', message: '' }] : []
  }));
  const result = await driveStore.moveItems('a', ['1', '2']);
  expect(result).toMatchObject({ ok: false, partial: true, succeededIds: ['1'], failedIds: ['2'] });
  await expect.poll(() => driveStore.history.undoCount).toBe(1);

  expect(await driveStore.undo()).toMatchObject({ ok: true });
  expect(service.callsOf(moveDriveNodes).at(-1)?.body).toMatchObject({
    node_ids: ['1'],
    new_parent_id: '20'
  });
  expect(driveStore.history).toMatchObject({ undoCount: 0, redoCount: 1 });
});

test('what was cut and pasted elsewhere goes back to its folder, unless nobody knows which that was', async () => {
  await driveStore.initDrive();
  let copied = 0;
  service.answerTo(moveDriveNodes, () => ({ moved: 1, copied, errors: [] }));
  service.answerTo(listDriveChildren, () => []);
  await driveStore.openFolder('a');
  const paste = (item: DriveNode) =>
    driveStore.pasteItems({ mode: 'cut', workspaceId: '2', items: [item] }, { folderId: 'a' });
  await paste(node('1'));
  await driveStore.undo();
  expect(service.callsOf(moveDriveNodes).at(-1)?.body).toMatchObject({
    node_ids: ['1'],
    new_parent_id: '20'
  });
  await paste(node('2', { parent_id: null }));
  copied = 1;
  await paste(node('3'));
  expect(driveStore.history.undoCount).toBe(0);
});

test('an undo that fails can be tried again', async () => {
  await driveStore.initDrive();
  service.answerTo(deleteDriveNodes, () => ({ deleted: 1, errors: [] }));
  await driveStore.deleteItems(['1']);
  expect(driveStore.items.some(({ id }) => id === '1')).toBe(false);

  service.answerTo(restoreDriveNodes, () => ({
    restored: 0,
    errors: [{ node_id: '1', code: 'NOT_IN_TRASH', message: '' }]
  }));
  expect(await driveStore.undo()).toMatchObject({ ok: false });
  expect(driveStore.history.undoCount).toBe(1);
});

test('nothing is asked of the service that the user may not do', async () => {
  service.answerTo(listDriveRoot, () => [node('1', { allow_mask: 1 })]);
  await driveStore.initDrive();
  expect(await driveStore.deleteItems(['1'])).toMatchObject({ code: 'permission-denied' });
  expect(await driveStore.emptyTrash()).toMatchObject({ code: 'unsupported-view' });
  await driveStore.selectWorkspace(workspaces[0]!);
  expect(await driveStore.deleteItems(['1'])).toMatchObject({ code: 'read-only' });
  expect(service.callsOf(deleteDriveNodes)).toEqual([]);
});

test('a hidden item leaves the selection', async () => {
  await driveStore.initDrive();
  driveStore.selection.set(['1', '2']);
  driveStore.search('2.t');
  expect(driveStore.selected.map(({ id }) => id)).toEqual(['2']);
});

test.each([
  ['a file of another company that it keeps to itself', { is_external_read_only: true }, 2, false, false],
  ['its sharing', { is_external_read_only: true }, 8, false, true],
  ['a file of a system drive', { workspace: system }, 2, false, false],
  ['reading it', { workspace: system }, 1, false, true],
  ['a shared file of a drive that says nothing of itself', { workspace: undefined }, 2, true, false]
])('%s', (_case, more, right, isShared, isAllowed) => {
  expect(hasItemPermission(node('1', more as Partial<DriveNode>), right, isShared)).toBe(isAllowed);
});

test('folders stand first, and numbers in names count', () => {
  const items = [node('a10'), node('A9'), folder('z'), node('b', { size_bytes: 9 })];
  const names = (key: 'name' | 'size', direction: 'asc' | 'desc') =>
    sortDriveItems(items, key, direction).map(({ id }) => id);
  expect(names('name', 'asc')).toEqual(['z', 'A9', 'a10', 'b']);
  expect(names('size', 'desc')[0]).toBe('z');
});
