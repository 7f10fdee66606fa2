import { SignedXml } from 'xml-crypto';
import { expect, test } from 'vitest';
import type { Answer } from '#contract/endpoint.ts';
import {
  createInvoice,
  downloadInvoiceXml,
  getInvoice,
  getInvoiceDocument,
  listBuyerAdvances,
  type importInvoices,
  type InvoiceForm
} from '#contract/invoices.ts';
import { createShareLink } from '#contract/share.ts';
import { readInvoice } from '#pdf-templates/read-invoice.ts';
import { readCertificates } from '../exchange/seal.ts';
import { printedInvoice } from './pdf.ts';
import { prepareInvoice } from './prepare.ts';
import { readInvoiceXml } from './read-xml.ts';
import { useService } from '../core/service.double.ts';
import { findInvoice } from './store.ts';
import { writeInvoiceXml } from './write-xml.ts';

const { person, address, db } = useService();

const seller = {
  name: 'Sava Oprema d.o.o.',
  pib: '108734526',
  mb: '20784539',
  address: 'Savski nasip 7',
  city: 'Beograd',
  zip: '11070',
  country: 'RS',
  email: '',
  account_number: '901-0000012450318-62'
};
const form = {
  type: '380' as const,
  invoice_number: 'STARI-7/25',
  invoice_date: '2025-11-03',
  promet_date: '2025-11-03',
  invoice_due_date: '2025-11-18',
  currency: 'RSD',
  note: 'Plaćanje <odmah> & bez odlaganja',
  client_firm_name: 'Đurđević "Žica" & sinovi',
  client_pib: '100948572',
  client_address: 'Žitna 1',
  client_city: 'Vršac',
  client_zip: '26300'
};
const items = [
  {
    name: 'Čelična užad',
    jm_price: 19.99,
    quantity: 3,
    jm: 'MTR',
    tax_category: 'S20',
    tax: '20',
    discount_pct: 10
  },
  { name: 'Priručnik', jm_price: 1200, quantity: 1, jm: 'H87', tax_category: 'S10', tax: '10' }
];

const read = (xml: string) => readInvoiceXml(Buffer.from(xml));
const print = (xml: string) => {
  const { invoice, items, stated, seller } = read(xml)!;
  return readInvoice({ invoice, items, stated, seller, isDomestic: true });
};

test('what is written as an e-invoice is read again, to the cent', () => {
  const note = {
    ...form,
    type: '381' as const,
    client_jbkjs: '02193',
    source_invoices: [{ invoice_number: 'STARI-6/25', invoice_date: '2025-10-30' }],
    period_from: '2025-10-01',
    period_to: '2025-10-31',
    nastanak_pdv: '35'
  };
  const { invoice, ...written } = prepareInvoice({ region: 'rs' }, note, items);
  const xml = writeInvoiceXml({ invoice, ...written }, seller, true);
  expect(xml).toContain('<cbc:PayableAmount currencyID="RSD">1384.76</cbc:PayableAmount>');
  expect(xml).toContain('<cbc:ID>S</cbc:ID><cbc:Percent>10</cbc:Percent>');
  // The last day to pay stands in no credit note.
  const fields = { ...note, invoice_due_date: '', client_type: 'legal' };
  expect(read(xml)).toMatchObject({
    invoice: fields,
    items: written.items.map(({ name, jm_price, discount, total }) => ({ name, jm_price, discount, total })),
    stated: { ...written.totals, payable: 1384.76 },
    seller
  });
  expect(read(xml.replaceAll(/<[^<]*>(RS)?100948572<[^>]*>/g, ''))!.invoice.client_type).toBe('individual');
});

test('an invoice abroad stays there, with its discount, its exemption and the advance that it took', () => {
  const abroad = {
    is_foreign: true,
    tax_exemption_reason: 'PDV-RS-24-1-2',
    client_country: 'AT',
    client_email: 'office@example.at',
    client_pib: '',
    average_discount: 5,
    applied_advances: [{ id: 'a', total: 60, price: 50, tax_category: 'S20', tax: '20' }]
  };
  const free = { ...items[0]!, tax_category: 'Z', tax: '0' };
  const written = prepareInvoice({ region: 'rs' }, { ...form, ...abroad }, [...items, free]);
  const { invoice, stated } = read(writeInvoiceXml(written, seller, false))!;
  expect(invoice).toMatchObject({ is_foreign: true, tax_exemption_reason: 'PDV-RS-24-1-2', client_pib: '' });
  const { total, total_to_pay } = written.totals;
  expect(stated).toMatchObject({ total, total_to_pay, prepaid: 60, payable: total_to_pay - 60 });
});

