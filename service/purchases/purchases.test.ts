import { PDFDocument } from '@cantoo/pdf-lib';
import sharp from 'sharp';
import { beforeAll, expect, test } from 'vitest';
import {
  deleteIncomingCandidate,
  getIncomingCandidate,
  importIncomingCandidate,
  listIncomingCandidates,
  listInvoiceMailboxes,
  readInvoiceSource,
  saveIncomingCandidate,
  scanIncomingMailboxes,
  uploadIncomingFiles,
  type IncomingInvoiceCandidate
} from '#contract/incoming-invoices.ts';
import { getInvoice, searchInvoices } from '#contract/invoices.ts';
import { getSpending } from '#contract/spending.ts';
import { getPayableEvidence, listPayableCases, previewPayableDraft } from '#contract/payables.ts';
import { totalsOfReviewed } from '#domain/incoming-invoices.ts';
import { startJob } from '../core/jobs.ts';
import { useService } from '../core/service.double.ts';
import { takeIn } from './candidates.ts';
import { sumsJob } from './reading.ts';

const { person, jobsDone, address, service } = useService();
type Person = Awaited<ReturnType<typeof person>>;
let milica: Person;
let nikola: Person;

beforeAll(async () => {
  milica = await person('milica.saric', 'Sava');
  nikola = await person('nikola.djukic', 'Sava');
});

/** An invoice of a supplier in Bremen; his number tells one from another. */
async function invoicePdf(number: string, lines = ['Dichtungssatz   25   17,40   435,00'], total = '435,00') {
  const pdf = await PDFDocument.create();
  const page = pdf.addPage([595, 842]);
  const texts = [
    'Brandt OHG - Hafenstr. 12 - 28217 Bremen',
    'Sava Oprema d.o.o.',
    '11070 Beograd',
    `Rechnung Nr. ${number}`,
    'Rechnungsdatum: 07.05.2026',
    'USt-IdNr. DE811907980',
    'Bezeichnung   Menge   Preis   Gesamt',
    ...lines,
    `Gesamtbetrag EUR   ${total}`
  ];
  for (const [row, text] of texts.entries()) {
    for (const [column, cell] of text.split('   ').entries()) {
      page.drawText(cell, { x: 40 + column * 130, y: 780 - row * 20, size: 10 });
    }
  }
  return pdf.save();
}

async function upload(who: Person, ...files: [name: string, content: Uint8Array][]) {
  const form = new FormData();
  for (const [name, content] of files) {
    // What the sender says of its kind doesn't count.
    form.append('files', new File([content as Uint8Array<ArrayBuffer>], name, { type: 'text/html' }));
  }
  return who.call(uploadIncomingFiles, { body: form as never });
}

async function readAnew({ id }: IncomingInvoiceCandidate) {
  await jobsDone();
  return milica.call(getIncomingCandidate, { params: { candidateId: id } });
}

async function uploadRead(name: string, content: Uint8Array) {
  const { candidates } = await upload(milica, [name, content]);
  return readAnew(candidates[0]!);
}

const importIt = (who: Person, { id, version }: IncomingInvoiceCandidate) =>
  who.call(importIncomingCandidate, { params: { candidateId: id }, body: { version } });

