/*
 * Tests archive books from the first entry to handover and disposal, through the calls that the
 * service offers. Helpers make a type, a book and documents, and sync starts the job and waits for
 * it, as entries appear only then. Tests share companies, and a company has one book for a year,
 * so the tests keep to years of their own. Where a state can't be reached through a call, or a
 * failure is needed, the database is changed directly.
 */
import { v7 as newId } from 'uuid';
import { expect, test, vi } from 'vitest';
import {
  addDocumentSubgroup,
  editDocumentSubgroup,
  importDocumentTypes,
  listDocumentGroups,
  renameDocumentGroup,
  addStorageLocation,
  addStorageUnit,
  editStorageUnit
} from '#contract/archive-types.ts';
import { listClosedYears } from '#contract/archive.ts';
import { getLibraryDocument } from '#contract/archive-documents.ts';
import {
  addBookEntry,
  addDisposal,
  assignDisposal,
  createArchiveBook,
  deleteArchiveBook,
  deleteBookEntries,
  deleteDisposal,
  disposeOfEntries,
  editBookEntry,
  editDisposal,
  getArchiveBook,
  getBookEntry,
  getEntryDocuments,
  keepTranscript,
  listBookEntries,
  listExpiredEntries,
  listTranscriptIssues,
  submitTranscript,
  syncArchiveBook,
  unlockYear,
  type ArchiveBookEntry,
  type EntryForm
} from '#contract/archive-books.ts';
import { useService } from '../../core/service.double.ts';

const running = useService();
const { db } = running;
/** A company without samples in its archive. */
const ana = () => running.person('ana.kovac', 'Bilans');
type Person = Awaited<ReturnType<typeof ana>>;

/**
 * Adds a type to the first group that isn't the system's, with a period of 24 months. The form
 * comes back with the id because an edit sends the whole form again, with single fields changed.
 */
async function newType({ call }: Person, changes = {}) {
  const group = (await call(listDocumentGroups)).find(({ is_system }) => !is_system)!;
  const form = {
    name: 'Dnevnici smena',
    saving_duration: 24,
    klasifikaciona_oznaka: 'IX-1',
    broj_saglasnosti: '',
    rok_cuvanja_tip: 'YEARS' as const,
    rok_cuvanja_uslov: '',
    ...changes
  };
  const { id } = await call(addDocumentSubgroup, { body: { group_id: group.id, ...form } });
  return { id, form };
}

/**
 * Gives back the bare answer, so a test can look at a refusal such as BOOK_EXISTS too.
 */
async function newBook({ call, companyId }: Person, year: number, typeId: string) {
  const body = {
    name: `Arhivska knjiga ${year}`,
    year,
    document_types: JSON.stringify([typeId]),
    company_id: companyId
  };
  return call(createArchiveBook, { body });
}

/**
 * The ending is in capitals on purpose: the entry is expected to show it as 'pdf'. Extra fields
 * such as a duration go in through more.
 */
async function archive({ send }: Person, typeId: string, date: string, more = {}) {
  const form = new FormData();
  const fields = { name: 'Smena', type_id: typeId, date, ...more };
  for (const [name, value] of Object.entries(fields)) form.set(name, value);
  form.set('file', new Blob(['Smena']), 'smena.PDF');
  const { body } = await send('POST', '/archive/documents', form);
  return (body as { id: string }).id;
}

/**
 * Waits until the jobs are done, so the entries can be read right afterwards. A refusal is handed
 * back for the test to check.
 */
async function sync({ call, companyId }: Person, bookId: string) {
  const answer = await call(syncArchiveBook, { body: { id: bookId, company_id: companyId } });
  await running.jobsDone();
  return answer;
}

const entriesOf = async ({ call }: Person, bookId: string) =>
  (await call(listBookEntries, { params: { bookId } })).items;