/** Screws, a drill with two deductions, and goods that come back; with what the whole invoice adds and takes off. */
const ofOthers = (totals: string, kind = '380') => {
  const tax = '<ID>S</ID><Percent>20</Percent>';
  const extra = (isCharge: boolean, amount: number) =>
    `<AllowanceCharge><ChargeIndicator>${isCharge}</ChargeIndicator><Amount>${amount}</Amount>
      <TaxCategory>${tax}</TaxCategory></AllowanceCharge>`;
  const line = (quantity: number, price: string, total: number, extras = '') =>
    `<InvoiceLine><InvoicedQuantity unitCode="H87">${quantity}</InvoicedQuantity>
      <LineExtensionAmount>${total}</LineExtensionAmount>${extras}
      <Item><Name>Zavrtnji</Name><ClassifiedTaxCategory>${tax}</ClassifiedTaxCategory></Item>
      <Price>${price}</Price></InvoiceLine>`;
  const party = (taxId: string) =>
    `<Party><PartyTaxScheme><CompanyID>123/456</CompanyID></PartyTaxScheme>
      <PartyTaxScheme><CompanyID>${taxId}</CompanyID></PartyTaxScheme></Party>`;
  return `<Invoice><ID>7</ID><IssueDate>2026-05-07</IssueDate>
    <InvoiceTypeCode>${kind}</InvoiceTypeCode>
    <AccountingSupplierParty>${party('RS108734526')}</AccountingSupplierParty>
    <AccountingCustomerParty>${party('RS100948572')}</AccountingCustomerParty>
    ${extra(false, 10)}${extra(true, 7.5)}
    <TaxTotal><TaxSubtotal><TaxableAmount>120.83</TaxableAmount><TaxAmount>24.16</TaxAmount>
      <TaxCategory>${tax}</TaxCategory></TaxSubtotal></TaxTotal>
    <LegalMonetaryTotal><TaxExclusiveAmount>120.83</TaxExclusiveAmount>
      <TaxInclusiveAmount>144.99</TaxInclusiveAmount>${totals}</LegalMonetaryTotal>
    ${line(2500, '<PriceAmount>4.20</PriceAmount><BaseQuantity>100</BaseQuantity>', 105)}
    ${line(10, '<PriceAmount>3.333</PriceAmount>', 28.33, extra(false, 6) + extra(true, 1))}
    ${line(-1, '<PriceAmount>10</PriceAmount>', -10)}
  </Invoice>`;
};

test('an invoice of another program keeps its lines and sums, whatever it takes off, adds and rounds', () => {
  const xml = ofOthers('<PrepaidAmount>50</PrepaidAmount><PayableAmount>95</PayableAmount>');
  expect(read(xml)).toMatchObject({
    seller: { pib: '108734526' },
    stated: { groups: [{ category: 'S20', rate: 20, base: 120.83, tax: 24.16 }], pdv: 24.16 }
  });
  const { lines, sums, payable } = print(xml);
  expect(lines.map(({ cells }) => cells.at(-3))).toEqual(['105,00', '28,33', '-10,00', '-10,00', '7,50']);
  expect(sums.slice(-3).map(({ value }) => value)).toEqual(['144,99', '-50,00', '0,01']);
  expect(payable).toBe('95,00\u00a0RSD');
});

test('what an advance calls prepaid is what later invoices take off', () => {
  const xml = ofOthers('<PrepaidAmount>144.99</PrepaidAmount><PayableAmount>0</PayableAmount>', '386');
  expect(read(xml)).toMatchObject({ stated: { total: 120.83, prepaid: 0, payable: 144.99 } });
});

test.each([
  ['no XML', 'faktura'],
  ['another document', '<Order xmlns="x"/>'],
  ['a cut file', '<Invoice><cbc:ID>1'],
  ['what a parser could choke on', '<Invoice>' + '<?x '.repeat(60_000)],
  ['entities that would grow', '<!DOCTYPE x [<!ENTITY a "aaaa">]><Invoice>&a;</Invoice>']
])('%s is no e-invoice', (_case, xml) => expect(read(xml)).toBeUndefined());

