import { expect, test } from 'vitest';
import type { AdvanceSummary, Invoice } from '#contract/invoices.ts';
import { hasRelations } from './relations.ts';

const lifecycle: Invoice['lifecycle'] = {
  status_group: 'done',
  next_action: '',
  blocking_reason: '',
  warnings: [],
  events: []
};
const summary: AdvanceSummary = {
  is_advance: false,
  references: [],
  applied_count: 0,
  applied_amount: '0.00',
  used_on_count: 0,
  remaining_amount: '0.00',
  currency: 'RSD'
};
const link = (link_type: Invoice['links'][number]['link_type']): Invoice['links'][number] => ({
  link_type,
  doc_kind: 'invoice',
  id: 'a1',
  number: '2025-7',
  amount: null,
  currency: 'RSD'
});

test.each<[string, Partial<Invoice>, boolean]>([
  ['a plain invoice', {}, false],
  [
    'an advance that nobody has used',
    { type: '386', avans_summary: { ...summary, is_advance: true } },
    false
  ],
  ['an advance that was used', { type: '386', avans_summary: { ...summary, used_on_count: 1 } }, true],
  [
    'an invoice whose only link is its advance, which the summary counts',
    { avans_summary: summary, links: [link('advance_applied')] },
    false
  ],
  ['an invoice that uses advances', { avans_summary: { ...summary, applied_count: 2 } }, true],
  ['a credit note', { links: [link('corrects')] }, true],
  ['a refused invoice', { lifecycle: { ...lifecycle, blocking_reason: 'Pogrešna cena' } }, true],
  ['trouble at the exchange', { lifecycle: { ...lifecycle, warnings: ['Nema odgovora'] } }, true]
])('%s', (_what, invoice, expected) => {
  expect(hasRelations({ type: '380', avans_summary: null, links: [], lifecycle, ...invoice })).toBe(expected);
});
