import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getInvoice } from '#contract/invoices.ts';
import { apiClient } from '#core/http.ts';
import { refused } from '#core/refused-request.double.ts';
import { documentPanels } from '#features/documents/index.ts';
import { decideAction } from '../decide.ts';
import { invoiceRefetchStore } from '../refetch.svelte.ts';
import { readPanelInvoice, type PanelInvoice } from './panel-invoice.ts';
import { InvoiceViewerStore, openLinkedInvoice } from './store.svelte.ts';

type Answer = Record<string, unknown>;
const network = vi.spyOn(apiClient, 'call');
const detail = {
  id: 'f1',
  company_id: null,
  type: '380',
  status: 'sent',
  sales_type: 'sales',
  links: [],
  total_to_pay: '1500.00'
};

/** A service that answers invoices when the test wants it to. */
function answerWith(answer: Answer | Promise<Answer>) {
  network.mockImplementation(async (endpoint) => {
    if (endpoint !== getInvoice) return { xml: '', certificates: [], attachments: [], log: [] } as never;
    return (await answer) as never;
  });
}

function openPanel(record: PanelInvoice) {
  documentPanels.open(record, 'sales_invoice');
  return new InvoiceViewerStore(documentPanels._activeId!);
}

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => {
  documentPanels.clear();
  invoiceRefetchStore.reset();
  network.mockReset();
});

test('the details of a record are fetched once and merged into its panel', async () => {
  answerWith(detail);
  const viewer = openPanel({ id: 'f1', expense_category: 'fuel' });
  const record = { id: 'f1' };
  const [first, second] = await Promise.all([
    viewer.loadStructuredInvoiceDetail(record),
    viewer.loadStructuredInvoiceDetail(record)
  ]);
  expect(first).toBe(second);
  expect(documentPanels.item).toMatchObject({ ...detail, expense_category: 'fuel' });

  await viewer.loadStructuredInvoiceDetail(first!);
  expect(network).toHaveBeenCalledTimes(1);
});

test('a list that shows an older state than the opened invoice loads again', async () => {
  answerWith({ ...detail, version: 3 });
  for (const version of [3, 2]) {
    const record = { id: 'f1', version };
    await openPanel(record).loadStructuredInvoiceDetail(record);
    expect(invoiceRefetchStore.current.shouldRefetch).toBe(version < 3);
  }
});

test('an invoice that is loaded anew stays so, whatever was asked for before', async () => {
  const { promise, resolve } = Promise.withResolvers<Answer>();
  answerWith(promise);
  const viewer = openPanel({ id: 'f1' });
  const earlier = viewer.loadStructuredInvoiceDetail({ id: 'f1' });
  answerWith({ ...detail, version: 2, e_invoice_status: 'Seen' });
  await viewer.reload('f1');
  resolve({ ...detail, version: 1, e_invoice_status: 'Sent' });
  await earlier;
  expect(documentPanels.item).toMatchObject({ version: 2, e_invoice_status: 'Seen' });
});

test('an answer for a panel that was closed meanwhile changes nothing', async () => {
  const { promise, resolve } = Promise.withResolvers<Answer>();
  answerWith(promise);
  const viewer = openPanel({ id: 'f1' });
  const answer = viewer.loadStructuredInvoiceDetail({ id: 'f1' });
  documentPanels.clear();
  documentPanels.open({ id: 'f2' }, 'sales_invoice');
  resolve(detail);
  expect(await answer).toBeUndefined();
  expect(documentPanels.item).toEqual({ id: 'f2' });
});

test('a failure leaves the record as the list had it', async () => {
  answerWith(Promise.reject(new Error('Service gone')));
  const record = { id: 'f1', client_firm_name: 'Zlatar Drvo' };
  expect(await openPanel(record).loadStructuredInvoiceDetail(record)).toBe(record);
});

test('whoever decides after a colleague is shown what was decided', async () => {
  network.mockRejectedValue(refused(409, { code: 'INVOICE_DECIDED' }));
  const reload = vi.fn();
  const decide = decideAction(() => ({ invoice: { e_invoice_id: '7' }, reason: '' }), reload);
  expect(await decide.start('accept')).toBe(false);
  expect(reload).toHaveBeenCalledOnce();
});

test('a draft goes to its own viewer, also when another panel was opened meanwhile', async () => {
  answerWith({ ...detail, status: 'draft' });
  const viewer = openPanel({ id: 'f1' });
  const opening = viewer.openInvoiceInViewer({ id: 'f1' }, new AbortController().signal);
  documentPanels.open({ id: 'f2' }, 'sales_invoice');
  await opening;
  expect(documentPanels.tabs.map(({ type }) => type)).toEqual(['draft_invoice', 'sales_invoice']);
});

test.each([
  [
    { currency: 'EUR', e_invoice_status: 'Seen' },
    'sales_invoice',
    { status: { type: 'Seen' }, total_to_pay: '1500 EUR' }
  ],
  // Issued outside the exchange, it opens all the same.
  [{ currency: '', e_invoice_status: '', status: 'not_sef' }, 'sales_invoice', { total_to_pay: '1500' }],
  [{ sales_type: 'purchase', currency: 'RSD' }, 'purchase_invoice', {}],
  [{ type: 'p380', status: 'not_sef' }, 'draft_invoice', { status: 'not_sef' }]
] as [Answer, string, Answer][])('a linked invoice %j opens as %s', async (change, type, shown) => {
  answerWith({ ...detail, ...change });
  await openLinkedInvoice('f1');
  expect(documentPanels.active).toMatchObject({ type, item: { ...shown, _structuredDetailLoaded: true } });
  expect(readPanelInvoice(documentPanels.item as PanelInvoice).status).toBe(change.status ?? 'sent');
});