test('the exchange vouches for what it holds, whatever becomes of the seller', async () => {
  const { call, companyId } = await person('milica.saric', 'Sava');
  const body = { operation_id: 'seal-an-invoice', invoice: form, items };
  const { id } = await call(createInvoice, { body });
  const { xml, certificates } = await call(getInvoiceDocument, { params: { invoiceId: id } });
  expect(certificates).toEqual(readCertificates(xml));

  const [signature = ''] = /<ds:Signature .*<\/ds:Signature>/.exec(xml) ?? [];
  const check = (document: string) => {
    const signed = new SignedXml({ getCertFromKeyInfo: SignedXml.getCertFromKeyInfo });
    signed.loadSignature(signature);
    return signed.checkSignature(document);
  };
  expect(check(xml)).toBe(true);
  expect(check(xml.replace('1384.76', '1.00'))).toBe(false);

  db().run(`UPDATE companies SET address = 'Nova 1' WHERE id = :companyId`, { companyId });
  expect((await call(getInvoiceDocument, { params: { invoiceId: id } })).xml).toBe(xml);
});

type Imported = Answer<typeof importInvoices>;
const importBy = async (
  who: Awaited<ReturnType<typeof person>>,
  files: Record<string, string | Uint8Array>
) => {
  const body = new FormData();
  for (const [name, content] of Object.entries(files)) {
    body.append('files', new File([content as Uint8Array<ArrayBuffer>], name));
  }
  const path = `${address()}/v1/company/${who.companyId}/invoices/import`;
  const answer = await fetch(path, { method: 'POST', headers: who.headers, body });
  return (await answer.json()) as Imported;
};

test('invoices written elsewhere are imported and stay as they are, others are refused by file', async () => {
  const milica = await person('milica.saric', 'Sava');
  const { call, companyId, headers } = milica;
  const attachment =
    '<cac:AdditionalDocumentReference><cbc:ID>1</cbc:ID><cac:Attachment><cbc:EmbeddedDocumentBinaryObject ' +
    'mimeCode="text/plain" filename="otpremnica.txt">cm9iYQ==</cbc:EmbeddedDocumentBinaryObject></cac:Attachment>' +
    '</cac:AdditionalDocumentReference><cac:AccountingSupplierParty>';
  const written = { ...prepareInvoice({ region: 'rs' }, { ...form, invoice_number: 'STARI-8' }, items) };
  const own = writeInvoiceXml(written, seller, true)
    .replace('encoding="UTF-8"', 'encoding="windows-1250"')
    .replace('<cac:AccountingSupplierParty>', attachment)
    .replace(/<cbc:PayableAmount(.*?)>1384.76/, '<cbc:PayableAmount$1>1385.00');
  // In that code page each of our letters is one byte.
  const letters: Record<string, number> = {
    Č: 0xc8,
    č: 0xe8,
    ć: 0xe6,
    đ: 0xf0,
    Đ: 0xd0,
    Ž: 0x8e,
    š: 0x9a,
    ž: 0x9e
  };
  const bytes = Uint8Array.from(own, (letter) => letters[letter] ?? letter.charCodeAt(0));
  const another = (pattern: string | RegExp, text: string) =>
    own.replaceAll('STARI-8', 'STARI-9').replaceAll(pattern, text);

  const { imported, refused } = await importBy(milica, {
    'own.xml': bytes,
    'other.xml': own.replaceAll('108734526', '100000008'),
    'old.xml': another(/<cbc:IssueDate>\d{4}/g, '<cbc:IssueDate>0001'),
    'dinars.xml': another('>RSD<', '>din.<'),
    'endless.xml': another('>1384.76<', '>99999999999999.00<'),
    'corrected.xml': another('>380<', '>384<'),
    'half.xml': another('>1385.00<', '>700.00<'),
    'picture.pdf': '%PDF-'
  });
  expect(imported).toMatchObject([{ invoice_number: 'STARI-8' }]);
  expect(refused.map(({ name, code, kind }) => [name, code, kind])).toEqual([
    ['other.xml', 'OTHER_COMPANY', '380'],
    ['old.xml', 'INVOICE_INVALID', '380'],
    ['dinars.xml', 'INVOICE_INVALID', '380'],
    ['endless.xml', 'INVOICE_INVALID', '380'],
    ['corrected.xml', 'KIND_UNKNOWN', '384'],
    ['half.xml', 'SUM_CONTRADICTORY', '380'],
    ['picture.pdf', 'NOT_AN_INVOICE', '']
  ]);
  const again = await importBy(milica, { 'own.xml': own });
  expect(again.refused).toMatchObject([{ code: 'ALREADY_THERE' }]);

  const params = { invoiceId: imported[0]!.id };
  expect(await call(getInvoice, { params })).toMatchObject({
    status: 'not_sef',
    client_firm_name: form.client_firm_name,
    total_to_pay: '1385.00'
  });
  const printed = printedInvoice(db(), { region: 'rs' }, findInvoice(db(), companyId, params.invoiceId));
  expect(readInvoice(printed).payable).toContain('1.385,00');
  const { xml, attachments } = await call(getInvoiceDocument, { params });
  expect(xml).toBe(own);
  // The invoice's own XML has its place already.
  expect(attachments).toMatchObject([{ name: 'otpremnica.txt', size: 4 }]);
  expect(attachments).toHaveLength(1);
  const download = async (path: string) => {
    const answer = await fetch(`${address()}/v1/company/${companyId}/invoices/${params.invoiceId}/${path}`, {
      headers
    });
    return Buffer.from(await answer.arrayBuffer());
  };
  expect(String(await download(`attachments/${attachments[0]!.id}`))).toBe('roba');
  expect((await download('document/xml')).equals(bytes)).toBe(true);

  const source_invoices = [{ invoice_number: 'STARI-8' }];
  const credit = { ...form, type: '381' as const, invoice_number: 'STARI-10', source_invoices };
  const note = writeInvoiceXml(prepareInvoice({ region: 'rs' }, credit, items), seller, true);
  const { imported: notes } = await importBy(milica, { 'note.xml': note });
  expect((await call(getInvoice, { params: { invoiceId: notes[0]!.id } })).links).toMatchObject([
    { link_type: 'corrects', id: params.invoiceId }
  ]);
});