test('a document is read, reviewed and imported once, whoever presses the button', async () => {
  const pdf = await invoicePdf('26-100');
  const read = await uploadRead('brandt.pdf', pdf);
  expect(read).toMatchObject({
    status: 'needs_review',
    invoice: {
      client_firm_name: 'Brandt OHG',
      client_pib: 'DE811907980',
      invoice_number: '26-100',
      invoice_date: '2026-05-07',
      currency: 'EUR',
      total_read: '435.00',
      expense_category: 'materials',
      items: [{ name: 'Dichtungssatz', quantity: 25, jm_price: 17.4, total: 435 }]
    }
  });

  const invoice = { ...read.invoice!, items: [{ ...read.invoice!.items[0]!, quantity: '20', total: 1 }] };
  const saved = await milica.call(saveIncomingCandidate, {
    params: { candidateId: read.id },
    body: { version: read.version, invoice }
  });
  expect(await importIt(nikola, read)).toMatchObject({ code: 'VERSION_CONFLICT' });
  const answers = await Promise.all([importIt(milica, saved), importIt(nikola, saved)]);
  expect(answers[1].invoice_id).toBe(answers[0].invoice_id);

  // What the page has computed doesn't count either.
  const params = { invoiceId: answers[0].invoice_id };
  expect(await milica.call(getInvoice, { params })).toMatchObject({
    sales_type: 'purchase',
    is_foreign: true,
    client_country: 'DE',
    total_to_pay: '348.00',
    e_invoice_id: '',
    lifecycle: { next_action: '' }
  });
  const foreign = { sales_type: 'purchase', currency_scope: 'foreign', search: '26-100' } as const;
  expect((await milica.call(searchInvoices, { query: foreign })).total_items).toBe(1);
  // The source is what the invoice's panel shows.
  const shown = await fetch(
    `${address()}/v1/company/${milica.companyId}/invoices/${params.invoiceId}/document/pdf`,
    { headers: milica.headers }
  );
  expect(Buffer.from(await shown.arrayBuffer()).equals(pdf)).toBe(true);
  expect(await milica.call(readInvoiceSource, { params })).toMatchObject({
    status: 'ready',
    extracted: { invoice_number: '26-100', currency: 'EUR' }
  });

  expect(await upload(nikola, ['again.pdf', pdf])).toMatchObject({
    candidates: [],
    already_imported_count: 1
  });
  const again = await uploadRead(
    'other-scan.pdf',
    await invoicePdf('26 - 100'.replaceAll(' ', ''), ['Neu   1   5,00   5,00'], '5,00')
  );
  expect(await importIt(milica, again)).toMatchObject({ code: 'ALREADY_THERE' });
});

test('the same bytes are one candidate, under two names and from two people at once', async () => {
  const pdf = await invoicePdf('26-200');
  const [one, other] = await Promise.all([
    upload(milica, ['a.pdf', pdf], ['b.pdf', pdf]),
    upload(nikola, ['c.pdf', pdf])
  ]);
  const ids = [...one.candidates, ...other.candidates].map(({ id }) => id);
  expect(new Set(ids).size).toBe(1);
  expect(one.existing_count + other.existing_count).toBe(1);
});

test('what can not be opened fails and is read anew when it comes again; what says nothing waits with an empty form', async () => {
  const encrypted = await PDFDocument.create();
  encrypted.addPage();
  encrypted.encrypt({ userPassword: 'x', ownerPassword: 'y' });
  const locked = await encrypted.save();
  const failed = await uploadRead('locked.pdf', locked);
  expect(failed).toMatchObject({
    status: 'failed',
    invoice: null,
    extraction_error: expect.stringMatching(/encrypted/)
  });
  expect(await importIt(milica, failed)).toMatchObject({ code: 'CANDIDATE_UNREAD' });
  expect((await upload(milica, ['locked.pdf', locked])).candidates[0]).toMatchObject({
    id: failed.id,
    status: 'processing'
  });

  const white = await sharp({ create: { width: 300, height: 400, channels: 3, background: 'white' } })
    .tiff()
    .toBuffer();
  const empty = await uploadRead('Scan.TIFF', white);
  expect(empty).toMatchObject({ status: 'needs_review', invoice: { invoice_number: '', items: [] } });
  expect(await importIt(milica, empty)).toMatchObject({ code: 'INVOICE_INVALID' });
  const shownAs = async ({ id }: { id: string }) => {
    const path = `/company/${milica.companyId}/incoming-invoices/candidates/${id}/source`;
    return (await milica.send('GET', path)).headers.get('content-type');
  };
  expect(await shownAs(empty)).toBe('image/png');

  const pages = await sharp([white, white], { join: { animated: true } })
    .tiff()
    .toBuffer();
  expect(await shownAs(await uploadRead('Dve strane.tif', pages))).toBe('application/pdf');

  await milica.call(deleteIncomingCandidate, { params: { candidateId: empty.id } });
  const { candidates } = await milica.call(listIncomingCandidates, {
    query: { status: 'failed,needs_review' }
  });
  expect(candidates.map(({ id }) => id)).not.toContain(empty.id);
});