/**
 * An entry on paper that nothing keeps from being handed over: it has a code, a quantity, a period
 * and a place. Tests spoil one field at a time. Material of 2020 kept for 36 months is also long
 * due for disposal.
 */
const paper: EntryForm = {
  datum_upisa: '2021-02-01',
  godina_nastanka: 2020,
  sadrzaj: 'Dopisi',
  sadrzaj_id: '',
  klasifikaciona_oznaka: 'VII-1',
  rok_cuvanja: 36,
  rok_cuvanja_tip: 'YEARS',
  rok_cuvanja_uslov: '',
  broj_saglasnosti: '',
  kolicina: 1,
  kolicina_jedinica: 'fascikla',
  elektronski: 0,
  extension: '',
  velicina: 0,
  adresa: '',
  lokacija: 'Podrum',
  skladiste: 'Orman 2',
  napomena: '',
  zapisnik_id: null,
  document_id: null
};

/**
 * An edit sends the form's fields alone, so what the service adds, such as the id, the version and
 * redni_broj, is left out. The keys of paper serve as the list of fields.
 */
const formOf = (entry: ArchiveBookEntry) => {
  const fields = Object.keys(paper) as (keyof EntryForm)[];
  return Object.fromEntries(fields.map((field) => [field, entry[field]])) as EntryForm;
};

test('a synchronisation keeps entries, numbers and what people have corrected', async () => {
  const person = await ana();
  const { call } = person;
  const { id: typeId, form } = await newType(person);
  const { id: bookId } = await newBook(person, 2022, typeId);
  expect(await newBook(person, 2022, typeId)).toMatchObject({ code: 'BOOK_EXISTS' });

  const place = await call(addStorageLocation, { body: { name: 'Podrum', address: 'Bulevar 12' } });
  const unit = await call(addStorageUnit, { params: { locationId: place.id }, body: { name: 'Kutija 1' } });
  // The first two dates lie within 2022, the second on its last day, while 2023-01-01 belongs to
  // the next book. Two documents are therefore expected in this one.
  const [, onPaper] = [
    await archive(person, typeId, '2022-01-10'),
    await archive(person, typeId, '2022-12-31'),
    await archive(person, typeId, '2023-01-01')
  ];
  // Puts one document into the box. Type and year are the same, so it is the place alone that
  // makes two entries out of them.
  db().run('UPDATE archive_documents SET storage_id = :unit WHERE id = :onPaper', { unit: unit.id, onPaper });
  await sync(person, bookId);
  const [files, box] = await entriesOf(person, bookId);
  expect(files).toMatchObject({
    redni_broj: 1,
    elektronski: 1,
    kolicina: 1,
    extension: 'pdf',
    rok_cuvanja: 24
  });
  expect(box).toMatchObject({ redni_broj: 2, elektronski: 0, skladiste: 'Kutija 1', lokacija: 'Podrum' });

  // Corrected by hand, and everything that the key could be read from has another name.
  const edit = {
    ...formOf(files!),
    sadrzaj: 'Dnevnici rada',
    napomena: 'Proveriti',
    version: files!.version
  };
  await call(editBookEntry, { params: { entryId: files!.id }, body: edit });
  // The first edit has raised the version, so the same form sent again is out of date and must not
  // overwrite anything.
  expect(await call(editBookEntry, { params: { entryId: files!.id }, body: edit })).toMatchObject({
    code: 'VERSION_CONFLICT'
  });
  // The type gets a new name and period and the box a new name. If entries were recognised by
  // names, the next synchronisation would make new ones.
  await call(editDocumentSubgroup, {
    params: { subgroupId: typeId },
    body: { ...form, name: 'Smene', saving_duration: 60 }
  });
  await call(editStorageUnit, { params: { unitId: unit.id }, body: { name: 'Kutija 9' } });
  await archive(person, typeId, '2022-06-01');
  await sync(person, bookId);
  const after = await entriesOf(person, bookId);
  expect(after).toHaveLength(2);
  // The corrected title and the note stay, although the type is now called 'Smene'. The period
  // wasn't corrected and follows the type from 24 to 60, and the document of June joins the first
  // one.
  expect(after[0]).toMatchObject({
    id: files!.id,
    sadrzaj: 'Dnevnici rada',
    napomena: 'Proveriti',
    kolicina: 2,
    rok_cuvanja: 60
  });
  // Nobody has touched this entry, so it takes over both new names and keeps its id.
  expect(after[1]).toMatchObject({ id: box!.id, sadrzaj: 'Smene', skladiste: 'Kutija 9' });
  const params = { entryId: files!.id };
  const { documents } = await call(getEntryDocuments, { params });
  expect(documents).toHaveLength(2);
  // The list goes on after the given document, while total still counts both.
  expect(await call(getEntryDocuments, { params, query: { after: documents[0]!.id } })).toMatchObject({
    documents: [{ id: documents[1]!.id }],
    total: 2
  });

  // A deleted entry's number is never given again.
  await call(deleteBookEntries, { body: { ids: [box!.id] } });
  await sync(person, bookId);
  // The box's document is listed anew under 3, since 2 went with the deleted entry.
  expect((await entriesOf(person, bookId)).map(({ redni_broj }) => redni_broj)).toEqual([1, 3]);
});