test('an imported invoice has taken the advance that it names, whichever file comes first', async () => {
  const milica = await person('milica.saric', 'Sava');
  const write = (more: Partial<InvoiceForm>, lines = items) =>
    writeInvoiceXml(prepareInvoice({ region: 'rs' }, { ...form, ...more }, lines), seller, true);
  const taken = { id: 'elsewhere', invoice_number: 'AVANS-1', total: 550, price: 500, tax: '10' };
  const final = (invoice_number: string) => write({ invoice_number, applied_advances: [taken] });
  const files = [
    final('STARI-11'),
    write({ type: '386', invoice_number: 'AVANS-1' }, [items[1]!]),
    final('STARI-12')
  ];
  const invoices = [];
  for (const xml of files) {
    const { imported } = await importBy(milica, { 'faktura.xml': xml });
    invoices.push({ invoiceId: imported[0]!.id });
  }
  const [first, advance, last] = await Promise.all(
    invoices.map((params) => milica.call(getInvoice, { params }))
  );
  expect(advance!.avans_summary).toMatchObject({ remaining_amount: '220.00', used_on_count: 2 });
  for (const invoice of [first, last])
    expect(invoice).toMatchObject({
      total_amount: '753.97',
      total_to_pay: '834.76',
      links: [{ link_type: 'advance_applied' }]
    });
});

test('what an imported invoice names no advance for, it has taken from the buyer’s oldest, once', async () => {
  const milica = await person('milica.saric', 'Sava');
  const buyer = { client_pib: '104857293', client_firm_name: 'Morava Gradnja' };
  const write = (more: Partial<InvoiceForm>, lines = [items[1]!]) =>
    writeInvoiceXml(prepareInvoice({ region: 'rs' }, { ...form, ...buyer, ...more }, lines), seller, true);
  const paidBefore = (invoice_number: string, more: Partial<InvoiceForm> = {}) =>
    write({ invoice_number, applied_advances: [{ id: 'x', total: 1000, price: 900, tax: '10' }], ...more })
      // An older program, which names nothing.
      .replaceAll(/<(ext:UBLExtensions|cac:BillingReference)\b.*?<\/\1>/g, '');
  const advance = { type: '386' as const, invoice_number: 'AVANS-7', invoice_date: '2025-10-01' };
  const lowered = { type: '381' as const, source_invoices: [{ invoice_number: 'AVANS-8' }] };
  await importBy(milica, {
    'early.xml': paidBefore('STARI-20', { invoice_date: '2025-09-01' }),
    'late.xml': paidBefore('STARI-21'),
    'euro.xml': paidBefore('STARI-22', { currency: 'EUR' }),
    'note.xml': write({ ...lowered, invoice_number: 'KO-1' })
  });
  await importBy(milica, { 'advance.xml': write(advance) });
  await importBy(milica, { 'second.xml': write({ ...advance, invoice_number: 'AVANS-8' }) });
  const query = { ...buyer, client_jmbg: '', currency: 'RSD' };
  const offered = await milica.call(listBuyerAdvances, { query });
  expect(offered.map((one) => [one.invoice_number, one.remaining_amount, one.remaining_net])).toEqual([
    ['AVANS-7', '320.00', '290.91'],
    // The note was imported before what it corrects.
    ['AVANS-8', '0.00', '0.00']
  ]);
});

