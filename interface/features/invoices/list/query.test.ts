import { expect, test } from 'vitest';
import {
  noSalesFilters,
  readInvoiceLink,
  salesQuery,
  type InvoiceScope,
  type SalesFilters
} from './query.ts';

const asked = {
  page: 2,
  perPage: 25,
  search: '',
  sort: { column: 'invoice_date', direction: 'desc' }
} as const;
const always = { sales_type: 'sales', page: 2, per_page: 25, sort_by: 'invoice_date', sort_dir: 'desc' };

test.each<[string, InvoiceScope, Partial<SalesFilters>, object]>([
  ['all domestic invoices', 'domestic', {}, { exclude_foreign: true }],
  ['one type', 'domestic', { type: '386' }, { exclude_foreign: true, type: '386' }],
  ['foreign invoices, whatever the type', 'foreign', { type: '386' }, { type: 'foreign' }],
  [
    'a channel and statuses together',
    'domestic',
    { channel: 'sent', statuses: ['Approved', 'not_sef'] },
    { exclude_foreign: true, status: 'Approved' }
  ],
  [
    'a buyer, an open period and a least amount of nothing',
    'domestic',
    {
      company: { name: 'Vršac Metal d.o.o.', pib: '100948572' },
      period: { from: '2025-04-01', to: '' },
      amounts: { min: 0 }
    },
    { exclude_foreign: true, company: 'Vršac Metal d.o.o.', date_from: '2025-04-01', amount_min: 0 }
  ]
])('asks for %s', (_what, scope, filters, query) => {
  expect(salesQuery(scope, { ...noSalesFilters, ...filters }, asked)).toEqual({ ...always, ...query });
});

test.each([
  ['status=sent,Approved', { statuses: ['sent', 'Approved'] }],
  ['date_from=2026-12-01', { from: '2026-12-01' }],
  ['filter=new', { statuses: ['New'] }],
  ['filter=old&invoice_number=2025-7', { invoiceNumber: '2025-7' }],
  ['invoiceId=a1&invoice_number=2025-7', { invoiceId: 'a1', invoiceNumber: '2025-7' }]
])('reads the address "%s"', (address, link) => {
  const nothing = { invoiceId: '', invoiceNumber: '', statuses: [], from: '' };
  expect(readInvoiceLink(new URLSearchParams(address))).toEqual({ ...nothing, ...link });
});