test('a year that was handed over changes only by what is disposed of', async () => {
  const person = await ana();
  const { call, companyId } = person;
  const { id: typeId } = await newType(person);
  const { id: bookId } = await newBook(person, 2020, typeId);
  const params = { bookId };
  const year = { year: '2020' };
  // A book without entries can't be handed over.
  expect(await call(submitTranscript, { params: year })).toMatchObject({ code: 'NOT_READY' });
  const entry = await call(addBookEntry, { params, body: paper });
  const { state } = await call(getArchiveBook, { params });
  // Tells the service which state of the book the transcript was made from. The edit that follows
  // changes the state, and so the transcript no longer fits.
  await call(keepTranscript, { params, body: { state } });
  // Somebody corrects it while a colleague carries the transcript to the archive.
  const edited = { ...formOf(entry), napomena: 'Dva primerka', version: entry.version };
  const { version } = await call(editBookEntry, { params: { entryId: entry.id }, body: edited });
  expect(await call(submitTranscript, { params: year })).toMatchObject({ code: 'TRANSCRIPT_OLD' });
  const corrected = await call(getArchiveBook, { params });
  expect(corrected.is_downloaded).toBe(false);
  // A transcript of the corrected state makes the handover possible again.
  await call(keepTranscript, { params, body: { state: corrected.state } });
  await call(submitTranscript, { params: year });

  expect(await call(listClosedYears)).toEqual([2020]);

  const locked = { code: 'YEAR_LOCKED' };
  const entryId = { entryId: entry.id };
  expect(await call(addBookEntry, { params, body: paper })).toMatchObject(locked);
  // Sends the current version, so the refusal comes from the lock and not from a version conflict.
  expect(
    await call(editBookEntry, { params: entryId, body: { ...edited, napomena: 'Kasno', version } })
  ).toMatchObject(locked);
  expect(await call(deleteBookEntries, { body: { ids: [entry.id] } })).toMatchObject(locked);
  expect(await sync(person, bookId)).toMatchObject(locked);
  expect(await call(deleteArchiveBook, { params })).toMatchObject(locked);

  // Two people go through the same list.
  const expired = await call(listExpiredEntries, { query: { year: 2020 } });
  expect(expired.map(({ id }) => id)).toEqual([entry.id]);
  // The number has spaces around it, which are expected to be gone once it is stored. The date
  // counts too: a number is taken only within its year.
  const record = { broj: ' IZ-1 ', datum: '2026-04-14', osnov: '', potpisnik: '', napomena: null };
  const body = { ...record, item_ids: [entry.id] };
  const first = await call(disposeOfEntries, { body });
  expect(first).toEqual({ id: expect.any(String) as string, version: 1 });
  // The second person's list is out of date. The entry is already on a record, and the query below
  // shows that the refused attempt left no second record.
  expect(await call(disposeOfEntries, { body })).toMatchObject({ code: 'HAS_RECORD' });
  expect(db().all('SELECT broj FROM disposal_records WHERE company_id = :companyId', { companyId })).toEqual([
    { broj: 'IZ-1' }
  ]);
  // 'iz-1' is the same number as 'IZ-1' in the same year, whatever the case of its letters; a
  // record of 2027 may have it again.
  const namesake = await call(addDisposal, { body: { ...record, broj: 'iz-1', datum: '2026-12-31' } });
  expect(namesake).toMatchObject({ code: 'NUMBER_TAKEN' });
  expect(await call(addDisposal, { body: { ...record, datum: '2027-01-01' } })).toMatchObject({ version: 1 });
  const older = { ...record, broj: 'IZ-1' };
  // Inserted past the check, to have two records with one number. Editing one of them must still
  // work as long as its own number stays the same.
  db().insert('disposal_records', { id: `${first.id}-older`, company_id: companyId, ...older });
  const changed = { params: { recordId: first.id }, body: { ...record, napomena: 'Uništeno' } };
  expect(await call(editDisposal, changed)).toMatchObject({ version: 2 });

  await call(unlockYear, { params: year, body: { reason: 'Pogrešan broj' } });
  // An open year isn't enough: the disposal record still names the entry.
  expect(await call(deleteBookEntries, { body: { ids: [entry.id] } })).toMatchObject({ code: 'HAS_RECORD' });
  // Its numbers stand in the transcript.
  expect(await call(deleteArchiveBook, { params })).toMatchObject({ code: 'WAS_HANDED_OVER' });
  // Without its record the entry is free again and comes back to the list of expired ones.
  await call(deleteDisposal, { params: { recordId: first.id } });
  expect(await call(listExpiredEntries, { query: { year: 2020 } })).toHaveLength(1);
});

