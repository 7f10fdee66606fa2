import { expect, test } from 'vitest';
import type { InvoiceDetail, InvoiceDraftData, Seller } from '#contract/invoices.ts';
import { orderPayment } from './payment-order.ts';

const invoice = {
  currency: 'RSD',
  status: 'sent',
  e_invoice_status: 'Approved',
  total_to_pay: '3596.10',
  invoice_number: '2026-0012'
} as InvoiceDetail;
const seller = {
  name: 'Sava Metali d.o.o.',
  address: 'Dunavski kej 14',
  city: 'Beograd',
  zip: '11000',
  account_number: '901-12450318-62'
} as Seller;
const contentsOf = (change?: Partial<Seller>) =>
  ({ invoice: { seller: { ...seller, ...change } } }) as InvoiceDraftData;

test.each<[string, Partial<InvoiceDetail>, Partial<Seller>, string]>([
  ['a foreign currency before all else', { currency: 'EUR', total_to_pay: '0' }, {}, 'notInDinars'],
  ['what advances have covered', { total_to_pay: '0.00' }, { account_number: '' }, 'nothingToPay'],
  ['what was cancelled', { status: 'storno' }, {}, 'nothingToPay'],
  ['what was rejected', { e_invoice_status: 'Rejected' }, {}, 'nothingToPay'],
  [
    'the account before the amount',
    { total_to_pay: '1234567890123456.00' },
    { account_number: '901-1-1' },
    'account'
  ],
  ['a missing name', {}, { name: '' }, 'recipient'],
  [
    'the amount before the reference',
    { total_to_pay: '1234567890123456.00', invoice_number: '' },
    {},
    'amount'
  ],
  ['an invoice without number', { invoice_number: '' }, {}, 'reference']
])('tells of %s', (_case, change, sellerChange, problem) => {
  const order = orderPayment({ ...invoice, ...change }, contentsOf(sellerChange));
  expect(order).toEqual({ problem });
});

test('writes the order of a payable invoice', () => {
  expect(orderPayment(invoice, contentsOf())).toEqual({
    text: expect.stringMatching(/R:901000001245031862.*RSD3596,10/s)
  });
});
