import { AxiosError } from 'axios';
import { beforeEach, expect, test } from 'vitest';
import { addStorageLocation, editStorageLocation } from '#contract/archive-types.ts';
import { useAnswers } from './answers.double.ts';
import { DialogForm } from './dialog-form.svelte.ts';
import { reportFailedDeed } from './failures.ts';
import { apiClient } from './http.ts';
import { Operation } from './operation.ts';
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
  const writer = new RecordWriter(calls, await add(place('Podrum'), 'o1'));
  await calls.update('p1', place('Tuđe'));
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
      done: () => {}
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

  form.open({ id: 'p1', version: 1, ...place('Depo') });
  await form.save();
  expect(form.fault?.text).toBe('errors.recordChangedMeanwhile');
  expect(form.form.name).toBe('Depo');
  await form.save();
  expect(stored?.name).toBe('Depo');
});

test('after a lost answer nobody claims that nothing was saved', () => {
  reportFailedDeed('errors.saving', lost);
  expect(toastStore.shown).toMatchObject([
    { message: 'errors.resultUnknown', details: 'errors.repeatIsSafe' }
  ]);
});