test('each entry says first what keeps it from being handed over, then what deserves a look', async () => {
  const person = await ana();
  const { call } = person;
  const params = { bookId: (await newBook(person, 2024, (await newType(person)).id)).id };
  const noPlace = { lokacija: '', skladiste: '' };
  // The order here gives the numbers 1 to 5: no place, nothing wrong, no quantity, no period, and
  // neither code nor quantity.
  for (const changes of [
    noPlace,
    {},
    { kolicina: 0 },
    { rok_cuvanja: 0 },
    { klasifikaciona_oznaka: '', kolicina: 0 }
  ]) {
    await call(addBookEntry, { params, body: { ...paper, ...changes } });
  }
  const items = await call(listTranscriptIssues, { params });
  // Entries that can't be handed over come first, in the order of their numbers, and the missing
  // place, which is only a warning, comes last. Entry 5 lacks two things and names the code, and
  // entry 2 isn't listed.
  expect(items.map(({ redni_broj, issue }) => [redni_broj, issue])).toEqual([
    [3, 'quantity'],
    [4, 'retention'],
    [5, 'code'],
    [1, 'place']
  ]);
  expect(await call(getArchiveBook, { params })).toMatchObject({ blockers: 3, warnings: 1 });
});

test('an entry says which system its files come from', async () => {
  const person = await ana();
  const exchange = (await person.call(listDocumentGroups)).find(({ is_system }) => is_system)!;
  // Uses a type from the group of the system, whose name the entry is expected to give as its
  // source.
  const typeId = exchange.subgroups[0]!.id;
  const { id: bookId } = await newBook(person, 2025, typeId);
  await archive(person, typeId, '2025-05-01');
  await sync(person, bookId);
  const [entry] = await entriesOf(person, bookId);
  expect(entry).toMatchObject({ izvor: exchange.name, elektronski: 1 });
  // It is the same entry next time, with its documents.
  await sync(person, bookId);
  // Compared as a whole, so a second synchronisation with nothing new may change no field, not
  // even the version.
  expect(await entriesOf(person, bookId)).toEqual([entry]);
  const { documents } = await person.call(getEntryDocuments, { params: { entryId: entry!.id } });
  expect(documents).toHaveLength(1);
});

