/*
 * Checks that the archive's endpoints refuse people who have no right to the records they name.
 * One test calls the endpoints by address alone, as somebody from another company and as a
 * colleague without the right. The other sends complete requests from a person who may archive for
 * his own company but names the records of another one. Both use the records that are collected in
 * `theirs` before the tests start, and both accept only 403 or 404 as an answer.
 */
import { beforeAll, expect, test } from 'vitest';
import * as books from '#contract/archive-books.ts';
import * as documents from '#contract/archive-documents.ts';
import * as duplicates from '#contract/archive-duplicates.ts';
import * as review from '#contract/archive-review.ts';
import * as signatures from '#contract/archive-signatures.ts';
import * as types from '#contract/archive-types.ts';
import * as archive from '#contract/archive.ts';
import * as deadlines from '#contract/deadlines.ts';
import { fillPath, type Endpoint } from '#contract/endpoint.ts';
import * as acts from '#contract/internal-acts.ts';
import * as registry from '#contract/registry-book.ts';
import { useService } from '../core/service.double.ts';

const running = useService();

/**
 * A contract has to stand in this list for its endpoints to be tried at all.
 */
const contracts = [
  archive,
  books,
  documents,
  duplicates,
  review,
  signatures,
  types,
  deadlines,
  acts,
  registry
];
/**
 * What counts as an endpoint is told by its shape, an object with `access`, so a new endpoint in
 * one of these contracts is tried without being named here.
 */
const endpoints = contracts
  .flatMap((contract) => Object.values<unknown>(contract))
  .filter((value): value is Endpoint => typeof value === 'object' && value !== null && 'access' in value);

/** Records of the company that the others must not reach, by the names that requests have for them. */
const theirs: Record<string, string> = {};
beforeAll(() => {
  const db = running.db();
  const companyId = running.companyId('Sava');
  // The disposal record is made here under a fixed id. The other records are looked up and must be
  // in the sample data already.
  db.insert('disposal_records', {
    id: 'record',
    company_id: companyId,
    broj: '1',
    datum: '2026-01-01',
    osnov: '',
    potpisnik: ''
  });
  // Finds one record of the company that meets the condition. If there is none, reading its id
  // throws, so the setup stops instead of testing addresses that lead nowhere. Table and condition
  // go into the SQL as they are and are meant for literals from this setup.
  const idIn = (table: string, condition = '1') =>
    String(
      db.one<{ id: string }>(`SELECT id FROM ${table} WHERE company_id = :companyId AND ${condition}`, {
        companyId
      })!.id
    );
  // The book must have entries, because entryId is taken from this very book.
  const bookId = idIn('archive_books', 'id IN (SELECT book_id FROM archive_entries)');
  // The location must have units for unitId. Another place in the sample archive, 'Magacin Zemun',
  // has none and would stop the setup.
  const locationId = idIn('storage_locations', "name = 'Podrum'");
  const groupId = idIn('document_groups', 'NOT is_system');
  // Finds a record through its parent, so that entryId lies in bookId, unitId in locationId and
  // subgroupId in groupId. An address that names both would otherwise be refused for not fitting
  // together, which says nothing about rights.
  const inside = (table: string, column: string, id: string) =>
    db.one<{ id: string }>(`SELECT id FROM ${table} WHERE ${column} = :id`, { id })!.id;
  // The keys are the parameter names in the paths of the endpoints, because fillPath gets this
  // object as it is. The requests further down use them as placeholders too.
  Object.assign(theirs, {
    companyId,
    year: '2026',
    documentId: idIn('archive_documents', "status = 'archived'"),
    waitingId: idIn('archive_documents', "status = 'review'"),
    bookId,
    entryId: inside('archive_entries', 'book_id', bookId),
    recordId: 'record',
    locationId,
    unitId: inside('storage_units', 'location_id', locationId),
    groupId,
    subgroupId: inside('document_subgroups', 'group_id', groupId),
    deadlineId: idIn('document_deadlines'),
    registryEntryId: idIn('registry_entries'),
    actId: idIn('internal_acts'),
    nodeId: String(
      db.one<{ root_id: number }>(
        'SELECT root_id FROM drive_workspaces WHERE company_id = :companyId AND NOT is_system',
        { companyId }
      )!.root_id
    )
  });
});