test.each([
  ['notes.txt', 10, 'FILE_UNSUPPORTED'],
  ['invoice.pdf', 20 * 1024 * 1024 + 1, 'FILE_TOO_LARGE']
])('%s of %d bytes is refused', async (name, size, code) => {
  expect(await upload(milica, [name, new Uint8Array(size)])).toMatchObject({ code });
});

test.each([
  ['Sava', 'DE811907980', ['101', '436']],
  ['Sava', '100948572', ['101', '271', '435']],
  ['Triglav', 'DE811907980', ['310', '221']],
  ['Triglav', 'SI81234567', ['310', '160', '220']]
])('%s deducts the VAT of suppliers at home only: %s', async (name, client_pib, accounts) => {
  const own = await person('milica.saric', name);
  const number = `${name}-${client_pib}`;
  const { candidates } = await upload(own, [`${number}.pdf`, await invoicePdf(number)]);
  await jobsDone();
  const params = { candidateId: candidates[0]!.id };
  const read = await own.call(getIncomingCandidate, { params });
  const invoice = {
    ...read.invoice!,
    client_pib,
    items: [{ ...read.invoice!.items[0]!, name: 'Zaptivka', tax: '22' }]
  };
  const saved = await own.call(saveIncomingCandidate, { params, body: { version: read.version, invoice } });
  await own.call(importIncomingCandidate, { params, body: { version: saved.version } });
  await jobsDone();

  // One list shows all invoices of a company outside Serbia, whatever it asks for.
  const query = { sales_type: 'purchase', currency_scope: 'foreign', search: number } as const;
  expect((await own.call(searchInvoices, { query })).total_items).toBe(1);
  const { items } = await own.call(listPayableCases, { query: { q: number } });
  const draft = await own.call(previewPayableDraft, { params: { caseId: items[0]!.id } });
  expect(draft).toMatchObject({ debit: '530.70', credit: '530.70' });
  expect(draft.rows.map(({ account }) => account)).toEqual(accounts);
  const partners = service().db.all(
    'SELECT country FROM partners WHERE company_id = :companyId AND pib = :client_pib',
    { companyId: own.companyId, client_pib }
  );
  expect(partners).toEqual([{ country: /^\D\D/.exec(client_pib)?.[0] ?? 'RS' }]);
});

/** Deposits come back, the tax is rounded line by line, half was paid before, and the rest is asked for in whole coins. */
const eInvoice = (() => {
  const category = (rate: number) => `<TaxCategory><ID>S</ID><Percent>${rate}</Percent></TaxCategory>`;
  const line = (name: string, quantity: number, price: number, rate: number) =>
    `<InvoiceLine><InvoicedQuantity>${quantity}</InvoicedQuantity>
      <LineExtensionAmount>${(quantity * price).toFixed(2)}</LineExtensionAmount><Item><Name>${name}</Name>
      <ClassifiedTaxCategory><Percent>${rate}</Percent></ClassifiedTaxCategory></Item>
      <Price><PriceAmount>${price}</PriceAmount></Price></InvoiceLine>`;
  const group = (rate: number, base: number, tax: number) =>
    `<TaxSubtotal><TaxableAmount>${base}</TaxableAmount><TaxAmount>${tax}</TaxAmount>${category(rate)}</TaxSubtotal>`;
  return `<Invoice><ID>E-77</ID><IssueDate>2026-05-07</IssueDate><InvoiceTypeCode>380</InvoiceTypeCode>
    <DocumentCurrencyCode>EUR</DocumentCurrencyCode>
    <AccountingSupplierParty><Party><PartyTaxScheme><CompanyID>SI47120398</CompanyID></PartyTaxScheme>
      <PartyLegalEntity><RegistrationName>Pivovarna Laško</RegistrationName></PartyLegalEntity></Party></AccountingSupplierParty>
    <TaxTotal>${group(22, 100, 22.01)}${group(9.5, -10, -0.95)}</TaxTotal>
    <LegalMonetaryTotal><TaxExclusiveAmount>90.00</TaxExclusiveAmount><TaxInclusiveAmount>111.06</TaxInclusiveAmount>
      <PrepaidAmount>50.00</PrepaidAmount><PayableAmount>61.00</PayableAmount></LegalMonetaryTotal>
    ${line('Pivo', 4, 25, 22)}${line('Povratna embalaža', -5, 2, 9.5)}</Invoice>`;
})();

