import { expect, test } from 'vitest';
import { paymentReference, readAccount, writePaymentQr, type PaymentOrder } from './payment-qr.ts';

const order: PaymentOrder = {
  account: '901-12450318-62',
  recipient: ['Sava Metali d.o.o.', 'Dunavski kej 14', '11000 Beograd'],
  amount: '3596.1',
  invoiceNumber: 'A-2026/0012',
  purpose: 'Avansna faktura A-2026/0012',
  isPayerCompany: true
};

test('a payment order reads as banks expect it', () => {
  expect(writePaymentQr(order)).toEqual({
    text:
      'K:PR|V:01|C:1|R:901000001245031862|N:Sava Metali d.o.o.\r\nDunavski kej 14\r\n11000 Beograd|I:RSD3596,10|' +
      'SF:220|S:Avansna faktura A-2026/0012|RO:9763A20260012'
  });
});

test.each<[string, Partial<PaymentOrder>, string]>([
  ['a wrong check digit in the account', { account: '901-12450318-63', amount: 0 }, 'INVALID_ACCOUNT'],
  ['a foreign account', { account: 'DE89370400440532013000' }, 'INVALID_ACCOUNT'],
  ['nothing to pay', { amount: 0, invoiceNumber: '' }, 'INVALID_AMOUNT'],
  ['less than a cent', { amount: '0.004' }, 'INVALID_AMOUNT'],
  ['more than the standard can say', { amount: '1000000000000' }, 'INVALID_AMOUNT'],
  ['an invoice without a number', { invoiceNumber: ' – ' }, 'INVALID_REFERENCE']
])('%s is refused', (_case, change, error) => {
  expect(writePaymentQr({ ...order, ...change })).toEqual({ error });
});

test('no text can smuggle in another field', () => {
  const { text } = writePaymentQr({ ...order, purpose: 'x|RO:00\r\n1', recipient: ['a|I:RSD1'] }) as {
    text: string;
  };
  expect(text.split('|')).toHaveLength(9);
});

test('accounts are the same in all their spellings', () => {
  for (const account of ['901-0000012450318-62', '901000001245031862', 'RS35 9010 0000 1245 0318 62']) {
    expect(readAccount(account)).toBe('901000001245031862');
  }
});

test('the check digits of a reference satisfy model 97', () => {
  const { number } = paymentReference('3220000111111111000')!;
  expect(number).toBe('163220000111111111000');
});
