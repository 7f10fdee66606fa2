import { expect, test } from 'vitest';
import { createInvoice, getInvoiceDocument, mailInvoice, updateInvoice } from '#contract/invoices.ts';
import { useService } from './service.double.ts';

const { person, address } = useService();

const invoice = {
  type: 'p380' as const,
  invoice_date: '2026-03-02',
  currency: 'RSD',
  client_firm_name: 'Voćar Oplenac d.o.o.',
  client_pib: '107215942'
};
const items = [
  { name: 'Servis', jm_price: 100, quantity: 1, jm: 'H87', tax_category: 'S20', tax: '20', discount_pct: '' }
];
const recipients = [{ email: 'nabavka@vocar.rs' }];

test('an invoice is mailed as a PDF, and signed as long as nobody has changed it since', async () => {
  const { call, companyId, headers } = await person('milica.saric', 'Sava Oprema');
  const { id, version } = await call(createInvoice, { body: { operation_id: 'proforma-1', invoice, items } });
  const params = { invoiceId: id };
  const sign = async (text: string) => {
    const form = new FormData();
    form.append('file', new File([text], 'a.pdf'));
    await fetch(`${address()}/v1/company/${companyId}/invoices/${id}/signed-copy`, {
      method: 'PUT',
      headers,
      body: form
    });
  };
  const mail = (operation: string) =>
    call(mailInvoice, { params, body: { operation_id: operation, recipients, signed_copy: true } });
  /** What goes with the newest mail. */
  const readAttachment = async () => {
    const outbox = await (await fetch(`${address()}/outbox`)).text();
    const [, link] = /href="(\/outbox\/[^"]+)"/.exec(outbox) ?? [];
    return (await fetch(address() + link)).text();
  };
  const listCopies = async () => (await call(getInvoiceDocument, { params })).attachments;

  expect(await mail('mail-early')).toMatchObject({ code: 'SIGNED_COPY_MISSING' });
  await call(mailInvoice, { params, body: { operation_id: 'mail-plain', recipients } });
  expect(await readAttachment()).toMatch(/^%PDF-1/);

  await sign('%PDF first');
  await sign('%PDF second');
  expect(await listCopies()).toMatchObject([{ is_signed_copy: true, size: 11 }]);

  expect(await mail('mail-signed')).toEqual({ email_status: 'sent' });
  expect(await readAttachment()).toBe('%PDF second');

  await call(updateInvoice, { params, body: { version, invoice: { ...invoice, note: 'Novo' }, items } });
  expect(await listCopies()).toEqual([]);
});