/** As it comes over the Peppol network. */
async function readXml({ call, companyId }: Person, name: string, xml: string) {
  await service().files.storeDuring(async (store) => {
    const file = { name, ...(await store(Buffer.from(xml))) };
    const origin = { companyId, source: 'peppol' as const, at: new Date().toISOString() };
    service().db.transaction(() => takeIn(service().db, [file], origin));
  });
  await jobsDone();
  const { candidates } = await call(listIncomingCandidates, { query: { source: 'peppol' } });
  return candidates.find((candidate) => candidate.file_name === name)!;
}

test('what an e-invoice asks for is asked from the review to the books', async () => {
  const triglav = await person('milica.saric', 'Triglav');
  const { call, companyId, headers } = triglav;
  const { id, version, invoice } = await readXml(triglav, 'E-77.xml', eInvoice);
  expect(totalsOfReviewed(invoice!)).toMatchObject({ total_to_pay: 111.06, prepaid: 50, payable: 61 });
  const [beer] = invoice!.items;
  const changed = { ...invoice!, items: [{ ...beer!, quantity: 2 }] };
  // Two less at 22.50, since the returned deposit has lowered the price, with 22 %.
  expect(totalsOfReviewed(changed)).toMatchObject({ total_to_pay: 56.16, prepaid: 50, payable: 6.1 });

  const params = { candidateId: id };
  const isPdf = async (path: string) => {
    const answer = await fetch(`${address()}/v1/company/${companyId}/${path}`, { headers });
    return answer.headers.get('content-type') === 'application/pdf';
  };
  expect(await isPdf(`incoming-invoices/candidates/${id}/source`)).toBe(true);
  // It was read before e-invoices told their sums, and a page that was open then saves what has been typed there.
  const { stated: _stated, ...older } = { ...invoice!, account_number: 'SI56 1910 0000 0123 438' };
  service().db.update('incoming_invoices', id, { invoice: JSON.stringify({ ...older, account_number: '' }) });
  startJob(service(), sumsJob, { companyId }, { id });
  await jobsDone();
  const saved = await call(saveIncomingCandidate, { params, body: { version, invoice: older } });
  expect(saved.invoice).toEqual({ ...invoice, account_number: older.account_number });
  const { invoice_id: invoiceId } = await call(importIncomingCandidate, {
    params,
    body: { version: saved.version }
  });
  expect(await call(getInvoice, { params: { invoiceId } })).toMatchObject({ total_to_pay: '61.00' });
  const [spent] = await call(getSpending, { query: { date_from: '2026-05-07', date_to: '2026-05-08' } });
  expect(spent!.vendor_breakdown).toContainEqual({ vendor_name: 'Pivovarna Laško', amount: '111.00' });
  expect(await isPdf(`invoices/${invoiceId}/document/pdf`)).toBe(true);
  await jobsDone();
  const { items } = await call(listPayableCases, { query: { q: 'E-77' } });
  const { debit, credit, rows } = await call(previewPayableDraft, { params: { caseId: items[0]!.id } });
  expect(debit).toBe(credit);
  expect(rows.at(-1)).toMatchObject({ account: '220', credit: '61.00' });
});