test('what breaks off in the middle is finished once, and a disposal not begun', async () => {
  const person = await ana();
  const { call, companyId } = person;
  const types = [(await newType(person)).id, (await newType(person, { name: 'Dnevnici vozila' })).id];
  for (const typeId of types) await archive(person, typeId, '2023-05-01');
  const body = {
    name: 'Knjiga',
    year: 2023,
    document_types: JSON.stringify(types),
    company_id: companyId
  };
  const { id: bookId } = await call(createArchiveBook, { body });
  // The trigger makes the database refuse one chosen write, which stands for a failure halfway
  // through. It must be dropped before the next attempt.
  const breakOff = (when: string) =>
    db().run(`CREATE TRIGGER broken ${when} BEGIN SELECT RAISE(ABORT, 'The disk is gone'); END`);
  const mend = () => db().run('DROP TRIGGER broken');
  // The failure is expected, so its report is kept out of the test's output.
  vi.spyOn(console, 'error').mockImplementation(() => {});

  // The entry of the first type could be written and only the second fails. That none is left
  // afterwards shows that a synchronisation counts as a whole.
  breakOff("BEFORE INSERT ON archive_entries WHEN new.sadrzaj = 'Dnevnici vozila'");
  await sync(person, bookId);
  expect(await entriesOf(person, bookId)).toEqual([]);
  mend();
  await sync(person, bookId);
  const entries = await entriesOf(person, bookId);
  // The next attempt starts at 1, so the one that failed has used up no number.
  expect(entries.map(({ redni_broj, sadrzaj }) => [redni_broj, sadrzaj])).toEqual([
    [1, 'Dnevnici smena'],
    [2, 'Dnevnici vozila']
  ]);

  // Fails at the second of two entries. The first must be without a record again, and the record
  // itself must be gone.
  breakOff('BEFORE UPDATE OF zapisnik_id ON archive_entries WHEN new.redni_broj = 2');
  const ids = entries.map(({ id }) => id);
  const record = { broj: 'IZ-9', datum: '2026-04-14', osnov: '', potpisnik: '', napomena: null };
  await call(disposeOfEntries, { body: { ...record, item_ids: ids } });
  mend();
  expect((await entriesOf(person, bookId)).map(({ zapisnik_id }) => zapisnik_id)).toEqual([null, null]);
  expect(db().one("SELECT 1 FROM disposal_records WHERE broj = 'IZ-9'")).toBeUndefined();
});

