import { expect, test, vi } from 'vitest';
import { apiClient } from '#core/http.ts';
import { noSalesFilters, salesQuery } from './query.ts';
import { CompanyInvoices } from './store.svelte.ts';

test('the filters go back to those of the rows that stay after a failure', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const service = vi.spyOn(apiClient, 'call').mockResolvedValue({ data: [{ id: 'f1' }], total_items: 1 });
  const invoices = new CompanyInvoices({
    noFilters: noSalesFilters,
    toQuery: (filters, list) => salesQuery('domestic', filters, list)
  });
  await invoices.narrow({ type: '386' });
  service.mockRejectedValueOnce(new Error('out of reach'));
  await invoices.narrow({ type: '381' });
  expect(invoices.filters.type).toBe('386');
  expect(invoices.list.rows).toHaveLength(1);
});
