import { expect, test } from 'vitest';
import { DomesticInvoice } from './store.svelte.ts';

test.each([
  ['380', { avans_payment_date: '', period_from: '' }],
  ['386', { avans_payment_date: expect.stringMatching(/^\d{4}-\d\d-\d\d$/) as string, period_from: '' }],
  ['381', { avans_payment_date: '', period_from: '2026-01-01' }]
] as const)('a document of type %s says only what belongs to its kind', (type, said) => {
  const invoice = new DomesticInvoice();
  invoice.startNew(type);
  Object.assign(invoice.form, { odobrenje_type: 'period', period_from: '2026-01-01' });
  expect(invoice.toRecord()).toMatchObject(said);
});