// The last column says whether the entry may be disposed of. 36 months from 2022 are over, while
// 1200 months are a hundred years. A period of 0 under 'YEARS' means that nobody has chosen one,
// and not that it is over.
test.each<[string, Partial<EntryForm>, offered: boolean]>([
  ['whose period is over', { godina_nastanka: 2022, rok_cuvanja: 36 }, true],
  ['whose period ends later', { godina_nastanka: 2022, rok_cuvanja: 1200 }, false],
  ['whose period nobody has chosen', { rok_cuvanja: 0 }, false],
  ['that is kept for ever', { rok_cuvanja_tip: 'PERMANENT' }, false],
  ['that goes to the archive', { rok_cuvanja_tip: 'UNTIL_ARCHIVE_HANDOVER' }, false],
  ['with a condition, which a person checks', { rok_cuvanja_tip: 'UNTIL_CONDITION' }, true]
])('for disposal: material %s', async (_what, changes, offered) => {
  const person = await ana();
  const { call } = person;
  const known = db().one<{ id: string }>(
    'SELECT id FROM archive_books WHERE year = 2021 AND company_id = :id',
    {
      id: person.companyId
    }
  );
  // The cases take turns with one book for 2021: whichever finds none makes it, and a second one
  // would be refused.
  const bookId = known?.id ?? (await newBook(person, 2021, (await newType(person)).id)).id;
  const { id } = await call(addBookEntry, { params: { bookId }, body: { ...paper, ...changes } });
  const expired = await call(listExpiredEntries, { query: { year: 2021 } });
  expect(expired.some((entry) => entry.id === id)).toBe(offered);
  // The entry's id serves as the record's number, so the cases don't take each other's numbers.
  const body = { broj: id, datum: '2026-04-14', osnov: '', potpisnik: '', napomena: null, item_ids: [id] };
  if (!offered) expect(await call(disposeOfEntries, { body })).toMatchObject({ code: 'NOT_EXPIRED' });

  const record = await call(addDisposal, { body });
  const disposed = { ...paper, ...changes, zapisnik_id: record.id };
  const params = { bookId, entryId: id };
  // A record can also be reached by assigning it, by editing the entry and by adding an entry that
  // names it already. These ways must hold to the same rule as disposeOfEntries.
  for (const answer of [
    await call(assignDisposal, { body: { ids: [id], zapisnik_id: record.id } }),
    await call(editBookEntry, { params, body: disposed }),
    await call(addBookEntry, { params, body: disposed })
  ]) {
    expect(answer.code).toBe(offered ? undefined : 'NOT_EXPIRED');
  }
  if (!offered) return;
  const forEver = { ...disposed, rok_cuvanja_tip: 'PERMANENT' as const };
  // An entry on a record can't be turned into one that is kept for ever, as that would get round
  // the rule from the other side.
  expect(await call(editBookEntry, { params, body: forEver })).toMatchObject({ code: 'NOT_EXPIRED' });
  // Null takes the entry off its record again.
  await call(assignDisposal, { body: { ids: [id], zapisnik_id: null } });
  expect((await call(getBookEntry, { params })).zapisnik_id).toBeNull();
});

test('no archived document is missing from a book that is handed over', async () => {
  const person = await running.person('vrsac.prodaja', 'Vršac');
  const { call } = person;
  const { id: typeId } = await newType(person);
  const { id: bookId } = await newBook(person, 2021, typeId);
  const params = { bookId };
  // Asked anew each time, since the state changes with the book.
  const state = async () => (await call(getArchiveBook, { params })).state;
  const first = await archive(person, typeId, '2021-03-01');
  await sync(person, bookId);
  const [old] = await entriesOf(person, bookId);
  const record = { broj: '1', datum: '2026-04-14', osnov: '', potpisnik: '', napomena: null };
  // From here on the first entry is settled. A document that comes later must not be added to
  // material already disposed of.
  await call(disposeOfEntries, { body: { ...record, item_ids: [old!.id] } });
  await call(keepTranscript, { params, body: { state: await state() } });
  expect(await call(getArchiveBook, { params })).toMatchObject({ is_downloaded: true, unlisted: 0 });

  // It comes while the transcript is on its way.
  const late = await archive(person, typeId, '2021-04-01');
  const year = { year: '2021' };
  // The late document is in no entry yet. That alone makes the transcript out of date, though the
  // entries haven't changed.
  expect(await call(getArchiveBook, { params })).toMatchObject({ is_downloaded: false, unlisted: 1 });
  expect(await call(submitTranscript, { params: year })).toMatchObject({ code: 'TRANSCRIPT_OLD' });
  await sync(person, bookId);
  const entries = await entriesOf(person, bookId);
  const listed = await Promise.all(
    entries.map(({ id: entryId }) => call(getEntryDocuments, { params: { entryId } }))
  );
  // The late document gets an entry of its own, and the disposed one keeps its single document and
  // its quantity of 1.
  expect(listed.map(({ documents }) => documents.map(({ id }) => id))).toEqual([[first], [late]]);
  expect(entries.map(({ kolicina }) => kolicina)).toEqual([1, 1]);

  await call(keepTranscript, { params, body: { state: await state() } });
  expect((await call(submitTranscript, { params: year })).code).toBeUndefined();
});

