import { SignedXml } from 'xml-crypto';
import { expect, test } from 'vitest';
import { createInvoice, getInvoice, getInvoiceDocument, type Invoice } from '#contract/invoices.ts';
import { readCertificates } from '../exchange/seal.ts';
import { prepareInvoice } from './prepare.ts';
import { readInvoiceXml } from './read-xml.ts';
import { useService } from '../core/service.double.ts';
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

test('what is written as an e-invoice is read again, to the cent', () => {
  const written = prepareInvoice({ region: 'rs' }, form, items);
  const xml = writeInvoiceXml(written, seller, true);
  expect(xml).toContain('<cbc:PayableAmount currencyID="RSD">1384.76</cbc:PayableAmount>');
  expect(xml).toContain('<cbc:ID>S</cbc:ID><cbc:Percent>10</cbc:Percent>');

  const read = readInvoiceXml(xml)!;
  expect(read).toMatchObject({ invoice: { ...form, client_type: 'legal' }, seller });
  expect(prepareInvoice({ region: 'rs' }, read.invoice, read.items).totals).toEqual(written.totals);
});

test('an invoice abroad stays there, with its discount, its exemption and the advance that it took', () => {
  const abroad = {
    is_foreign: true,
    tax_exemption_reason: 'PDV-RS-24-1-2',
    client_country: 'AT',
    average_discount: 5,
    applied_advances: [{ id: 'a', total: 60, price: 50, tax_category: 'S20', tax: '20' }]
  };
  const free = { ...items[0]!, tax_category: 'Z', tax: '0' };
  const written = prepareInvoice({ region: 'rs' }, { ...form, ...abroad }, [...items, free]);
  const read = readInvoiceXml(writeInvoiceXml(written, seller, false))!;
  expect(read.invoice).toMatchObject({
    is_foreign: true,
    tax_exemption_reason: 'PDV-RS-24-1-2',
    applied_advances: [{ total: 60, price: 50, tax_category: 'S20' }]
  });
  expect(prepareInvoice({ region: 'rs' }, read.invoice, read.items).totals).toEqual(written.totals);
});

test('at home a discount in percent over the whole invoice lowers each line alike, also those with their own', () => {
  const atHome = { country: 'SI', client_country: 'SI', is_foreign: true, average_discount: 12.5 };
  const written = prepareInvoice({ region: 'eu' }, { ...form, ...atHome }, items);
  const read = readInvoiceXml(writeInvoiceXml(written, { ...seller, country: 'SI' }, false))!;
  const again = prepareInvoice({ region: 'eu' }, read.invoice, read.items);
  expect(again.totals).toEqual({ ...written.totals, groups: expect.anything() as unknown });
  expect(again.items.map(({ total }) => total)).toEqual([47.22, 1050]);
});

test('an invoice of another program comes to its own total, whatever it takes off or adds', () => {
  const extra = (isCharge: boolean, amount: number) =>
    `<AllowanceCharge><ChargeIndicator>${isCharge}</ChargeIndicator><Amount>${amount}</Amount>
      <TaxCategory><ID>S</ID><Percent>20</Percent></TaxCategory></AllowanceCharge>`;
  const line = (quantity: number, price: string, total: number, extras = '') =>
    `<InvoiceLine><InvoicedQuantity unitCode="H87">${quantity}</InvoicedQuantity>
      <LineExtensionAmount>${total}</LineExtensionAmount>${extras}
      <Item><Name>Zavrtnji</Name><ClassifiedTaxCategory><ID>S</ID><Percent>20</Percent></ClassifiedTaxCategory></Item>
      <Price>${price}</Price></InvoiceLine>`;
  const party = (taxId: string) =>
    `<Party><PartyTaxScheme><CompanyID>123/456</CompanyID></PartyTaxScheme>
      <PartyTaxScheme><CompanyID>${taxId}</CompanyID></PartyTaxScheme></Party>`;
  const read = readInvoiceXml(`<Invoice><ID>7</ID><IssueDate>2026-05-07</IssueDate>
    <InvoiceTypeCode>380</InvoiceTypeCode>
    <AccountingSupplierParty>${party('RS108734526')}</AccountingSupplierParty>
    <AccountingCustomerParty>${party('RS100948572')}</AccountingCustomerParty>
    ${extra(false, 10)}${extra(true, 7.5)}
    <LegalMonetaryTotal><TaxExclusiveAmount>120.83</TaxExclusiveAmount><PayableAmount>145</PayableAmount></LegalMonetaryTotal>
    ${line(2500, '<PriceAmount>4.20</PriceAmount><BaseQuantity>100</BaseQuantity>', 105)}
    ${line(10, '<PriceAmount>3.333</PriceAmount>', 28.33, extra(false, 6) + extra(true, 1))}
    ${line(-1, '<PriceAmount>10</PriceAmount>', -10)}
  </Invoice>`)!;
  expect(read.seller.pib).toBe('108734526');
  const { totals } = prepareInvoice({ region: 'rs' }, read.invoice, read.items);
  expect(totals).toMatchObject({ total: 120.83, total_to_pay: 145 });
});

