import { AxiosError, type AxiosResponse } from 'axios';
import { beforeEach, expect, test, vi } from 'vitest';
import {
  createInvoice,
  sendInvoice,
  updateInvoice,
  type InvoiceDetail,
  type InvoiceDraftData,
  type InvoiceForm
} from '#contract/invoices.ts';
import { apiClient } from '#core/http.ts';
import { toastStore } from '#core/toasts.svelte.ts';
import { InvoiceLines } from './lines/invoice-lines.svelte.ts';
import { InvoiceSaving } from './saving.svelte.ts';
import { parseContents } from './viewer/contents.ts';

/** A service that keeps one invoice, and gives a repeated wish its first answer. */
let stored: InvoiceDetail | undefined;
let isAnswerLost = false;
const call = vi.spyOn(apiClient, 'call').mockImplementation(async (endpoint, options) => {
  const { for_approval, ...contents } = (options!.body ?? {}) as unknown as InvoiceDraftData & {
    for_approval?: boolean;
  };
  const request_data = btoa(JSON.stringify(contents));
  const status = for_approval ? 'draft' : 'sent';
  if (endpoint === createInvoice) {
    stored ??= {
      id: 'i1',
      sales_type: 'sales',
      type: '380',
      version: 1,
      request_data,
      status
    } as InvoiceDetail;
  }
  if (endpoint === updateInvoice) stored = { ...stored!, request_data };
  if (endpoint === sendInvoice) stored = { ...stored!, status: 'sent' };
  if (isAnswerLost) throw new AxiosError('Network Error', AxiosError.ERR_NETWORK);
  return stored as never;
});
vi.spyOn(console, 'error').mockReturnValue();

function openForm() {
  const lines = new InvoiceLines({
    isDomestic: true,
    defaultCategory: 'S20',
    defaultUnit: 'H87',
    readUnit: (unit) => unit
  });
  lines.load([{ name: 'Vijak', jm_price: 10, quantity: 4 }]);
  const invoice: InvoiceForm = {
    type: '380',
    invoice_date: '2025-05-28',
    currency: 'RSD',
    client_firm_name: 'A'
  };
  const form = {
    lines,
    toRecord: () => ({ ...invoice }),
    arrival: () => Promise.resolve(),
    loadAdvances: vi.fn(),
    fill: (contents: InvoiceDraftData) => {
      Object.assign(invoice, contents.invoice);
      lines.load(contents.items);
    }
  };
  return { lines, invoice, form, saving: new InvoiceSaving(form, 'Test') };
}
const quantity = () => parseContents(stored!).items[0]?.quantity;

beforeEach(() => {
  stored = undefined;
  isAnswerLost = true;
  toastStore.shown = [];
  call.mockClear();
});

test('a draft whose answer was lost becomes the invoice, with what was changed since', async () => {
  const { lines, saving } = openForm();
  await saving.save();
  expect(saving.holdsEdits).toBe(false);
  isAnswerLost = false;
  lines.changeLine(lines.rows[0]!, { quantity: 7 });
  expect(saving.holdsEdits).toBe(true);

  await saving.issue(async () => true);
  expect(saving.issued).toMatchObject({ id: 'i1', status: 'sent' });
  expect(quantity()).toBe(7);
});

test('what is issued already doesn’t become a draft', async () => {
  const { saving } = openForm();
  await saving.issue(async () => true);
  expect(saving.issued).toBeUndefined();
  isAnswerLost = false;
  await saving.save();
  expect(saving.issued).toMatchObject({ id: 'i1', status: 'sent' });
  // Nobody reads any more that it isn't known.
  expect(toastStore.shown).toEqual([]);
});

test('an invoice that is saved takes back nothing that was said of another', async () => {
  call.mockRejectedValueOnce(new AxiosError('Refused', '', undefined, undefined, { status: 422 } as never));
  await openForm().saving.save();
  isAnswerLost = false;
  await openForm().saving.save();
  expect(toastStore.shown.map(({ message }) => message)).toEqual([
    'errors.saving',
    'invoices.form.draftSaved'
  ]);
});

test('whoever saves again after a colleague keeps the colleague’s changes, and hears what both have changed', async () => {
  isAnswerLost = false;
  const { lines, invoice, saving } = openForm();
  lines.load([
    { name: 'Vijak', jm_price: 10, quantity: 4 },
    { name: 'Matica', jm_price: 2, quantity: 4 }
  ]);
  await saving.save();

  const theirs = parseContents(stored!);
  Object.assign(theirs.invoice, { note: 'Hitno', invoice_due_date: '2025-06-10', client_firm_name: 'B' });
  theirs.items[1]!.quantity = 9;
  stored = { ...stored!, version: 5, request_data: btoa(JSON.stringify(theirs)) };
  Object.assign(invoice, { invoice_due_date: '2025-06-20', promet_date: '2025-05-27' });
  lines.changeLine(lines.rows[0]!, { quantity: 7 });
  const response = { status: 409, data: { code: 'VERSION_CONFLICT' } } as never;
  call.mockRejectedValueOnce(new AxiosError('Conflict', undefined, undefined, undefined, response));
  await saving.save();
  expect(saving.refusal).toBe('errors.recordChangedMeanwhile errors.changedByBoth');
  expect(saving.holdsEdits).toBe(true);

  await saving.save();
  expect(call.mock.lastCall?.[1]?.body).toMatchObject({
    version: 5,
    invoice: {
      note: 'Hitno',
      client_firm_name: 'B',
      invoice_due_date: '2025-06-20',
      promet_date: '2025-05-27'
    },
    items: [{ quantity: 7 }, { quantity: 9 }]
  });
});

test('a form that gives way to its draft’s page takes no more typing', async () => {
  isAnswerLost = false;
  const { saving } = openForm();
  const leave = vi.fn(() => Promise.resolve(expect(saving.isSending).toBe(true)));
  await saving.save(leave);
  expect(leave).toHaveBeenCalledOnce();
  expect(saving.isSending).toBe(false);
});

test('a line that was typed but not entered counts, and has no price until somebody tells it', async () => {
  isAnswerLost = false;
  const { lines, saving } = openForm();
  lines.changeEntry({ name: 'Matica' });
  expect(saving.holdsEdits).toBe(true);
  await saving.save();
  expect(parseContents(stored!).items.map(({ name }) => name)).toEqual(['Vijak', 'Matica']);
  expect(lines.rows[1]).toMatchObject({ name: 'Matica', jm_price: '' });
});

test('a currency that the form sets while it opens is no edit, another one that the user chooses is', () => {
  const { invoice, saving } = openForm();
  invoice.currency = 'EUR';
  expect(saving.holdsEdits).toBe(false);
  saving.settle();
  invoice.currency = 'USD';
  expect(saving.holdsEdits).toBe(true);
});

test('where another invoice was quicker to take an advance, the form shows what is left of it', async () => {
  const { form, saving } = openForm();
  const response = { status: 409, data: { code: 'ADVANCE_USED_UP' } } as AxiosResponse;
  call.mockRejectedValueOnce(new AxiosError('', undefined, undefined, undefined, response));
  await saving.issue(() => Promise.resolve(true));
  expect(form.loadAdvances).toHaveBeenCalledOnce();
});