test('new types join each open book, and a closed one when it is opened again', async () => {
  const person = await ana();
  const { call, companyId } = person;
  const typesOf = async (bookId: string) =>
    JSON.parse((await call(getArchiveBook, { params: { bookId } })).document_types) as string[];
  const { id: chosen } = await newType(person);
  // All others were left out.
  const open = await newBook(person, 2026, chosen);
  const closed = await newBook(person, 2027, chosen);
  // Written directly, because a book without entries can't be handed over through
  // submitTranscript.
  const lock = { id: newId(), company_id: companyId, year: 2027, locked_at: '2028-04-20T10:00:00Z' };
  db().insert('archive_year_locks', lock);
  const { id: added } = await newType(person, { name: 'Dnevnici vozila' });
  // The open book gets the new type at once. The closed one stays as it was handed over and
  // catches up when its year is unlocked.
  expect(await typesOf(open.id)).toEqual([chosen, added]);
  expect(await typesOf(closed.id)).toEqual([chosen]);
  await call(unlockYear, { params: { year: '2027' }, body: { reason: 'Dopuna' } });
  expect(await typesOf(closed.id)).toEqual([chosen, added]);
});

test("a type's new period holds for its documents and their entry alike, except in closed years", async () => {
  const person = await running.person('vrsac.prodaja', 'Vršac');
  const { call, companyId } = person;
  const { id: typeId, form } = await newType(person, { name: 'Putni nalozi' });
  const { id: bookId } = await newBook(person, 2024, typeId);
  // Three documents of one type: in a year with an open book, in a year without a book, and in one
  // that is closed below.
  const years = { open: '2024-05-01', withoutBook: '2025-05-01', closed: '2020-05-01' };
  const documents = Object.fromEntries(
    await Promise.all(
      Object.entries(years).map(async ([name, day]) => [name, await archive(person, typeId, day)] as const)
    )
  );
  // This one has a period chosen for itself, 36 months instead of the type's 24, and must keep it
  // when the type changes.
  const chosen = await archive(person, typeId, '2024-06-01', { duration: '36' });
  await sync(person, bookId);
  const lock = { id: newId(), company_id: companyId, year: 2020, locked_at: '2021-04-20T10:00:00Z' };
  // The year is closed after its document was archived and before the type is edited, which is the
  // order the test depends on.
  db().insert('archive_year_locks', lock);

  const period = { ...form, saving_duration: 60 };
  await call(editDocumentSubgroup, { params: { subgroupId: typeId }, body: period });
  const monthsOf = async (documentId: string) =>
    (await call(getLibraryDocument, { params: { documentId } })).duration;
  // The type goes from 24 to 60 months. Documents follow with or without a book, the closed year
  // stays at 24 and the chosen period at 36.
  expect(await monthsOf(documents.open!)).toBe(60);
  expect(await monthsOf(documents.withoutBook!)).toBe(60);
  expect(await monthsOf(documents.closed!)).toBe(24);
  expect(await monthsOf(chosen)).toBe(36);
  // One entry holds both documents of 2024 and shows the type's period, not the 36 months of the
  // single document.
  expect((await entriesOf(person, bookId)).map(({ rok_cuvanja }) => rok_cuvanja)).toEqual([60]);
});

