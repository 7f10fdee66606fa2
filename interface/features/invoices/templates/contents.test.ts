import { expect, test } from 'vitest';
import type { InvoiceTemplate } from '#contract/invoice-templates.ts';
import { invoiceOfToday } from './contents.ts';

const template = (invoice: object, is_foreign = false) =>
  ({
    is_foreign,
    invoice: {
      type: '380',
      invoice_number: '2026-0003',
      invoice_date: '2026-01-20',
      promet_date: '2026-01-19',
      invoice_due_date: '2026-02-04',
      client_firm_name: 'Vršac Metal d.o.o.',
      ...invoice
    },
    items: []
  }) as unknown as InvoiceTemplate;

test('a template becomes an invoice of today with the same days to pay, and takes no advance again', () => {
  const applied_advances = [{ id: 'a', total: 100 }];
  const advance = template({ type: '386', nastanak_pdv: '432', applied_advances });
  expect(invoiceOfToday(advance, '2026-02-20').invoice).toMatchObject({
    type: '380',
    nastanak_pdv: undefined,
    client_firm_name: 'Vršac Metal d.o.o.',
    invoice_number: '',
    invoice_date: '2026-02-20',
    promet_date: '2026-02-20',
    invoice_due_date: '2026-03-07',
    applied_advances: []
  });
});

test.each([
  ['p380', false, '380'],
  ['f380', true, 'f380'],
  ['p380', true, 'fp380']
])('from %s (abroad: %s) comes %s', (type, isForeign, issued) => {
  expect(invoiceOfToday(template({ type }, isForeign)).invoice.type).toBe(issued);
});
