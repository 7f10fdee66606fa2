/*
 * Checks that late answers can't disturb the wizard's ticks, with promises that are resolved only
 * after a newer question has been answered.
 */
import { expect, test } from 'vitest';
import {
  disposeOfEntries,
  listExpiredEntries,
  listExpiredYears,
  type ArchiveBookEntry
} from '#contract/archive-books.ts';
import { useAnswers } from '#core/answers.double.ts';
import { Disposals, DisposalWizard } from './store.svelte.ts';

const { answerTo, callsOf } = useAnswers();
/**
 * Without a kind of retention, so gathering ticks both of them.
 */
const entriesOf = (year: number) => [{ id: `${year}-1` }, { id: `${year}-2` }] as ArchiveBookEntry[];

test('a year that was left while it was loading leaves nothing ticked', async () => {
  const late = Promise.withResolvers<ArchiveBookEntry[]>();
  const conditional = { id: '2020-3', rok_cuvanja_tip: 'UNTIL_CONDITION' } as ArchiveBookEntry;
  answerTo(listExpiredEntries, ({ query: { year } }) =>
    year === 2019 ? late.promise : [...entriesOf(year), conditional]
  );
  const wizard = new DisposalWizard(new Disposals());
  // Not awaited, so the second year is asked for while the first still hangs.
  const first = wizard.gather(2019);
  await wizard.gather(2020);
  late.resolve(entriesOf(2019));
  await first;
  // Nor is one ticked whose condition nobody has checked yet.
  expect(wizard.chosen).toEqual(['2020-1', '2020-2']);

  // With one entry unticked, the body must carry just the other, the number without its spaces and
  // null for the empty note.
  wizard.choose(['2020-1'], false);
  wizard.record.open({ broj: ' IZ-1 ', datum: '2026-04-14', osnov: 'Lista', potpisnik: '', napomena: '' });
  await wizard.record.save();
  expect(callsOf(disposeOfEntries)[0]?.body).toMatchObject({
    broj: 'IZ-1',
    napomena: null,
    item_ids: ['2020-2']
  });
});

test('opened once more, the wizard is not filled again over what was chosen', async () => {
  const late = Promise.withResolvers<number[]>();
  // Handed out in order of the calls: the first opening waits for the late promise, the second
  // gets its year at once.
  const answers = [late.promise, [2020]];
  answerTo(listExpiredYears, () => answers.shift()!);
  answerTo(listExpiredEntries, ({ query: { year } }) => entriesOf(year));
  const wizard = new DisposalWizard(new Disposals());
  const first = wizard.open();
  await wizard.open();
  wizard.choose(['2020-1'], false);
  // Had this answer been accepted, gathering 2020 again would have ticked both entries and undone
  // the user's choice.
  late.resolve([2020]);
  await first;
  expect(wizard.chosen).toEqual(['2020-2']);
});
