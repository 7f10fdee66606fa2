import { beforeEach, expect, test } from 'vitest';
import {
  disconnectMicrosoftFiles,
  getTeamsNotifications,
  listMicrosoftDrives,
  listMicrosoftFilesConnections,
  listMicrosoftItems,
  saveTeamsNotifications
} from '#contract/microsoft365.ts';
import { useAnswers } from '#core/answers.double.ts';
import { confirmState } from '#core/confirm.svelte.ts';
import { refused } from '#core/refused-request.double.ts';
import { MicrosoftFiles } from './files.svelte.ts';
import { mappingsFrom } from './identity.svelte.ts';
import { TeamsNotifications } from './teams.svelte.ts';

const service = useAnswers();
beforeEach(() => service.reset());

test('roles are saved by their names, the later of two for the same one', () => {
  const rows = [
    { entraRole: 'Finance', companyRole: '1' },
    { entraRole: ' Finance ', companyRole: '2' },
    { entraRole: 'Sales', companyRole: '' },
    { entraRole: ' ', companyRole: '3' }
  ];
  expect(mappingsFrom(rows)).toEqual({ Finance: '2' });
});

const account = (id: string) => ({
  id,
  google_email: `${id}@firma.rs`,
  owner_name: '',
  is_signed_out: false
});
const folder = (id: string) => ({ id, name: id, is_folder: true, size: 0, updated_at: null });
const names = ({ path }: MicrosoftFiles) => path.map(({ name }) => name);

/** Two accounts, each with one drive whose folders hold one another. */
async function openFiles() {
  let connections = [account('ana'), account('marko')];
  service.answerTo(listMicrosoftFilesConnections, () => ({ connections }));
  service.answerTo(listMicrosoftDrives, ({ params }) => ({
    drives: [{ id: `${params.microsoftConnectionId}-drive`, name: 'OneDrive', driveType: 'business' }]
  }));
  service.answerTo(listMicrosoftItems, ({ query }) => ({
    items: [folder(query.parent_id ? `${query.parent_id}/x` : 'A')],
    next: null
  }));
  service.answerTo(disconnectMicrosoftFiles, ({ params }) => {
    connections = connections.filter(({ id }) => id !== params.microsoftConnectionId);
  });
  const files = new MicrosoftFiles();
  await files.load();
  await expect.poll(() => files.items.rows).toHaveLength(1);
  return files;
}

test('the path follows the folders that are entered, and leads back', async () => {
  const files = await openFiles();
  await files.openFolder(folder('A'));
  await files.openFolder(folder('B'));
  expect(names(files)).toEqual(['A', 'B']);
  await files.openFolder(folder('A'));
  expect(names(files)).toEqual(['A']);
  await files.runTest();
  expect(files).toMatchObject({ path: [], test: 'success' });
});

test('a late answer doesn’t come into the folder that was opened since', async () => {
  const files = await openFiles();
  const late = Promise.withResolvers<void>();
  service.answerTo(listMicrosoftItems, async ({ query }) => {
    if (query.parent_id === 'slow') await late.promise;
    return { items: [folder(`in ${query.parent_id}`)], next: null };
  });
  const slow = files.openFolder(folder('slow'));
  await files.openFolder(folder('fast'));
  late.resolve();
  await slow;
  expect(names(files)).toEqual(['fast']);
  expect(files.items.rows).toMatchObject([{ name: 'in fast' }]);
});

test('whoever asks for more while another folder opens gets more of the one that he sees', async () => {
  const files = await openFiles();
  service.answerTo(listMicrosoftItems, ({ query }) => ({
    items: [folder(`${query.parent_id || 'root'} ${query.after ?? 'start'}`)],
    next: query.after ? null : 'more'
  }));
  await files.openRoot();
  const opening = files.openFolder(folder('B'));
  await Promise.all([opening, files.items.loadMore()]);
  expect(files.items.rows.map(({ id }) => id)).toEqual(['root start', 'root more']);
  expect(files.path).toEqual([]);
});

test('after an account is disconnected another one is chosen, or none', async () => {
  const files = await openFiles();
  for (const next of ['marko', '']) {
    const isDone = files.disconnect.start(files.connection!);
    await confirmState.confirm();
    await isDone;
    expect(files.connectionId).toBe(next);
  }
  expect(files).toMatchObject({ drives: [], driveId: '', path: [], sites: undefined });
  expect(files.items.rows).toEqual([]);
});

test('what is chosen while the last choice is still being saved stays, and can be saved too', async () => {
  const settings = (event_types: string[]) => ({ settings: { enabled: true, event_types } });
  service.answerTo(getTeamsNotifications, () => settings([]));
  service.answerTo(saveTeamsNotifications, ({ body }) => settings(body.event_types));
  const teams = new TeamsNotifications();
  await teams.load();
  teams.choose('invoice_received', true);
  const saving = teams.save();
  teams.choose('payable_submitted', true);
  await saving;
  expect(teams).toMatchObject({ events: ['invoice_received', 'payable_submitted'], isChanged: true });
  await teams.save();
  expect(teams.isChanged).toBe(false);
});

test('what two people have chosen for the channel holds together', async () => {
  let stored = { enabled: true, event_types: ['invoice_received'], version: 1 };
  service.answerTo(getTeamsNotifications, () => ({ settings: stored }));
  service.answerTo(saveTeamsNotifications, ({ body }) => {
    if (body.version !== stored.version) throw refused(409, { code: 'VERSION_CONFLICT' });
    stored = { enabled: body.enabled, event_types: body.event_types, version: stored.version + 1 };
    return { settings: stored };
  });
  const teams = new TeamsNotifications();
  await teams.load();
  stored = { ...stored, event_types: ['invoice_received', 'member_joined'], version: 2 };
  teams.choose('payable_submitted', true);
  await teams.save();
  expect(stored.version).toBe(2);
  await teams.save();
  expect(stored.event_types).toEqual(['invoice_received', 'member_joined', 'payable_submitted']);
});