test.each([
  ['another company’s people', 'vrsac.prodaja', 'Sava'],
  ['a colleague without the right', 'vrsac.nabavka', 'Vršac']
])('%s are refused everywhere', async (_who, login, company) => {
  const { send, companyId } = await running.person(login, company);
  for (const { method, path } of endpoints) {
    // The companyId after the spread replaces the one in `theirs`. No body is sent, so the refusal
    // has to come before a missing body is complained about: a 400 would fail the test.
    const { status } = await send(method, fillPath(path, { ...theirs, companyId }));
    // Method and path stand on both sides only so that a failure tells which endpoint it was.
    expect([`${method} ${path}`, status]).toEqual([`${method} ${path}`, expect.toBeOneOf([403, 404])]);
  }
});

/**
 * This form and the ones after it have to stay valid as the contracts change. A request that is
 * turned away for its form, with a status other than 403 or 404, fails the test without having
 * reached the question of rights.
 */
const entry = {
  datum_upisa: '2026-01-01',
  godina_nastanka: 2026,
  sadrzaj: 'Tuđe',
  sadrzaj_id: '',
  klasifikaciona_oznaka: '1',
  rok_cuvanja: 12,
  rok_cuvanja_tip: 'YEARS',
  rok_cuvanja_uslov: '',
  broj_saglasnosti: '',
  kolicina: 1,
  kolicina_jedinica: 'kom',
  elektronski: 0,
  extension: '',
  velicina: 0,
  adresa: '',
  lokacija: '',
  skladiste: '',
  napomena: '',
  zapisnik_id: null,
  document_id: null
};
const record = { broj: '2', datum: '2026-01-01', osnov: '', potpisnik: '', napomena: null };
const registered = {
  datum_prijema: '2026-01-01',
  klasifikaciona_oznaka: '',
  sadrzaj: 'Tuđe',
  posiljalac_naziv: '',
  posiljalac_pib: '',
  primalac_naziv: '',
  primalac_pib: '',
  rok_izvrsenja: '',
  izvrsilac: '',
  datum_razresenja: '',
  napomena: '',
  drive_node_id: null
};
const type = {
  name: 'Tuđe',
  klasifikaciona_oznaka: '',
  broj_saglasnosti: '',
  saving_duration: 12,
  rok_cuvanja_tip: 'YEARS',
  rok_cuvanja_uslov: ''
};

