import { expect, test } from 'vitest';
import { canEdit, canStorno, canVoid, nextAction, statusWords } from './invoice-status.ts';

const issued = {
  type: '380',
  sales_type: 'sales',
  status: 'sent',
  e_invoice_status: 'Sent'
} as const;

test.each([
  ['an issued invoice', {}, 'storno'],
  ['one outside the exchange', { status: 'not_sef', e_invoice_status: '' }, 'void'],
  ['a draft', { status: 'draft', e_invoice_status: '' }, 'edit void'],
  ['a proforma', { type: 'p380', status: 'not_sef', e_invoice_status: '' }, 'edit void'],
  ['a cancelled one', { status: 'storno', e_invoice_status: 'Storno' }, ''],
  ['a received one', { sales_type: 'purchase', status: 'received' }, '']
] as const)('%s lets its company do this: %s', (_case, change, allowed) => {
  const invoice = { ...issued, ...change };
  const rights = { edit: canEdit(invoice), storno: canStorno(invoice), void: canVoid(invoice) };
  expect(Object.entries(rights).flatMap(([right, held]) => (held ? [right] : []))).toEqual(
    allowed ? allowed.split(' ') : []
  );
});

test('attention is asked where somebody has to act', () => {
  expect(nextAction(issued)).toBe('');
  expect(nextAction({ ...issued, e_invoice_status: 'Rejected' })).toBe('storno');
  expect(
    nextAction({ ...issued, sales_type: 'purchase', status: 'received', e_invoice_status: 'Seen' })
  ).toBe('decide');
});

test('channel and statuses narrow each other', () => {
  expect(statusWords('all', ['Approved', 'not_sef'])).toEqual(['Approved', 'not_sef']);
  expect(statusWords('sent', [])).toEqual(['sent']);
  expect(statusWords('sent', ['Approved', 'not_sef'])).toEqual(['Approved']);
  expect(statusWords('not_sef', ['Approved'])).toEqual(['none']);
});