test('documents of a type by the hundred follow its new period soon afterwards', async () => {
  const person = await running.person('vrsac.prodaja', 'Vršac');
  const { id: typeId, form } = await newType(person, { name: 'Merni listovi' });
  const { id: bookId } = await newBook(person, 2023, typeId);
  const first = await archive(person, typeId, '2023-05-01');
  // keep_until is worked out by the database and can't be inserted, so it is left out of the row
  // that is copied.
  const { keep_until: _computed, ...document } = db().one<Record<string, string>>(
    'SELECT * FROM archive_documents WHERE id = :first',
    { first }
  )!;
  // One transaction for the 600 copies, which is far quicker than 600 single ones. With the first
  // document that makes 601.
  db().transaction(() => {
    for (let copy = 0; copy < 600; copy += 1)
      db().insert('archive_documents', { ...document, id: `${first}-${copy}` });
  });
  await person.call(editDocumentSubgroup, {
    params: { subgroupId: typeId },
    body: { ...form, saving_duration: 60 }
  });
  // So many documents are changed by a job after the answer, so the test has to wait before it
  // counts.
  await running.jobsDone();
  const periods =
    'SELECT duration, count(*) AS count FROM archive_documents WHERE type_id = :typeId GROUP BY 1';
  // One row means that no document was left at 24 months.
  expect(db().all(periods, { typeId })).toEqual([{ duration: 60, count: 601 }]);
  // The test never calls sync, yet the book has its entry with the new period once the jobs are
  // done.
  expect(await entriesOf(person, bookId)).toMatchObject([{ rok_cuvanja: 60 }]);
});

test('the groups of the system and of other companies stay as they are', async () => {
  const { call } = await ana();
  const nikola = await running.person('nikola.djukic', 'Sava');
  const groups = await call(listDocumentGroups);
  const system = groups.find(({ is_system }) => is_system)!;
  const own = groups.find(({ is_system }) => !is_system)!;
  const rename = { body: { name: 'Moje' } };
  // The two refusals differ: a group of the system can be seen but not renamed, while a group of
  // another company is treated as one that doesn't exist.
  expect(await call(renameDocumentGroup, { params: { groupId: system.id }, ...rename })).toMatchObject({
    code: 'SYSTEM_GROUP'
  });
  expect(await nikola.call(renameDocumentGroup, { params: { groupId: own.id }, ...rename })).toMatchObject({
    code: 'NOT_FOUND'
  });
});

test('an import adds what is missing, and to the rest only the code', async () => {
  const person = await ana();
  const { call } = person;
  const own = async (group: string) => (await call(listDocumentGroups)).find(({ name }) => name === group);
  const porezi = (await own('Porezi'))!;
  const [first] = porezi.subgroups;
  // The company has its own period of 240 months and no code. The import may fill the gap but must
  // leave the period alone.
  const changed = { ...first!, saving_duration: 240, klasifikaciona_oznaka: '' };
  const { id: subgroupId, group_id: _group, ...form } = changed;
  await call(editDocumentSubgroup, { params: { subgroupId }, body: form });
  const { id: bookId } = await newBook(person, 2030, subgroupId);
  await archive(person, subgroupId, '2030-05-01');
  await sync(person, bookId);
  // The first type is missing, along with its group, and the second is there already under the
  // same name.
  const types = [
    { group: 'Gradnja', name: 'Atesti ugrađenog materijala' },
    { group: 'Porezi', name: first!.name }
  ];
  await call(importDocumentTypes, { body: { types } });
  // Sent twice, to show that a repeated import adds no second type.
  await call(importDocumentTypes, { body: { types } });
  await running.jobsDone();
  // The code filled in by the import reaches the entry too, with no further call of sync.
  expect(await entriesOf(person, bookId)).toMatchObject([
    { klasifikaciona_oznaka: first!.klasifikaciona_oznaka }
  ]);
  expect((await own('Gradnja'))!.subgroups).toMatchObject([{ name: types[0]!.name, saving_duration: 120 }]);
  expect((await own('Porezi'))!.subgroups).toHaveLength(porezi.subgroups.length);
  // The code is back and the period is still 240. Version 3 comes from the edit and the first
  // import; the second had nothing to change and didn't raise it.
  expect((await own('Porezi'))!.subgroups[0]).toEqual({ ...first, saving_duration: 240, version: 3 });
});
