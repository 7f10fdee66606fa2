/*
 * Tests the wizard, its type tree and the file helpers with prepared answers in place of the
 * service and a mocked reading of files. The same answers are set before each test, and a test
 * replaces one where it needs a late, failed or different answer. Where the order of events
 * matters, promises are held open and resolved by hand, and settled then lets the waiting work go
 * on.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { archiveFile, getDocumentTree, suggestDocumentType, type TypeSuggestion } from '#contract/archive.ts';
import { listStorageLocations, type DocumentGroup } from '#contract/archive-types.ts';
import { useAnswers } from '#core/answers.double.ts';
import { coreApi } from '#core/core-api.ts';
import { toastStore } from '#core/toasts.svelte.ts';
import { certificateEnd, fileSize } from './chosen-file.ts';
import { ArchiveWizard } from './store.svelte.ts';
import { narrowTypes, TypeTree } from './type-tree.svelte.ts';

const service = useAnswers();
/**
 * Hoisted, because vi.mock is moved above the imports and its factory needs this function by then.
 */
const extract = vi.hoisted(() => vi.fn());
// The dynamic import inside the wizard gets this mock as well.
vi.mock('../extraction/extract.ts', () => ({ extract }));

/**
 * Written as the service sends it, with saving_duration; zero months make a permanent type.
 */
const type = (id: string, name: string, months: number) => ({
  id,
  group_id: 'g',
  name,
  saving_duration: months,
  klasifikaciona_oznaka: '',
  broj_saglasnosti: '',
  rok_cuvanja_tip: months ? ('YEARS' as const) : ('PERMANENT' as const),
  rok_cuvanja_uslov: '',
  version: 1
});
const groups: DocumentGroup[] = [
  { id: 'g', name: 'Zaposleni', is_system: false, subgroups: [type('a', 'Putni nalozi', 60)] },
  { id: 'h', name: 'Akti', is_system: false, subgroups: [type('b', 'Odluke', 0), type('c', 'Žalbe', 24)] }
];
/**
 * The only unit there is, so a test can expect it without choosing it.
 */
