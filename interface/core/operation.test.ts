import { AxiosError } from 'axios';
import { beforeEach, expect, test, vi } from 'vitest';
import { addStorageLocation, editStorageLocation } from '#contract/archive-types.ts';
import { useAnswers } from './answers.double.ts';
import { DialogForm } from './dialog-form.svelte.ts';
import { reportFailedDeed } from './failures.ts';
import { apiClient } from './http.ts';
import { Operation } from './operation.ts';
import { mergeChanges } from './own-changes.ts';
import { RecordWriter } from './record-writer.ts';
import { refused } from './refused-request.double.ts';
import { toastStore } from './toasts.svelte.ts';

const lost = new AxiosError('Network Error', 'ERR_NETWORK', {
  data: JSON.stringify({ name: 'Ulje', operation_id: 'o1' })
} as never);

type Place = { name: string; address: string };
const service = useAnswers();
/** What the service holds, and what it was asked to write. */
let stored: (Place & { version: number }) | undefined;
let written: string[];
beforeEach(() => {
  service.reset();
  stored = undefined;
  written = [];
  const write = ({ name, address }: Place) => {
    written.push(name);
    stored = { name, address, version: (stored?.version ?? 0) + 1 };
    return { id: 'p1', version: stored.version };
  };
  service.answerTo(addStorageLocation, ({ body }) => write(body));
  service.answerTo(editStorageLocation, ({ body }) => {
    if (body.version !== undefined && body.version !== stored!.version)
      throw refused(409, { code: 'VERSION_CONFLICT' });
    return write(body);
  });
});

const add = (place: Place, operation_id: string) =>
  apiClient.call(addStorageLocation, { body: { ...place, operation_id } });
const calls = {
  create: (body: Place & { operation_id: string }) => apiClient.call(addStorageLocation, { body }),
  update: (locationId: string, body: Place & { version?: number }) =>
    apiClient.call(editStorageLocation, { params: { locationId }, body })
};
const place = (name: string) => ({ name, address: 'Dolinska 18' });

test('what was corrected after a lost answer never brings back what stood there before', async () => {
  const operation = new Operation<Place>();
  // Here the request itself is lost: sending the first one again would do what nobody wants any more.
  service.call.mockRejectedValueOnce(lost);
  await expect(operation.send(place('Podrum'), add)).rejects.toBe(lost);
  await operation.send(place('Magacin'), add);
  expect(written).toEqual(['Magacin']);
});

test('where the first try was done after all, a deed that can’t be changed says so, and the next one is new', async () => {
  const operation = new Operation<Place>();
  service.loseNextAnswer();
  await expect(operation.send(place('Podrum'), add)).rejects.toThrow('Network Error');
  const later = operation.send(place('Magacin'), add);
  await expect(later).rejects.toMatchObject({ response: { data: { code: 'OPERATION_CONFLICT' } } });
  await operation.send(place('Magacin'), add);
  expect(written).toEqual(['Podrum', 'Magacin']);
});

test('a record stays one through lost answers, and ends as it was typed last', async () => {
  const writer = new RecordWriter(calls);
  for (const name of ['Podrum', 'Magacin']) {
    service.loseNextAnswer();
    await expect(writer.write(place(name))).rejects.toThrow('Network Error');
  }
  await writer.write(place('Arhiva'));
  service.loseNextAnswer();
  await expect(writer.write(place('Depo'))).rejects.toThrow('Network Error');
  // His own change is no conflict.
  await writer.write(place('Depo'));
  expect(written).toEqual(['Podrum', 'Arhiva', 'Depo']);
});

test('a change by somebody else is told before it is replaced', async () => {
  const catchUp = vi.fn(async () => ({ id: 'p1', version: stored!.version }));
  const writer = new RecordWriter(calls, await add(place('Podrum'), 'o1'), { catchUp });
  await calls.update('p1', place('Tuđe'));
  catchUp.mockRejectedValueOnce(lost);
  await expect(writer.write(place('Moje'))).rejects.toThrow('Request failed');
  await expect(writer.write(place('Moje'))).rejects.toMatchObject({
    response: { data: { code: 'VERSION_CONFLICT' } }
  });
  expect(stored?.name).toBe('Tuđe');
  await writer.write(place('Moje'));
  expect(stored?.name).toBe('Moje');
});

