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
