import { AxiosError } from 'axios';
import { beforeEach, expect, test, vi } from 'vitest';
import { toastStore } from '#core/toasts.svelte.ts';
import { reportCreateFailure } from './creation-failure.ts';

beforeEach(() => {
  vi.spyOn(console, 'error').mockReturnValue();
  vi.stubGlobal('location', { pathname: '/rs/company/invoices/add/380' });
  toastStore.shown = [];
});

test.each([
  [true, 'errors.invoiceCreatedClientError', 'errors.invoiceCreatedDoNotRetry'],
  [false, 'errors.createInvoice', 'errors.invoiceCreateRetry']
])('a failure where the invoice exists (%s) says "%s" and "%s"', (invoiceCreated, message, recovery) => {
  reportCreateFailure(new TypeError('no such field'), { invoiceCreated, component: 'DomesticInvoiceCreate' });
  expect(toastStore.shown).toMatchObject([{ message, diagnostics: { invoiceCreated, recovery } }]);
});

test('an invoice that a colleague has issued meanwhile isn’t called a failure', () => {
  const response = { status: 409, data: { code: 'INVOICE_ISSUED' } } as never;
  const error = new AxiosError('Conflict', undefined, undefined, undefined, response);
  reportCreateFailure(error, { invoiceCreated: false, component: 'DomesticInvoiceCreate' });
  expect(toastStore.shown.map(({ message }) => message)).toEqual(['invoices.form.failures.issued']);
});
