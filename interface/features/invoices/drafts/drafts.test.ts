import { expect, test, vi } from 'vitest';
import { readDraftTotals } from './draft-totals.ts';
import { findMatchingPartner } from './partner-match.ts';

const stored = (data: unknown) => ({
  request_data: Buffer.from(JSON.stringify(data)).toString('base64')
});

test('the totals of a draft are those of the form that it keeps', () => {
  const invoice = { total_to_pay: '1500.50', currency: 'eur', invoice_date: '2026-03-02T10:00:00' };
  expect(readDraftTotals(stored({ invoice }))).toEqual({
    amount: 1500.5,
    currency: 'EUR',
    isoDate: '2026-03-02'
  });
  expect(readDraftTotals(stored({ invoice: { total_to_pay: 12 } }))).toEqual({
    amount: 12,
    currency: 'RSD',
    isoDate: ''
  });
  expect(readDraftTotals(stored({}))).toBeUndefined();
  expect(readDraftTotals({})).toBeUndefined();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  expect(readDraftTotals({ request_data: 'ž' })).toBeUndefined();
  warn.mockRestore();
});

const partners = [
  { id: 'name', firm_name: 'Đorđe Živanović', pib: '', mb: '' },
  { id: 'mb', firm_name: 'Vršac Metal', pib: '100948572', mb: '08247316' },
  { id: 'pib', firm_name: 'Karawanken Stahlbau', pib: 'ATU61847205', mb: '' }
];
test.each([
  [{ pib: 'atu 6184 7205', mb: '08247316' }, 'pib'],
  [{ pib: '999999999', mb: '08247316', buyerName: 'Đorđe Živanović' }, 'mb'],
  [{ pib: '', buyerName: ' DJORDJE  ŽIVANOVIĆ' }, 'name'],
  [{ pib: '', buyerName: '' }, undefined]
])('the buyer %o is the partner found by %s', (buyer, found) => {
  expect(findMatchingPartner(partners, buyer)?.id).toBe(found);
});
