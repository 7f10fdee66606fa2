import { expect, test } from 'vitest';
import { findReviewFaults, recomputeCandidateLine, totalsOfReviewed } from './incoming-invoices.ts';

const line = {
  name: 'Seal',
  quantity: 3,
  jm_price: 19.99,
  discount: 10,
  tax: '20',
  tax_category: '',
  total: 0,
  pdv: 0
};

test.each([
  ['takes off the discount before tax', {}, [53.97, 10.79, 'S20']],
  ['without tax keeps the reason for that', { tax: '0', tax_category: 'oe' }, [53.97, 0, 'OE']],
  ['without tax has no category of a rate', { tax: '0', tax_category: 'S' }, [53.97, 0, 'Z']],
  ['is worth nothing at more than 100 percent off', { discount: 150 }, [0, 0, 'S20']],
  ['is worth nothing until it has a quantity', { quantity: '' }, [0, 0, 'S20']],
  ['reads numbers as they are typed', { quantity: '1,5', discount: '' }, [29.99, 6, 'S20']]
])('a line %s', (_promise, changes, expected) => {
  const { total, pdv, tax_category: category } = recomputeCandidateLine({ ...line, ...changes });
  expect([total, pdv, category]).toEqual(expected);
});

const invoice = {
  client_firm_name: 'Acme GmbH',
  invoice_number: '42',
  invoice_date: '2026-05-07',
  invoice_due_date: '',
  currency: ' eur',
  items: [line]
};

test.each([
  [{}, {}],
  [{ currency: 'RSD' }, { currency: 'foreignCurrencyOnly' }],
  [{ currency: 'XQX' }, { currency: 'invalidCurrency' }],
  [
    { invoice_number: ' ', invoice_date: '2026-02-30' },
    { invoice_number: 'requiredField', invoice_date: 'invalidDate' }
  ],
  [{ items: [] }, { items: 'itemRequired' }],
  [
    { items: [{ ...line, name: '', quantity: 0, jm_price: -1, tax: 'x' }] },
    {
      'items.0.name': 'requiredField',
      'items.0.quantity': 'validAmount',
      'items.0.jm_price': 'validAmount',
      'items.0.tax': 'validAmount'
    }
  ]
])('a reviewed invoice with %j has the faults %j', (changes, faults) => {
  expect(findReviewFaults({ ...invoice, ...changes })).toEqual(faults);
});

test('lines without a quantity add nothing to the sum', () => {
  expect(totalsOfReviewed({ items: [line, { ...line, quantity: '' }] })).toMatchObject({
    total: 53.97,
    total_to_pay: 64.76
  });
});