test('an advance that was paid before its invoice came still brings its tax into the books', async () => {
  const triglav = await person('milica.saric', 'Triglav');
  const xml = eInvoice
    .replaceAll('E-77', 'E-78')
    .replace('>380<', '>386<')
    .replace('>50.00</PrepaidAmount><PayableAmount>61.00<', '>111.06</PrepaidAmount><PayableAmount>0<');
  const read = await readXml(triglav, 'E-78.xml', xml);
  await triglav.call(importIncomingCandidate, {
    params: { candidateId: read.id },
    body: { version: read.version }
  });
  await jobsDone();
  const { items } = await triglav.call(listPayableCases, { query: { q: 'E-78' } });
  const { rows } = await triglav.call(previewPayableDraft, { params: { caseId: items[0]!.id } });
  expect(rows.map(({ debit, credit }) => [debit, credit])).toEqual([
    ['0.00', '21.06'],
    ['21.06', '0.00']
  ]);
});

test('what was paid by card keeps its tax, and that of an advance is deducted once', async () => {
  const triglav = await person('milica.saric', 'Triglav');
  const whole = eInvoice.replace('SI47120398', 'SI15012557');
  const paid = whole.replace(
    '>50.00</PrepaidAmount><PayableAmount>61.00<',
    '>111.06</PrepaidAmount><PayableAmount>0<'
  );
  const naming = (number: string) =>
    `<BillingReference><InvoiceDocumentReference><ID>${number}</ID></InvoiceDocumentReference></BillingReference>`;
  const enter = async (number: string, paymentMeans: string, xml: string, named = '') => {
    const facts = `<PaymentMeans><PaymentMeansCode>${paymentMeans}</PaymentMeansCode></PaymentMeans>${named}`;
    const file = xml.replace('E-77', number).replace('<TaxTotal>', `${facts}<TaxTotal>`);
    const { id: candidateId, version } = await readXml(triglav, `${number}.xml`, file);
    await triglav.call(importIncomingCandidate, { params: { candidateId }, body: { version } });
    await jobsDone();
    const { items } = await triglav.call(listPayableCases, { query: { q: number } });
    const params = { caseId: items[0]!.id };
    const { rows, debit, credit } = await triglav.call(previewPayableDraft, { params });
    expect(debit).toBe(credit);
    return rows;
  };
  /** What the posting of an invoice deducts. */
  const enterTax = async (...invoice: Parameters<typeof enter>) => {
    const tax = (await enter(...invoice)).find(({ account }) => account === '160');
    return Number(tax?.debit ?? 0) - Number(tax?.credit ?? 0);
  };
  expect(await enterTax('E-80', '30', paid)).toBe(21.06);
  expect(await enterTax('E-81', '30', whole.replace('>380<', '>386<'))).toBe(21.06);
  expect(await enterTax('E-82', '48', paid)).toBe(21.06);
  expect(await enterTax('E-83', '48', paid, naming('E-81'))).toBe(0);
  expect(await enterTax('E-84', '30', paid, naming('E-1 of last year'))).toBe(0);
  // What an advance gives back was no cost.
  const returned = await enter('E-85', '30', whole.replace('>380<', '>381<'), naming('E-81'));
  expect(returned.map(({ account }) => account)).toEqual(['132', '160', '220']);
});

