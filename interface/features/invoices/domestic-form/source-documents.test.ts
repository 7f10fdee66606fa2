import { expect, test } from 'vitest';
import type { Invoice } from '#contract/invoices.ts';
import { listSourceDocuments, restOf } from './source-documents.ts';

const invoice = (invoice_number: string, changes: Partial<Invoice> = {}) =>
  ({
    invoice_number,
    invoice_date: '2025-05-28',
    type: '380',
    client_pib: '100948572',
    client_firm_name: 'Vršac Metal d.o.o.',
    ...changes
  }) as Invoice;
const invoices = [
  invoice('1'),
  invoice('A-2', { type: '386' }),
  invoice('3', { client_pib: '', client_firm_name: ' VRŠAC METAL d.o.o.' }),
  invoice('4', { client_pib: '108734526', client_firm_name: 'Sava Oprema d.o.o.' }),
  invoice('')
];
const form = {
  odobrenje_type: 'invoices',
  odobrenje_all: true,
  client_pib: '',
  client_firm_name: ''
} as const;

test.each([
  ['without a buyer, all issued invoices', {}, ['1', '3', '4']],
  [
    'those of the buyer, by number or name',
    { client_pib: '100948572 ', client_firm_name: 'Vršac Metal d.o.o.' },
    ['1', '3']
  ],
  ['his advances', { odobrenje_type: 'avans', client_pib: '100948572' }, ['A-2']],
  ['none where the list isn’t wanted', { odobrenje_all: false }, []]
] as const)('a note can correct %s', (_promise, changes, names) => {
  expect(listSourceDocuments({ ...form, ...changes }, invoices).map(({ name }) => name)).toEqual(names);
});

test('what is left of invoices counts their advances, and each valid note once', () => {
  const note = { link_type: 'corrected_by', id: 'n1', amount: '-40.00', is_valid: true };
  const links = [
    note,
    { ...note, id: 'n2', is_valid: false },
    { link_type: 'corrects', id: 'i', amount: null }
  ];
  const advances = { is_advance: false, applied_amount: '30.00' };
  const sources = [
    { total_to_pay: '70.00', avans_summary: advances, links },
    { total_to_pay: '50.00', avans_summary: null, links: [note] },
    { total_to_pay: '5.00', avans_summary: { ...advances, is_advance: true }, links: [] }
  ] as unknown as Invoice[];
  expect(restOf(sources)).toBe(115);
});