test('a dialog that writes a record loses nothing either, and says what to do', async () => {
  type Form = Place & { id: string; version?: number };
  const form = new DialogForm<Form>(
    { id: '', ...place('') },
    {
      send: ({ id, version, ...body }, operation_id) =>
        id ? calls.update(id, { ...body, version }) : calls.create({ ...body, operation_id }),
      done: () => {},
      record: {
        read: async () => stored && { id: 'p1', ...stored },
        labels: { name: 'common.name', address: 'storages.address' }
      }
    }
  );
  form.open({ id: '', ...place('Podrum') });
  service.loseNextAnswer();
  await form.save();
  expect(form.isOpen).toBe(true);
  form.form.name = 'Magacin';
  await form.save();
  expect(stored?.name).toBe('Magacin');
  expect(form.isOpen).toBe(false);

  form.open({ id: 'p1', version: stored!.version, ...place('Magacin') });
  stored = { ...place('Magacin'), address: 'Cara Dušana 3', version: 7 };
  form.form.name = 'Depo';
  await form.save();
  expect(form.fault?.text).toBe('errors.recordChangedMeanwhile');
  expect(form.form).toMatchObject({ name: 'Depo', address: 'Cara Dušana 3' });
  expect(form.isChanged()).toBe(true);
  await form.save();
  expect(stored).toMatchObject({ name: 'Depo', address: 'Cara Dušana 3' });
});

test.each([
  ['what only one has changed', { a: 1, b: 1 }, { a: 2, b: 1 }, { a: 1, b: 3 }, { a: 2, b: 3 }, []],
  ['the same change', { a: '' }, { a: 'x ' }, { a: 'x' }, { a: 'x' }, []],
  ['two changes of one value', { a: '' }, { a: 'x' }, { a: 'y' }, { a: 'x' }, ['a']],
  ['choices', { a: [1, 2] }, { a: [2, 3] }, { a: [1, 2, 4] }, { a: [2, 4, 3] }, []],
  [
    'what the other has taken away',
    { a: [{ id: 1 }, { id: 2 }] },
    { a: [{ id: 1 }, { id: 2, q: 5 }] },
    { a: [{ id: 3 }] },
    { a: [{ id: 3 }, { id: 2, q: 5 }] },
    ['a']
  ],
  [
    'lines in their places',
    { a: [{ q: 1 }, { q: 1 }] },
    { a: [{ q: 2 }, { q: 1 }] },
    { a: [{ q: 1 }, { q: 3 }] },
    { a: [{ q: 2 }, { q: 3 }] },
    []
  ],
  [
    'lines that have moved',
    { a: [{ q: 1 }, { q: 2 }] },
    { a: [{ q: 1 }, { q: 5 }] },
    { a: [{ q: 2 }] },
    { a: [{ q: 1 }, { q: 5 }] },
    ['a']
  ],
  [
    'an address as a whole',
    { a: { x: 1, y: 1 } },
    { a: { x: 2, y: 1 } },
    { a: { x: 1, y: 2 } },
    { a: { x: 2, y: 1 } },
    ['a']
  ]
])('two people change a record: %s', (_case, seen, own, latest, form, contested) => {
  expect(mergeChanges<object>(seen, own, latest)).toEqual({ form, contested });
});

test('after a lost answer nobody claims that nothing was saved, and the next try takes back that nobody knows', async () => {
  const operation = new Operation<Place>();
  service.call.mockRejectedValueOnce(lost);
  await operation.send(place('Podrum'), add).catch((error) => reportFailedDeed('errors.saving', error));
  expect(toastStore.shown).toMatchObject([
    { message: 'errors.resultUnknown', details: 'errors.repeatIsSafe' }
  ]);
  await operation.send(place('Podrum'), add);
  expect(toastStore.shown).toEqual([]);
});
