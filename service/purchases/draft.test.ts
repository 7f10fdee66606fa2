import { expect, test } from 'vitest';
import type { LineReading } from '#documents/invoices/lines.ts';
import type { InvoiceReading } from '#documents/invoices/read-invoice.ts';
import { totalsOfReviewed } from '#domain/incoming-invoices.ts';
import { draftOf } from './draft.ts';

const line = (
  name: string,
  quantity: number,
  price: number,
  more: Partial<LineReading> = {}
): LineReading => ({
  name,
  quantity,
  unit: '',
  price,
  discount: 0,
  total: quantity * price,
  confidence: 0.9,
  ...more
});
const said = <Value>(value: Value) => ({ value, confidence: 0.9 });
const sums = (net: number, tax: number) => ({ net: said(net), tax: said(tax), gross: said(net + tax) });

test.each<[string, Partial<InvoiceReading>, object[], number]>([
  [
    'prices with tax become prices without it',
    { ...sums(87.4, 17.48), lines: [line('Diesel', 1, 96.98), line('Cleaner', 1, 7.9)] },
    [
      { jm_price: 80.82, tax: '20' },
      { jm_price: 6.58, tax: '20' }
    ],
    104.88
  ],
  [
    'a deduction is taken off the dearest line',
    { gross: said(783), lines: [line('Logo', 1, 450), line('Layout', 12, 35), line('Discount', 1, -87)] },
    [
      { name: 'Logo', total: 363 },
      { name: 'Layout', total: 420 }
    ],
    783
  ],
  [
    'without lines one is there for the whole sum, and lacks only its name',
    { ...sums(100, 19), lines: [] },
    [{ name: '', quantity: 1, jm_price: 100, tax: '19', tax_category: 'S' }],
    119
  ],
  ['an empty document is an empty form', { lines: [] }, [], 0]
])('%s', (_promise, read, items, total) => {
  const draft = draftOf({ confidence: 0.9, lines: [], ...read }, { name: 'Sava Oprema d.o.o.' });
  expect(draft.items).toHaveLength(items.length);
  expect(draft.items).toMatchObject(items);
  expect(totalsOfReviewed(draft.items).total_to_pay).toBe(total);
});

test('warnings name what the reviewer has to look at', () => {
  const lines = [line('Steel', 1, 100, { tax: 19 }), line('Freight', 1, 50)];
  const read = { confidence: 0.5, ...sums(150, 19), lines, supplier: said('SAVA OPREMA D.O.O.') };
  const { warnings, readings, items } = draftOf(
    { ...read, kind: said('proforma') },
    { name: 'Sava Oprema d.o.o.' }
  );
  expect(warnings).toEqual([
    'extracted_supplier_matches_buyer_check_parties',
    'low_extraction_confidence',
    'line_2_tax_category_normalized'
  ]);
  expect(readings.type?.confidence).toBe(0);
  expect(items.map(({ tax }) => tax)).toEqual(['19', '0']);
});
