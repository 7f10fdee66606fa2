import { expect, test } from 'vitest';
import {
  addDocumentComment,
  listDocumentComments,
  listDocumentHistory,
  listDocumentRelations,
  listLibrary,
  tagDocuments,
  type LibraryDocument
} from '#contract/archive-documents.ts';
import { listDuplicates, scanForDuplicates } from '#contract/archive-duplicates.ts';
import { deleteDriveNode } from '#contract/drive.ts';
import type { Query } from '#contract/endpoint.ts';
import { useService } from '../../core/service.double.ts';

const running = useService();
const signIn = () => running.person('milica.saric', 'Sava');
const named = (items: LibraryDocument[], name: string) => items.find((document) => document.name === name)!;

test('the list finds by name, tag, type and state, in any order', async () => {
  const { call } = await signIn();
  const find = async (query: Query<typeof listLibrary>) => call(listLibrary, { query });
  const all = await find({ per_page: 500 });
  expect(all.total).toBe(all.items.length);
  const lease = named(all.items, 'Aneks za lokal 2');
  expect(lease).toMatchObject({
    file_type: 'pdf',
    has_file: true,
    tags: expect.arrayContaining(['zakup']) as unknown
  });

  const paper = named(all.items, 'Reklamacija MP-1104, zapisnik');
  expect(paper).toMatchObject({
    has_file: false,
    save_duration: 2,
    create_date: `${paper.date.slice(0, 4)}-12-31`,
    place: expect.stringContaining(', ') as unknown
  });

  const names = async (query: Query<typeof listLibrary>) => (await find(query)).items.map(({ name }) => name);
  expect(await names({ search: 'mp reklamacija' })).toEqual([paper.name]);
  expect(await names({ search: 'osiguranj', tag: '#Osiguranje' })).toEqual(['Polisa osiguranja opreme']);
  expect(await names({ status: 'no_file' })).toContain(paper.name);
  // Last year's, and from March on this year's too.
  expect(new Set(await names({ status: 'expiring' }))).toEqual(new Set(['Aneks za lokal 2']));
  expect(new Set(await names({ type_id: lease.type_id! }))).toContain('Okvirni sporazum o ventilima');

  const ends = (await find({ sort: 'retention', direction: 'asc', per_page: 500 })).items.map((document) =>
    document.duration ? Number(document.date.slice(0, 4)) + document.save_duration : 9999
  );
  expect(ends).toEqual(ends.toSorted((one, other) => one - other));
  const sorted = await names({ sort: 'name', direction: 'asc', per_page: 5, page: 2 });
  expect(sorted).toEqual((await names({ sort: 'name', direction: 'asc', per_page: 10 })).slice(5));
});

test.each(['type', 'status', 'place'] as const)(
  'sorted by %s, each document stands on one page',
  async (sort) => {
    const { call } = await signIn();
    const part = async (page: number, perPage: number, direction: 'asc' | 'desc' = 'asc') =>
      (await call(listLibrary, { query: { sort, direction, page, per_page: perPage } })).items;
    const all = await part(1, 500);
    const read = async (page: number): Promise<LibraryDocument[]> => {
      const items = await part(page, 7);
      return items.length < 7 ? items : [...items, ...(await read(page + 1))];
    };
    expect((await read(1)).map(({ id }) => id)).toEqual(all.map(({ id }) => id));
    expect(new Set(all.map(({ id }) => id)).size).toBe(all.length);

    const groupOf = ({ type_name, place, status, has_file: hasFile }: LibraryDocument) =>
      ({ type: type_name, place, status: `${status} ${hasFile}` })[sort];
    const runs = (documents: LibraryDocument[]) =>
      documents.map(groupOf).filter((group, index, groups) => group !== groups[index - 1]);
    expect(runs(all)).toHaveLength(new Set(all.map(groupOf)).size);
    expect(groupOf((await part(1, 1, 'desc'))[0]!)).toBe(groupOf(all.at(-1)!));
  }
);

test('tags are one word in any spelling, and what happens to a document is remembered', async () => {
  const { call } = await signIn();
  const { items } = await call(listLibrary, { query: { search: 'izvod' } });
  const ids = items.slice(0, 2).map(({ id }) => id);
  await call(tagDocuments, { body: { ids, add: ['#Banka', ' savska '] } });
  await call(tagDocuments, { body: { ids: [ids[0]!], add: ['banka'], remove: ['SAVSKA'] } });
  const tagsOf = async (id: string) =>
    (await call(listLibrary, { query: { search: 'izvod' } })).items.find((document) => document.id === id)!
      .tags;
  expect(await tagsOf(ids[0]!)).toEqual(['Banka']);
  expect(await tagsOf(ids[1]!)).toEqual(['Banka', 'savska']);

  const params = { documentId: ids[0]! };
  await call(addDocumentComment, { params, body: { text: ' Proveriti iznos ' } });
  expect(await call(listDocumentComments, { params })).toMatchObject([
    { text: 'Proveriti iznos', author_name: 'Milica Šarić' }
  ]);
  expect((await call(listDocumentHistory, { params })).map(({ action }) => action)).toEqual([
    'untagged',
    'tagged',
    'tagged',
    'archived'
  ]);

  // Nothing is tagged where one of them belongs to somebody else.
  const stranger = await running.person('vrsac.prodaja', 'Vršac');
  expect(await stranger.call(tagDocuments, { body: { ids, add: ['tudje'] } })).toMatchObject({
    code: 'NOT_FOUND'
  });
  expect(await stranger.call(listDocumentHistory, { params })).toMatchObject({ code: 'NOT_FOUND' });
});

test('equal files are found once each, and only the copy in the drive can go', async () => {
  const { call } = await signIn();
  expect(await call(listDuplicates)).toMatchObject({ findings: [], scanned_at: null, job_id: null });
  await call(scanForDuplicates);
  await running.jobsDone();
  const { findings, scanned_at: scannedAt } = await call(listDuplicates);
  expect(scannedAt).toBeTruthy();
  const inDrive = findings.find(({ copy }) => copy.name === 'Popis opreme KONAČNO.pdf')!;
  expect(inDrive).toMatchObject({
    kind: 'drive',
    document: { name: 'Popis opreme', may_delete: false },
    copy: { may_delete: true }
  });
  expect(findings.find(({ copy }) => copy.name === 'skan-0398')).toMatchObject({
    kind: 'archive',
    document: { name: 'Polisa osiguranja opreme' },
    copy: { may_delete: false }
  });
  expect(
    await call(listDocumentRelations, { params: { documentId: inDrive.document.document_id! } })
  ).toMatchObject([{ kind: 'book_entry' }, { kind: 'drive_file', label: inDrive.copy.name, is_copy: true }]);

  await call(deleteDriveNode, { params: { nodeId: inDrive.copy.node_id } });
  expect((await call(listDuplicates)).findings.map(({ id }) => id)).not.toContain(inDrive.id);
});