test('own invoices share an advance as they did when they were issued, in whatever order they come back', async () => {
  const milica = await person('milica.saric', 'Sava');
  const item = { ...items[1]!, tax_category: 'S20', tax: '20' };
  const buyer = { ...form, client_pib: '104857293', client_firm_name: 'Morava Gradnja' };
  const issue = async (more: Partial<InvoiceForm>, jm_price: number) => {
    const body = {
      operation_id: `share-${jm_price}`,
      invoice: { ...buyer, ...more },
      items: [{ ...item, jm_price }]
    };
    return milica.call(createInvoice, { body });
  };
  const advance = await issue({ type: '386', avans_payment_date: form.invoice_date }, 83.34);
  const issued = [advance];
  // The last one takes what rounding has left: 27.78, 27.78 and 27.78 of 33.33, 33.33 and 33.35.
  for (const [index, total] of [33.33, 33.33, 33.35].entries())
    issued.push(await issue({ applied_advances: [{ id: advance.id, total }] }, 100 + index));
  const read = ({ id }: { id: string }) => milica.call(getInvoice, { params: { invoiceId: id } });
  const sums = async (invoices: { id: string }[]) =>
    (await Promise.all(invoices.map(read))).map((invoice) => [invoice.total_amount, invoice.total_to_pay]);
  const before = await sums(issued);

  const files = [];
  for (const { id } of issued)
    files.push((await milica.call(getInvoiceDocument, { params: { invoiceId: id } })).xml);
  db().run(
    "UPDATE invoices SET invoice_number = 'x' || invoice_number WHERE id IN (SELECT value FROM json_each(:ids))",
    {
      ids: JSON.stringify(issued.map(({ id }) => id))
    }
  );
  const imported = [];
  for (const xml of files.reverse())
    imported.unshift(...(await importBy(milica, { 'own.xml': xml })).imported);
  expect(await sums(imported)).toEqual(before);
});

test('an imported advance of several tax rates stands in the books, and no invoice deducts it', async () => {
  const milica = await person('milica.saric', 'Sava');
  const write = (invoice_number: string, lines: typeof items) =>
    writeInvoiceXml(
      prepareInvoice({ region: 'rs' }, { ...form, invoice_number }, lines),
      seller,
      true
    ).replace('>380<', '>386<');
  const { imported } = await importBy(milica, {
    'one.xml': write('AVANS-2', [items[1]!]),
    'several.xml': write('AVANS-3', items)
  });
  expect(imported).toHaveLength(2);
  const { client_pib = '', client_firm_name } = form;
  const query = { client_pib, client_firm_name, client_jmbg: '', currency: form.currency };
  const offered = (await milica.call(listBuyerAdvances, { query })).map(
    ({ invoice_number: number }) => number
  );
  expect(offered).toContain('AVANS-2');
  expect(offered).not.toContain('AVANS-3');
  const body = {
    operation_id: 'advance-of-several-rates',
    invoice: { ...form, applied_advances: [{ id: imported[1]!.id, total: 10, price: 9, tax: '10' }] },
    items
  };
  expect(await milica.call(createInvoice, { body })).toMatchObject({ code: 'ADVANCE_OF_SEVERAL_RATES' });
});

test('a proforma is no e-invoice, neither as a file nor behind a link', async () => {
  const { call } = await person('milica.saric', 'Sava');
  const body = { operation_id: 'proforma-without-xml', invoice: { ...form, type: 'p380' as const }, items };
  const { id } = await call(createInvoice, { body });
  const params = { invoiceId: id };
  expect((await call(getInvoiceDocument, { params })).xml).toBe('');
  expect(await call(downloadInvoiceXml, { params })).toMatchObject({ code: 'NO_E_INVOICE' });
  const link = {
    invoice_id: id,
    invoice_artifact: 'xml',
    allow_download: true,
    watermark: false,
    expires_in: 7
  };
  expect(await call(createShareLink, { body: link })).toMatchObject({ code: 'NO_E_INVOICE' });
});