test('an invoice tells the tax of each advance, and stays as it was posted when one comes later', async () => {
  const triglav = await person('milica.saric', 'Triglav');
  const enter = async (number: string, xml: string) => {
    const file = xml.replace('E-77', number).replace('SI47120398', 'SI87654321');
    const { id: candidateId, version } = await readXml(triglav, `${number}.xml`, file);
    await triglav.call(importIncomingCandidate, { params: { candidateId }, body: { version } });
    await jobsDone();
  };
  const taken = (number: string, rate: number, base: number, tax: number) =>
    `<InvoicedPrepaymentAmount><ID>${number}</ID><TaxTotal><TaxSubtotal><TaxableAmount>${base}</TaxableAmount>
      <TaxAmount>${tax}</TaxAmount><TaxCategory><ID>S</ID><Percent>${rate}</Percent></TaxCategory></TaxSubtotal></TaxTotal>
     </InvoicedPrepaymentAmount>`;
  const advances = taken('E-91', 22, 30, 6.6) + taken('E-92', 9.5, 10, 0.95);
  const told = `<UBLExtensions><UBLExtension><ExtensionContent><SrbDtExt>${advances}</SrbDtExt></ExtensionContent></UBLExtension></UBLExtensions>`;
  await enter(
    'E-90',
    eInvoice
      .replace('<ID>', `${told}<ID>`)
      .replace('>50.00</PrepaidAmount><PayableAmount>61.00<', '>47.55</PrepaidAmount><PayableAmount>63.51<')
  );
  const { items } = await triglav.call(listPayableCases, { query: { q: 'E-90' } });
  const params = { caseId: items[0]!.id };
  const read = async () => {
    const { rows } = await triglav.call(previewPayableDraft, { params });
    const { completeness } = await triglav.call(getPayableEvidence, { params });
    return { tax: rows.find(({ account }) => account === '160')?.debit, missing: completeness.missing };
  };
  const posted = await read();
  expect(posted).toMatchObject({ tax: '13.51', missing: ['submitted', 'approved', 'posted'] });
  await enter('E-91', eInvoice.replace('>380<', '>386<'));
  expect(await read()).toEqual(posted);
  const [spent] = await triglav.call(getSpending, {
    query: { date_from: '2026-05-07', date_to: '2026-05-08' }
  });
  // The advance with 111.00, and the invoice without what it has taken of that.
  expect(spent!.vendor_breakdown).toContainEqual(expect.objectContaining({ amount: '185.46' }));
});

test('what a customer has written in the company’s name is no debt, and says which type it is', async () => {
  const triglav = await person('milica.saric', 'Triglav');
  const [own] = service().db.all<{ pib: string }>('SELECT pib FROM companies WHERE id = :id', {
    id: triglav.companyId
  });
  const xml = eInvoice.replaceAll('E-77', 'E-79').replace('SI47120398', own!.pib).replace('>380<', '>389<');
  expect(await readXml(triglav, 'E-79.xml', xml)).toMatchObject({
    status: 'failed',
    extraction_error: 'Written by a customer, as type 389'
  });
});

test('an invoice in dinars does not pass by the exchange, and strangers see nothing', async () => {
  const read = await uploadRead('domestic.pdf', await invoicePdf('26-300'));
  const saved = await milica.call(saveIncomingCandidate, {
    params: { candidateId: read.id },
    body: { version: read.version, invoice: { ...read.invoice!, currency: 'RSD' } }
  });
  expect(await importIt(milica, saved)).toMatchObject({ code: 'INVOICE_INVALID' });

  const stranger = await person('vrsac.nabavka', 'Vršac');
  expect(await stranger.call(getIncomingCandidate, { params: { candidateId: read.id } })).toMatchObject({
    code: 'NOT_FOUND'
  });
});

test('invoices among the attachments of one’s own mailboxes become candidates, once', async () => {
  const mailboxes = await milica.call(listInvoiceMailboxes);
  expect(mailboxes.map(({ address }) => address)).toContain('prodaja@savaoprema.rs');
  const ask = { body: { inbox_ids: mailboxes.map(({ id }) => id), days_back: 90 } };
  const nikola = await person('nikola.djukic', 'Sava');
  expect(await nikola.call(scanIncomingMailboxes, ask)).toMatchObject({ code: 'MAILBOX_MISSING' });
  expect(await nikola.call(listInvoiceMailboxes)).toHaveLength(1);
  // Without a role he may no longer use e-mail.
  service().db.run(
    "UPDATE members SET role_id = NULL WHERE user_id = (SELECT id FROM users WHERE username = 'nikola.djukic')"
  );
  expect(await nikola.call(listInvoiceMailboxes)).toEqual([]);

  const listed = async () => {
    await jobsDone();
    const { candidates } = await milica.call(listIncomingCandidates, { query: { source: 'email' } });
    return candidates.map(({ file_name: name }) => name);
  };
  await milica.call(scanIncomingMailboxes, ask);
  const invoices = await listed();
  expect(invoices).toEqual(['Faktura ŠT-131-26.pdf']);
  expect(await milica.call(scanIncomingMailboxes, ask)).toMatchObject({
    created_count: 0,
    existing_count: invoices.length
  });
  expect(await listed()).toEqual(invoices);
});