test.each([
  ['no XML', 'faktura'],
  ['another document', '<Order xmlns="x"/>'],
  ['a cut file', '<Invoice><cbc:ID>1'],
  ['what a parser could choke on', '<Invoice>' + '<?x '.repeat(60_000)],
  ['entities that would grow', '<!DOCTYPE x [<!ENTITY a "aaaa">]><Invoice>&a;</Invoice>']
])('%s is no e-invoice', (_case, xml) => expect(readInvoiceXml(xml)).toBeUndefined());

test.each([
  ['a day that there isn’t', '2025-11-03', '2025-02-30'],
  ['a currency that there isn’t', 'RSD', 'din.'],
  ['an amount that no sum can hold', '>1384.76<', '>99999999999999.00<']
])('an e-invoice with %s is none', (_case, sound, odd) => {
  const xml = writeInvoiceXml(prepareInvoice({ region: 'rs' }, form, items), seller, true);
  expect(readInvoiceXml(xml.replaceAll(sound, odd))).toBeUndefined();
});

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

test('invoices written elsewhere are imported, others refused by file', async () => {
  const { call, companyId, headers } = await person('milica.saric', 'Sava');
  const attachment =
    '<cac:AdditionalDocumentReference><cbc:ID>1</cbc:ID><cac:Attachment><cbc:EmbeddedDocumentBinaryObject ' +
    'mimeCode="text/plain" filename="otpremnica.txt">cm9iYQ==</cbc:EmbeddedDocumentBinaryObject></cac:Attachment>' +
    '</cac:AdditionalDocumentReference><cac:AccountingSupplierParty>';
  const written = { ...prepareInvoice({ region: 'rs' }, { ...form, invoice_number: 'STARI-8' }, items) };
  const own = writeInvoiceXml(written, seller, true).replace('<cac:AccountingSupplierParty>', attachment);
  const send = async () => {
    const files = new FormData();
    files.append('files', new File([own], 'own.xml'));
    files.append('files', new File([own.replaceAll('108734526', '100000008')], 'other.xml'));
    files.append(
      'files',
      new File(
        [own.replaceAll('STARI-8', 'STARI-9').replace(/<cbc:IssueDate>\d{4}/, '<cbc:IssueDate>0001')],
        'old.xml'
      )
    );
    files.append('files', new File(['%PDF-'], 'picture.pdf'));
    const answer = await fetch(`${address()}/v1/company/${companyId}/invoices/import`, {
      method: 'POST',
      headers,
      body: files
    });
    return (await answer.json()) as { imported: Invoice[]; refused: object[] };
  };

  const { imported, refused } = await send();
  expect(imported).toMatchObject([{ invoice_number: 'STARI-8' }]);
  expect(refused).toEqual([
    { name: 'other.xml', code: 'OTHER_COMPANY' },
    { name: 'old.xml', code: 'INVOICE_INVALID' },
    { name: 'picture.pdf', code: 'NOT_AN_INVOICE' }
  ]);
  expect((await send()).refused).toContainEqual({ name: 'own.xml', code: 'ALREADY_THERE' });

  const params = { invoiceId: imported[0]!.id };
  expect(await call(getInvoice, { params })).toMatchObject({ status: 'not_sef', total_to_pay: '1384.76' });
  const { attachments } = await call(getInvoiceDocument, { params });
  expect(attachments).toMatchObject([{ name: 'otpremnica.txt', size: 4 }]);
  const file = await fetch(
    `${address()}/v1/company/${companyId}/invoices/${params.invoiceId}/attachments/${attachments[0]!.id}`,
    { headers }
  );
  expect(await file.text()).toBe('roba');
});