const unit = { id: 'u', name: 'Orman', document_count: 0, last_added: null };
/**
 * A timer fires after the promise callbacks already waiting, so chains of prepared answers can run
 * on before the test looks.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));
const lastError = () => toastStore.shown.at(-1)?.message;

beforeEach(() => {
  service.reset();
  toastStore.shown = [];
  // Set anew for each test, since one of them switches to company 2 on this shared object.
  coreApi.getCompanyID = () => '1';
  service.answerTo(getDocumentTree, () => ({ raw: groups }));
  service.answerTo(listStorageLocations, () => [{ id: 'p', name: 'Podrum', address: '', storages: [unit] }]);
  service.answerTo(suggestDocumentType, () => ({ confidence: 0 }));
  extract.mockResolvedValue({ text: '', pageCount: 1, needsOCR: false, candidates: {} });
});

async function openWizard() {
  const wizard = new ArchiveWizard(() => new Map());
  // Types and places are both there before a test begins, so find works and the usual storage is
  // filled in.
  await Promise.all([wizard.tree.load(), wizard.loadPlaces()]);
  return wizard;
}

test('sizes and the end of a certificate are written as they are shown and sent', () => {
  // 1536 / 1024 is 1.5. One byte less than a megabyte is still written in KB and rounds up to
  // 1024.0.
  expect([1536, 1048575, 1048576].map(fileSize)).toEqual(['1.5 KB', '1024.0 KB', '1.0 MB']);
  // The zone is cut off and not converted, so all four give the same time.
  for (const zone of ['+01:00', '-05:00', 'Z', '']) {
    expect(certificateEnd(`2027-03-01T10:20:30${zone}`)).toBe('2027-03-01 10:20:30');
  }
});

test('a group that is searched for lists all of its types', async () => {
  const { tree } = await openWizard();
  // Blanks and capitals don't matter, and the match on the group's name keeps both of its types.
  expect([...narrowTypes(tree.types, ' AKT ')].map(([, types]) => types.length)).toEqual([2]);
  // No group has this name; "Žalbe" matches once its letters are folded, and its group alone
  // remains.
  expect([...narrowTypes(tree.types, 'zalb').keys()]).toEqual(['Akti']);
});

test('the types of another company never replace those of the open one', async () => {
  // Keeps the resolvers, so that the second load can be answered before the first.
  const answers: ((answer: object) => void)[] = [];
  service.answerTo(getDocumentTree, () => new Promise((resolve) => answers.push(resolve)));
  const tree = new TypeTree(() => new Map());
  const first = tree.load();
  coreApi.getCompanyID = () => '2';
  const second = tree.load();
  answers[1]!({ raw: groups.slice(1) });
  await second;
  // The late answer also holds "Zaposleni", which would show up below if it were taken.
  answers[0]!({ raw: groups });
  await first;
  expect([...tree.types.keys()]).toEqual(['Akti']);
});

test('what is missing is said in the order of the steps', async () => {
  const wizard = await openWizard();
  const said: (string | undefined)[] = [];
  // Each try notes the fault it was told; between tries the draft is mended just far enough to
  // reach the next one.
  const next = async () => (await wizard.archive(), said.push(lastError()));
  await next();
  wizard.draft.name = 'Nalog 3';
  await next();
  // Set, but not in the tree, which is another fault than no type at all.
  wizard.draft.type = 'gone';
  await next();
  wizard.chooseType(wizard.tree.find('a')!);
  await next();
  wizard.goWithoutFile();
  // loadPlaces has already filled in the only unit, so it is emptied to bring out the last fault.
  wizard.storage = { location: '', storage: '' };
  await next();
  expect(said).toEqual([
    'creation.nameRequired',
    'creation.typeRequired',
    'creation.typeInvalid',
    'creation.digitalFileRequired',
    'creation.storageRequired'
  ]);
  // None of the five tries may have reached the service.
  expect(service.callsOf(archiveFile)).toEqual([]);
});

test('paper goes to the only unit, with the period of its type', async () => {
  const wizard = await openWizard();
  wizard.goWithoutFile();
  // The blanks around the name are expected to be gone from what is sent.
  Object.assign(wizard.draft, { name: ' Nalog 3 ', date: '2026-03-01' });
  wizard.chooseType(wizard.tree.find('a')!);
  expect(await wizard.archive()).toBe(true);
  // The unit was never chosen here but filled in by loadPlaces, and the 60 months came with the
  // type.
  expect(service.callsOf(archiveFile)).toMatchObject([
    {
      body: { name: 'Nalog 3', type_id: 'a', date: '2026-03-01', duration: '60', storage_id: 'u' },
      files: {}
    }
  ]);
});

test('another file takes nothing over from the one before', async () => {
  const wizard = await openWizard();
  // The date that stands later in the text is listed first, with equal confidence, so only the
  // place in the text can decide.
  extract.mockResolvedValue({
    text: 'Beograd, 12.03.2020. Rok: 01.02.2020',
    candidates: {
      date: [
        { value: { iso: '2020-02-01', raw: '01.02.2020' }, confidence: 0.9 },
        { value: { iso: '2020-03-12', raw: '12.03.2020' }, confidence: 0.9 }
      ]
    }
  });
  wizard.chooseFile(new File(['a'], 'Nalog 3.txt'));
  await settled();
  expect(wizard.draft).toMatchObject({ name: 'Nalog 3', date: '2020-03-12' });
  // Makes the first file look signed, to see that the next one clears these fields.
  Object.assign(wizard.draft, { signed: true, certificate: 'A1', valid_until: '2027-03-01 10:20:30' });

  wizard.chooseFile(new File(['b'], 'Nalog 4.txt'));
  expect(wizard.draft).toMatchObject({ name: 'Nalog 4', signed: false, certificate: '', valid_until: '' });
  // Differs from the title of "Nalog 4.txt", so it counts as typed and outlives the next file.
  wizard.draft.name = 'Put u Niš';
  wizard.chooseFile(new File(['c'], 'Nalog 5.txt'));
  expect(wizard.draft.name).toBe('Put u Niš');
});

test('what was asked about one file says nothing about the next, and typing while it is read counts', async () => {
  const wizard = await openWizard();
  const { promise, resolve } = Promise.withResolvers<TypeSuggestion>();
  service.answerTo(suggestDocumentType, () => promise);
  wizard.chooseFile(new File(['a'], 'Odluka.txt'));
  // The first reading is over by now, and its quiet request for a type hangs on the open promise.
  await settled();
  expect(wizard.analyzing).toBe(true);

  const reading = Promise.withResolvers<object>();
  // Held open, so that the second file asks for no type of its own before the late answer arrives.
  extract.mockReturnValue(reading.promise);
  wizard.chooseFile(new File(['b'], 'Nalog.txt'));
  resolve({ sure: { type_id: 'b' }, confidence: 95 } as TypeSuggestion);
  await settled();
  expect(wizard).toMatchObject({ analyzing: false, suggestion: undefined });

  // Typed before the reading ends, so the end of the reading must not count it as the untouched
  // state.
  wizard.draft.name = 'Put u Niš';
  reading.resolve({ text: '', candidates: {} });
  await settled();
  expect(wizard.isChanged()).toBe(true);
});

test('a lost answer is asked for again, and a corrected document is a new one', async () => {
  const wizard = await openWizard();
  wizard.goWithoutFile();
  wizard.draft.name = 'Nalog 3';
  wizard.chooseType(wizard.tree.find('a')!);
  service.answerTo(archiveFile, () => Promise.reject(new Error('lost')));
  await wizard.archive();
  await wizard.archive();
  wizard.draft.name = 'Nalog 4';
  await wizard.archive();
  // The first two tries carry the same content and share a key; the new name makes a third sending
  // with its own.
  const ids = service.callsOf(archiveFile).map(({ body }) => body.operation_id);
  expect(ids[0]).toBe(ids[1]);
  expect(ids[2]).not.toBe(ids[0]);
});
