import { afterEach, expect, test, vi } from 'vitest';
import type { ActionItem } from '#contract/home.ts';
import { apiClient } from '#core/http.ts';
import { toastStore } from '#core/toasts.svelte.ts';
import { documentPanels } from '#features/documents/index.ts';
import { openChange, openWaiting } from './open-document.ts';

// The whole feature takes seconds to compile.
vi.mock('#features/invoices/index.ts', () => import('#features/invoices/viewer/panel-invoice.ts'));

const network = vi.spyOn(apiClient, 'call');
const invoice = { id: 'f1', type: '380', status: 'sent', e_invoice_status: 'Sent', sales_type: 'sales' };

afterEach(() => {
  documentPanels.clear();
  toastStore.shown = [];
  network.mockReset();
});

test.each([
  ['an invoice without a side, as a received one', invoice, undefined, 'purchase_invoice'],
  ['an invoice from the side that was asked for', invoice, 'sales', 'sales_invoice'],
  ['a draft, to be edited', { ...invoice, status: 'draft' }, 'sales', 'draft_invoice']
] as const)('opens %s', async (_case, record, direction, type) => {
  network.mockResolvedValue(record as never);
  await openChange({ id: 'f1', kind: 'invoice', direction });
  expect(documentPanels.active).toMatchObject({ type, item: { id: 'f1' } });
});

test('of two documents chosen quickly, only the second opens, however late the first one comes', async () => {
  const first = Promise.withResolvers<never>();
  network.mockReturnValueOnce(first.promise).mockResolvedValueOnce({ ...invoice, id: 'f2' } as never);
  const opening = openChange({ id: 'f1', kind: 'invoice' });
  await openChange({ id: 'f2', kind: 'invoice' });
  first.resolve(invoice as never);
  await opening;
  expect(documentPanels.tabs.map(({ item }) => item.id)).toEqual(['f2']);
});

test('a delivery document opens in its own panel, or says that it is gone', async () => {
  const item = { kind: 'despatch', api_document_id: 'o1', preview_type: 'despatch_advice_out' } as ActionItem;
  network.mockResolvedValueOnce({ data: { id: 'o1' } } as never);
  await openWaiting(item);
  expect(documentPanels.active?.type).toBe('despatch_advice_out');

  network.mockResolvedValueOnce({ data: null } as never);
  await openWaiting(item);
  expect(toastStore.shown).toMatchObject([{ message: 'dashboard.controlCenter.errors.documentNotFound' }]);
});
