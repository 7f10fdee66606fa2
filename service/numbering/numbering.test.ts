import { expect, onTestFinished, test, vi } from 'vitest';
import { changeNumbering, getNumbering, previewNextNumber, previewNumbering } from '#contract/numbering.ts';
import { dayOf } from '../core/days.ts';
import { useService } from '../core/service.double.ts';

const { person, db, companyId } = useService();

test.each([
  ['Sava', 'KO-'],
  ['Triglav', 'CN-']
])('credit notes of %s have a prefix that its readers know', async (name, prefix) => {
  const { call } = await person('milica.saric', name);
  const { next_invoice_number: number } = await call(previewNextNumber, { body: { type: '381' } });
  expect(number).toMatch(new RegExp(`^${prefix}`));
});

test('a new numbering pattern counts on its own and never gives a number twice', async () => {
  const { call } = await person('milica.saric', 'Sava');
  const settings = await call(getNumbering);
  const pattern = [{ id: 'number' as const }, { value: '/' }, { id: 'year' as const }];
  const change = (more: object) =>
    call(changeNumbering, { body: { ...settings, digits: 0, pattern, ...more } });
  expect(await change({ pattern: [{ id: 'year' }] })).toMatchObject({ code: 'COUNTER_MISSING' });
  expect(await change({ first_number: 40 })).toMatchObject({ pattern, version: 1 });
  expect(await change({})).toMatchObject({ code: 'VERSION_CONFLICT' });
  const [year] = dayOf(new Date().toISOString()).split('-');
  expect(await call(previewNextNumber, { body: { type: '380' } })).toEqual({
    next_invoice_number: `40/${year}`
  });
});

test('before a pattern is saved it is known what comes next, and which counts would begin anew', async () => {
  // On the first days of a year nothing is counted yet.
  const { day } = db().one<{ day: string }>(
    `SELECT max(invoice_date) AS day FROM invoices
     WHERE company_id = :id AND sales_type = 'sales' AND invoice_number LIKE 'F-%'`,
    { id: companyId('Triglav') }
  )!;
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(`${day}T12:00:00Z`) });
  onTestFinished(() => void vi.useRealTimers());
  const { call } = await person('milica.saric', 'Triglav');
  const { version: _version, ...settings } = await call(getNumbering);
  const preview = async (changes: object) => {
    const numbers = await call(previewNumbering, { body: { ...settings, ...changes } });
    return numbers.find(({ type }) => type === 'f380')!;
  };
  const { next_invoice_number: next } = await call(previewNextNumber, { body: { type: 'f380' } });
  expect(await preview({})).toMatchObject({ next_invoice_number: next, begins_anew: false });
  expect(await call(previewNumbering, { body: { ...settings, pattern: [] } })).toMatchObject({
    code: 'COUNTER_MISSING'
  });
  const year = dayOf(new Date().toISOString()).slice(0, 4);
  expect(await preview({ prefixes: { f380: 'X-' }, first_number: 7 })).toMatchObject({
    next_invoice_number: `X-${year}-0007`,
    begins_anew: true
  });
});

test('after midnight a new year has begun, and counts from one', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2030-12-31T22:57:00Z') });
  try {
    const { call } = await person('milica.saric', 'Triglav');
    const next = (day?: string) => call(previewNextNumber, { body: { type: 'f380', day } });
    await call(changeNumbering, { body: { ...(await call(getNumbering)), first_number: 57 } });
    expect(await next()).toEqual({ next_invoice_number: 'F-2030-0057' });
    vi.setSystemTime('2030-12-31T23:02:00Z');
    expect(await next()).toEqual({ next_invoice_number: 'F-2031-0001' });
    expect(await next('2030-12-31')).toEqual({ next_invoice_number: 'F-2030-0057' });
  } finally {
    vi.useRealTimers();
  }
});