/** What a request sends that would be right for the company itself. `$` stands before its records. */
const requests: [Endpoint, object?][] = [
  [archive.getDocumentFile],
  [archive.suggestNodeType],
  [books.getArchiveBook],
  [books.updateArchiveBook, { name: 'A', year: 2026, document_types: '["$subgroupId"]', company_id: '$own' }],
  [books.deleteArchiveBook],
  [books.syncArchiveBook, { id: '$bookId', company_id: '$own' }],
  [books.listTranscriptIssues],
  [books.keepTranscript, { state: '' }],
  [books.listBookEntries],
  [books.addBookEntry, entry],
  [books.getBookEntry],
  [books.editBookEntry, { ...entry, version: 1 }],
  [books.assignDisposal, { ids: ['$entryId'], zapisnik_id: null }],
  [books.deleteBookEntries, { ids: ['$entryId'] }],
  [books.getEntryDocuments],
  [books.editDisposal, record],
  [books.deleteDisposal],
  [books.disposeOfEntries, { ...record, item_ids: ['$entryId'] }],
  [books.listDisposalEntries],
  [documents.getLibraryDocument],
  [documents.tagDocuments, { ids: ['$documentId'], add: ['tuđe'] }],
  [documents.listDocumentHistory],
  [documents.listDocumentRelations],
  [documents.listDocumentComments],
  [documents.addDocumentComment, { text: 'Tuđe' }],
  [
    review.reviewDocuments,
    { documents: [{ id: '$waitingId', type_id: '$subgroupId', date: '2026-01-01', name: 'A' }] }
  ],
  [review.suggestReviewType],
  [types.renameDocumentGroup, { name: 'Tuđe', company_id: '$own' }],
  [types.addDocumentSubgroup, { ...type, group_id: '$groupId', company_id: '$own' }],
  [types.editDocumentSubgroup, { ...type, company_id: '$own' }],
  [types.moveDocumentSubgroup, { new_group_id: '$groupId', company_id: '$own' }],
  [types.editStorageLocation, { name: 'Tuđe', address: '' }],
  [types.deleteStorageLocation],
  [types.addStorageUnit, { name: 'Tuđe' }],
  [types.editStorageUnit, { name: 'Tuđe' }],
  [types.moveStorageUnit, { location_id: '$locationId' }],
  [types.deleteStorageUnit],
  [deadlines.setDeadlineState, { state: 'completed' }],
  [deadlines.setDeadlineReminders, { reminders: [1] }],
  [acts.getInternalActPdf],
  [registry.addRegistryEntry, { ...registered, year: 2026, drive_node_id: '$nodeId' }],
  [registry.getRegistryEntry],
  [registry.editRegistryEntry, { ...registered, version: 1 }],
  [registry.deleteRegistryEntry]
];

test('who archives for one company reaches no record of another one, wherever he names it', async () => {
  const { send, call, companyId } = await running.person('vrsac.prodaja', 'Vršac');
  // True if the path has a parameter besides the company and the year: `:bookId` counts, while a
  // path with only `:companyId` and `:year` does not.
  const named = (endpoint: Endpoint) => /:(?!companyId|year)/.test(endpoint.path);
  // An endpoint that names a record but has no line in `requests` is reported here, so a new one
  // cannot be forgotten. The comparison is by identity and needs the endpoint objects of the
  // contracts themselves.
  const untried = endpoints.filter((known) => named(known) && !requests.some(([tried]) => tried === known));
  expect(untried).toEqual([]);

  // Placeholders are replaced in the JSON text, so they work at any depth, as in `ids:
  // ['$entryId']`. `$own` becomes the caller's company and any other name is looked up in
  // `theirs`, where it has to be a key.
  const sent = (body: object) =>
    JSON.parse(
      JSON.stringify(body).replace(/\$(\w+)/g, (_, name: string) =>
        name === 'own' ? companyId : theirs[name]!
      )
    ) as object;
  const tryIt = async ({ method, path }: Endpoint, body?: object, own = {}) => {
    // The address carries the caller's own company, for which he has the right, so what is left to
    // refuse is the record. Values in `own` come last and can put a record of his in place of a
    // foreign one.
    const address = fillPath(path, { ...theirs, companyId, ...own });
    const { status } = await send(method, address, body && sent(body));
    expect([`${method} ${path}`, status]).toEqual([`${method} ${path}`, expect.toBeOneOf([403, 404])]);
  };
  for (const [endpoint, body] of requests) await tryIt(endpoint, body);

  const [group] = await call(types.listDocumentGroups);
  // Here the request succeeds, since the book is his own. Of the two types it lists, only his own
  // subgroup is kept and the foreign one is dropped.
  const book = await call(books.createArchiveBook, {
    body: {
      name: 'Knjiga',
      year: 2026,
      company_id: companyId,
      document_types: JSON.stringify([group!.subgroups[0]!.id, theirs.subgroupId])
    }
  });
  expect(JSON.parse(book.document_types)).toEqual([group!.subgroups[0]!.id]);
  // With his own book in the address, the next two requests name a foreign record in the body
  // alone: first a disposal record, then a document.
  const own = { bookId: book.id };
  await tryIt(books.addBookEntry, { ...entry, zapisnik_id: '$recordId' }, own);
  await tryIt(books.addBookEntry, { ...entry, document_id: '$documentId' }, own);
});
