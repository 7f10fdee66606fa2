import { parseDate } from '@internationalized/date';
import { expect, test } from 'vitest';
import { listDeadlines, setDeadlineReminders, setDeadlineState } from '#contract/deadlines.ts';
import { addRegistryEntry, listRegistryEntries, type DelovodnikEntry } from '#contract/registry-book.ts';
import { dayOf } from '../../core/days.ts';
import { startJob } from '../../core/jobs.ts';
import { useService } from '../../core/service.double.ts';
import { keepText } from '../../drive/texts.ts';

const { db, person, jobsDone } = useService();
type Person = Awaited<ReturnType<typeof person>>;

const today = dayOf(new Date().toISOString());
const day = (from: number) => parseDate(today).add({ days: from }).toString();
const year = Number(today.slice(0, 4));
const enter = (who: Person, sadrzaj: string, rok: string) =>
  who.call(addRegistryEntry, {
    body: {
      datum_prijema: today,
      klasifikaciona_oznaka: '',
      sadrzaj,
      posiljalac_naziv: '',
      posiljalac_pib: '',
      primalac_naziv: '',
      primalac_pib: '',
      rok_izvrsenja: rok,
      izvrsilac: '',
      datum_razresenja: '',
      napomena: '',
      drive_node_id: null,
      year
    }
  });
const find = async (who: Person, title: string) =>
  (await who.call(listDeadlines)).deadlines.find((deadline) => deadline.title === title)!;

test('an entry of the registry book is resolved with its deadline, and opened again with it', async () => {
  const milica = await person('milica.saric', 'Sava');
  await enter(milica, 'Odgovor inspekciji', day(5));
  const { id } = await find(milica, 'Odgovor inspekciji');
  const params = { deadlineId: id };
  const resolvedOn = async () =>
    (
      (await milica.call(listRegistryEntries, {
        params: { year: String(year) },
        query: { search: 'odgovor inspekciji' }
      })) as DelovodnikEntry[]
    )[0]!.datum_razresenja;
  await milica.call(setDeadlineState, { params, body: { state: 'completed' } });
  expect(await resolvedOn()).toBe(today);
  await milica.call(setDeadlineState, { params, body: { state: 'open' } });
  expect(await resolvedOn()).toBe('');

  const stranger = await person('vrsac.prodaja', 'Vršac');
  expect(await stranger.call(setDeadlineState, { params, body: { state: 'dismissed' } })).toMatchObject({
    code: 'NOT_FOUND'
  });
});

test('people are reminded once for each day that they have chosen, and not of what is done', async () => {
  const milica = await person('milica.saric', 'Sava');
  await enter(milica, 'Predaja popisa', day(40));
  const deadline = await find(milica, 'Predaja popisa');
  const params = { deadlineId: deadline.id };
  expect(deadline.reminders).toEqual([7, 1]);
  await milica.call(setDeadlineReminders, { params, body: { reminders: [30] } });
  // A colleague had opened the same list before.
  const late = await milica.call(setDeadlineReminders, {
    params,
    body: { reminders: [7, 1, 0], known: [7, 1] }
  });
  expect(late.reminders).toEqual([30, 0]);

  const at = (from: number) => `${day(from)}T07:00:00.000Z`;
  const told = () =>
    db()
      .all<{ text_values: string }>(
        `SELECT text_values FROM notifications WHERE group_key LIKE '%' || :id AND user_id = :userId ORDER BY id`,
        {
          id: deadline.id,
          userId: db().one<{ id: string }>("SELECT id FROM users WHERE username = 'milica.saric'")!.id
        }
      )
      .map(({ text_values: values }) => (JSON.parse(values) as { days: number }).days);
  const remindAt = (from: number) => {
    startJob(db(), 'DEADLINE_REMINDERS', {}, { since: at(from - 1), until: at(from) });
    return jobsDone();
  };
  for (const from of [9, 10, 11, 12]) await remindAt(from);
  expect(told()).toEqual([30]);
  await milica.call(setDeadlineState, { params, body: { state: 'dismissed' } });
  await remindAt(40);
  expect(told()).toEqual([30]);
});

test('a file sets its deadlines as long as it says so, for those who may see it', async () => {
  const milica = await person('milica.saric', 'Sava');
  const file = db().one<{ id: number; name: string }>(
    `SELECT nodes.id, nodes.name FROM drive_nodes nodes JOIN drive_workspaces ON drive_workspaces.id = workspace_id
     WHERE is_file = 1 AND company_id = :id AND nodes.deleted_at IS NULL AND is_system = 0 LIMIT 1`,
    { id: milica.companyId }
  )!;
  const read = (text: string) => db().transaction(() => keepText(db(), file, { status: 'ready', text }));
  const written = (iso: string) => iso.split('-').reverse().join('.');
  const datesFor = async (who: Person) =>
    (await who.call(listDeadlines, { query: { state: 'open' } })).deadlines
      .filter((deadline) => deadline.node_id === String(file.id))
      .map(({ kind, date }) => [kind, date]);

  read(`Ugovor o zakupu\nVaži do: ${written(day(90))}.\nRok plaćanja: ${written(day(-90))}.`);
  expect(await datesFor(milica)).toEqual([['expiry', day(90)]]);
  const nikola = await person('nikola.djukic', 'Sava');
  expect(await datesFor(nikola)).toEqual([['expiry', day(90)]]);
  db().run('DELETE FROM drive_grants');
  expect(await datesFor(nikola)).toEqual([]);
  read(`Ugovor o zakupu\nVaži do: ${written(day(120))}.`);
  expect(await datesFor(milica)).toEqual([['expiry', day(120)]]);
  read('Ugovor o zakupu');
  expect(await datesFor(milica)).toEqual([]);
});
