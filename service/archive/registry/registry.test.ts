/*
 * Exercises the registry book through its endpoints, as people of two companies. Entries typed in
 * by hand go into the book of 2019, while those that the service makes from a document and an
 * invoice are looked for in the current year. The first test expects numbers from 1 on, so it
 * needs a book of 2019 that is still empty. The second one takes whatever the current book holds
 * as its starting point and compares against that.
 */
import { expect, test } from 'vitest';
import { listDocumentTypes } from '#contract/company.ts';
import { sendInvoice } from '#contract/invoices.ts';
import {
  addRegistryEntry,
  deleteRegistryEntry,
  editRegistryEntry,
  getRegistrySummary,
  listRegistryEntries,
  listRegistryYears,
  registryColumns,
  saveRegistrySettings,
  type DelovodnikEntry,
  type DelovodnikForm
} from '#contract/registry-book.ts';
import { dayOf } from '../../core/days.ts';
import { useService } from '../../core/service.double.ts';

const { db, person } = useService();
type Person = Awaited<ReturnType<typeof person>>;

/**
 * A complete form in which only the subject is filled in, so that a test names just the fields it
 * is about.
 */
const blank: DelovodnikForm = {
  datum_prijema: '',
  klasifikaciona_oznaka: '',
  sadrzaj: 'Dopis',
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
const add = (who: Person, form: Partial<DelovodnikForm>, year = 2019) =>
  who.call(addRegistryEntry, { body: { ...blank, ...form, year } });
/**
 * Goes through dayOf, as the service does when it picks a book, so that both agree on the day to
 * which a moment belongs.
 */
const thisYear = dayOf(new Date().toISOString()).slice(0, 4);
const list = (who: Person, query: object = {}, year = thisYear) =>
  who.call(listRegistryEntries, { params: { year }, query });

test('a number that was given is never given again, and two people correct an entry one after the other', async () => {
  const milica = await person('milica.saric', 'Sava');
  await add(milica, { sadrzaj: 'Žalba na rešenje', datum_prijema: '2019-02-01' });
  // No date is given here, which is allowed: the year of a date is checked only when there is one.
  const { id, version } = await add(milica, { sadrzaj: 'Poziv' });
  const params = { registryEntryId: id };
  const form = { ...blank, sadrzaj: 'Poziv na ročište' };
  // This correction succeeds and moves the version on, so the same call with the old version is
  // refused right after it.
  await milica.call(editRegistryEntry, { params, body: { ...form, version } });
  expect(await milica.call(editRegistryEntry, { params, body: { ...form, version } })).toMatchObject({
    code: 'VERSION_CONFLICT'
  });
  await milica.call(deleteRegistryEntry, { params });
  // Numbers 1 and 2 were given and 2 is deleted. The next is still 3, because it follows the last
  // number given and not the highest one left.
  expect(await add(milica, {})).toMatchObject({ redni_broj: 3 });
  // Refused before a number is taken.
  expect(await add(milica, { datum_prijema: '2020-01-01' })).toMatchObject({ code: 'OTHER_YEAR' });

  // The stored text and the search are both folded, so capitals and a missing diacritic still find
  // "Žalba na rešenje".
  expect(await list(milica, { search: 'ZALBA na' }, '2019')).toMatchObject([{ redni_broj: 1 }]);
  // Each column sorts by an SQL expression of its own, so each has to run once. The two entries
  // are numbers 1 and 3.
  for (const sort of registryColumns) expect(await list(milica, { sort }, '2019')).toHaveLength(2);
  // Neither entry has a deadline, hence none is open.
  expect(await milica.call(listRegistryYears)).toContainEqual({ year: 2019, entry_count: 2, open_count: 0 });
  const stranger = await person('vrsac.prodaja', 'Vršac');
  expect(await stranger.call(deleteRegistryEntry, { params })).toMatchObject({ code: 'NOT_FOUND' });
  expect(await list(stranger, {}, '2019')).toEqual([]);
});

test('what is archived and issued enters the book once, and hiding it changes no number', async () => {
  const milica = await person('milica.saric', 'Sava');
  const hide = (hides: boolean) => milica.call(saveRegistrySettings, { body: { hide_sef_fiscal: hides } });
  // Hiding is off first, so that the lists before and after hold the complete book.
  await hide(false);
  const before = await list(milica);

  const [type] = await milica.call(listDocumentTypes);
  const form = new FormData();
  // The document is dated 2018 but belongs in this year's book, since what is archived now is
  // entered under the day it came here.
  const fields = { name: 'Odluka o popisu', type_id: type!.id, date: '2018-03-01' };
  for (const [name, value] of Object.entries(fields)) form.set(name, value);
  form.set('file', new Blob(['Odluka']), 'Odluka 7.txt');
  await milica.send('POST', '/archive/documents', form);
  const draft = db().one<{ id: string }>(
    "SELECT id FROM invoices WHERE status = 'draft' AND is_foreign = 0 AND company_id = :id",
    { id: milica.companyId }
  )!;
  const sent = await milica.call(sendInvoice, {
    params: { invoiceId: draft.id },
    body: { operation_id: 'send-1' }
  });

  // On the first days of a year the book is still empty.
  const last = before.at(-1)?.redni_broj ?? 0;
  const all = await list(milica);
  // The list is sorted by number, so whatever is new stands after the entries seen before, in the
  // order in which it happened.
  expect(all.slice(before.length)).toMatchObject([
    { redni_broj: last + 1, sadrzaj: 'Odluka o popisu', document_file_type: 'txt' },
    { redni_broj: last + 2, invoice_id: draft.id, sadrzaj: expect.stringContaining(sent.invoice_number) }
  ]);

  await hide(true);
  const shown = await list(milica);
  expect(shown.length).toBeLessThan(all.length);
  expect(shown).not.toContainEqual(expect.objectContaining({ invoice_id: draft.id }));
  // Numbers are compared by the entry's id and not by position, since hidden entries leave gaps.
  const numbers = new Map(all.map((entry) => [entry.id, entry.redni_broj]));
  expect(shown.every((entry: DelovodnikEntry) => numbers.get(entry.id) === entry.redni_broj)).toBe(true);
  expect(await list(milica, { show_hidden: 1 })).toEqual(all);
  // Hiding changes only what is found. The total still counts the hidden entries, and hideable is
  // the difference.
  expect(await milica.call(getRegistrySummary, { params: { year: thisYear }, query: {} })).toMatchObject({
    found: shown.length,
    total: all.length,
    hideable: all.length - shown.length
  });
});

test('a file has one entry, made by somebody who may see it', async () => {
  const milica = await person('milica.saric', 'Sava');
  const file = db().one<{ id: number }>(
    `SELECT nodes.id FROM drive_nodes nodes JOIN drive_workspaces ON drive_workspaces.id = workspace_id
     WHERE is_file = 1 AND company_id = :id AND nodes.deleted_at IS NULL AND nodes.name LIKE '%.docx' LIMIT 1`,
    { id: milica.companyId }
  )!;
  // The endpoints take the id of a file as a string, while the table holds a number.
  const link = { drive_node_id: String(file.id) };
  // Somebody from another company is told that the file doesn't exist, and nothing is entered, so
  // the next call can still register it.
  expect(await add(await person('vrsac.prodaja', 'Vršac'), link)).toMatchObject({ code: 'NOT_FOUND' });
  expect(await add(milica, link)).toMatchObject({ ...link, document_file_type: 'docx' });
  expect(await add(milica, link)).toMatchObject({ code: 'ALREADY_REGISTERED' });
});
