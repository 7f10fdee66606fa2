import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import { moveExchangeInvoice } from '#contract/exchange.ts';
import {
  createInvoice,
  getInvoiceDocument,
  mailInvoice,
  searchInvoices,
  updateInvoice
} from '#contract/invoices.ts';
import { useService } from '../core/service.double.ts';

const { person, address, outbox, service, soon, jobsDone, lastMail } = useService();

const invoice = {
  type: 'p380' as const,
  invoice_date: '2026-03-02',
  promet_date: '2026-03-02',
  currency: 'RSD',
  client_firm_name: 'Voćar Oplenac d.o.o.',
  client_pib: '107215942',
  client_address: 'Žitna 1',
  client_city: 'Topola',
  client_zip: '34310'
};
const items = [
  { name: 'Servis', jm_price: 100, quantity: 1, jm: 'H87', tax_category: 'S20', tax: '20', discount_pct: '' }
];
const recipients = [{ email: 'nabavka@vocar.rs' }];

type Person = Awaited<ReturnType<typeof person>>;
function sign({ send, companyId }: Person, invoiceId: string, text: string) {
  const form = new FormData();
  form.append('file', new File([text], 'a.pdf'));
  return send('PUT', `/company/${companyId}/invoices/${invoiceId}/signed-copy`, form);
}

test('an invoice is mailed as a PDF, and signed as long as nobody has changed it since', async () => {
  const milica = await person('milica.saric', 'Sava Oprema');
  const { call } = milica;
  const { id, version } = await call(createInvoice, { body: { operation_id: 'proforma-1', invoice, items } });
  const params = { invoiceId: id };
  const mail = (operation: string) =>
    call(mailInvoice, { params, body: { operation_id: operation, recipients, signed_copy: true } });
  /** What goes with the newest mail. */
  const readAttachment = async () => {
    const mails = await (await fetch(outbox())).text();
    const [, link] = /href="(\/outbox\/[^"]+)"/.exec(mails) ?? [];
    return (await fetch(address() + link)).text();
  };
  const listCopies = async () => (await call(getInvoiceDocument, { params })).attachments;

  expect(await mail('mail-early')).toMatchObject({ code: 'SIGNED_COPY_MISSING' });
  await call(mailInvoice, { params, body: { operation_id: 'mail-plain', recipients } });
  expect(await readAttachment()).toMatch(/^%PDF-1/);

  await sign(milica, id, '%PDF first');
  await sign(milica, id, '%PDF second');
  expect(await listCopies()).toMatchObject([{ is_signed_copy: true, size: 11 }]);

  expect(await mail('mail-signed')).toMatchObject({
    recipients: [{ ...recipients[0], email_status: 'sent' }]
  });
  expect(await readAttachment()).toBe('%PDF second');

  await call(updateInvoice, { params, body: { version, invoice: { ...invoice, note: 'Novo' }, items } });
  expect(await listCopies()).toEqual([]);
});

test('of each address its sender hears whether the invoice went there', async () => {
  const { call } = await person('milica.saric', 'Sava Oprema');
  const { id } = await call(createInvoice, { body: { operation_id: 'proforma-2', invoice, items } });
  const mail = (...names: string[]) =>
    call(mailInvoice, {
      params: { invoiceId: id },
      body: { operation_id: names.join(), recipients: names.map((name) => ({ email: `${name}@vocar.rs` })) }
    });
  const { email_status: all, recipients: each } = await mail('nabavka', 'refused', 'busy', 'silent');
  expect([all, ...each.map(({ email_status: own }) => own)]).toEqual([
    ...['failed', 'sent', 'failed', 'failed', 'unknown']
  ]);
  expect(await mail('nabavka', 'silent')).toMatchObject({ email_status: 'unknown' });
});

test('a received invoice that is sent on asks for money in the name of who issued it', async () => {
  const { call } = await person('milica.saric', 'Sava Oprema');
  const {
    data: [received]
  } = await call(searchInvoices, { query: { sales_type: 'purchase' } });
  const params = { invoiceId: received!.id };
  await call(mailInvoice, { params, body: { operation_id: 'mail-received', recipients } });
  expect(lastMail()).toContain(`${received!.client_firm_name} vam šalje`);
});

test('a credit note goes to its buyer in his language and asks for no money', async () => {
  const { call } = await person('milica.saric', 'Sava Oprema');
  const note = {
    ...invoice,
    type: '381' as const,
    invoice_lang: 'de',
    source_invoices: [{ invoice_number: '2026-1' }]
  };
  const { id, invoice_number: number } = await call(createInvoice, {
    body: { operation_id: 'credit-note', invoice: note, items }
  });
  await call(mailInvoice, { params: { invoiceId: id }, body: { operation_id: 'mail-note', recipients } });
  expect(lastMail()).toBe(
    `Sava Oprema d.o.o. sendet Ihnen: Gutschrift ${number}.\n\nGutschriftbetrag: 120,00\u00a0RSD`
  );
});

test('what the exchange says of an invoice takes no signature away', async () => {
  const milica = await person('milica.saric', 'Sava Oprema');
  const { id, e_invoice_id: eInvoiceId } = await milica.call(createInvoice, {
    body: { operation_id: 'invoice-1', invoice: { ...invoice, type: '380' }, items }
  });
  await sign(milica, id, '%PDF');
  const operator = await person('operator', 'Sava Oprema');
  await operator.call(moveExchangeInvoice, { params: { eInvoiceId }, body: { status: 'Sent' } });
  const { attachments } = await milica.call(getInvoiceDocument, { params: { invoiceId: id } });
  expect(attachments).toMatchObject([{ is_signed_copy: true }]);
});

test('a file is deleted once nothing refers to it and nobody is working with it', async () => {
  const milica = await person('milica.saric', 'Sava Oprema');
  const { id } = await milica.call(createInvoice, { body: { operation_id: 'proforma-2', invoice, items } });
  const isThere = (text: string) =>
    service()
      .files.size(createHash('sha256').update(text).digest('hex'))
      .then(Boolean, () => false);

  await sign(milica, id, '%PDF replaced');
  await sign(milica, id, '%PDF mailed');
  await soon(async () => expect(await isThere('%PDF replaced')).toBe(false));

  const body = { operation_id: 'mail-kept', recipients, signed_copy: true };
  await milica.call(mailInvoice, { params: { invoiceId: id }, body });
  await service().files.storeDuring(async (store) => {
    await store(Buffer.from('%PDF newest'));
    await sign(milica, id, '%PDF newest');
    await sign(milica, id, '%PDF last');
    await jobsDone();
    expect(await isThere('%PDF newest')).toBe(true);
  });
  expect(await isThere('%PDF newest')).toBe(false);
  expect(await isThere('%PDF mailed')).toBe(true);

  const form = new FormData();
  form.append('files', new File(['no invoice'], 'a.xml'));
  const { body: answer } = await milica.send('POST', `/company/${milica.companyId}/invoices/import`, form);
  expect(answer).toMatchObject({ refused: [{ code: 'NOT_AN_INVOICE' }] });
  expect(await isThere('no invoice')).toBe(false);
});
