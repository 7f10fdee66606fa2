import { expect, test } from 'vitest';
import { DialogForm } from './dialog-form.svelte.ts';

test('a fault stands until its field holds something else, also where that is changed in place', async () => {
  const form = new DialogForm(
    { days: [] as number[] },
    {
      findFault: ({ days }) =>
        days.length > 0 ? undefined : { field: 'days', text: 'accountantCenter.weekdayRequired' },
      send: () => Promise.reject(new Error('Nothing may be sent')),
      done: () => {}
    }
  );
  form.open({ days: [] });
  await form.save();
  expect(form.faultOf('days')).toBeDefined();
  form.form.days.push(1);
  expect(form.faultOf('days')).toBeUndefined();
});

test('a dialog goes once the list behind it has followed, unless the next record stands in it by then', async () => {
  const { promise: list, resolve: follow } = Promise.withResolvers<void>();
  const dialog = new DialogForm(
    { name: '', next: '' },
    {
      send: () => Promise.resolve(),
      done: ({ next }) => {
        if (next) dialog.open({ name: next, next: '' });
        return list;
      }
    }
  );
  dialog.open({ name: 'Sava', next: '' });
  const saving = dialog.save();
  await Promise.resolve();
  expect([dialog.isOpen, dialog.isSaving]).toEqual([true, true]);
  follow();
  await saving;
  expect([dialog.isOpen, dialog.isSaving]).toEqual([false, false]);

  dialog.open({ name: 'Sava', next: 'Morava' });
  await dialog.save();
  expect([dialog.isOpen, dialog.isSaving, dialog.form.name]).toEqual([true, false, 'Morava']);
});
