import { expect, test } from 'vitest';
import { parseEInvoice, readEInvoice } from './e-invoice.ts';

const invoice = (sums: Record<string, number>, more = '') => {
  const { tax, ...totals } = sums;
  const amounts = Object.entries(totals).map(([name, sum]) => `<${name}Amount>${sum}</${name}Amount>`);
  return `<Invoice><ID>7</ID><TaxTotal><TaxAmount>${tax}</TaxAmount></TaxTotal>
    <LegalMonetaryTotal>${amounts.join('')}</LegalMonetaryTotal>${more}</Invoice>`;
};
const line = '<InvoiceLine><InvoicedQuantity>1</InvoicedQuantity></InvoiceLine>';

test.each([
  [
    'Danish ones have the tax in place of the sum without it',
    invoice({ tax: 25, TaxExclusive: 25, TaxInclusive: 125, Payable: 125 }, line),
    { total: 100, pdv: 25, total_to_pay: 125, payable: 125 }
  ],
  [
    'earlier editions have rounded the sum with tax',
    invoice({ tax: 24.93, TaxExclusive: 99.7, TaxInclusive: 125, PayableRounding: 0.37, Payable: 125 }, line),
    { total: 99.7, pdv: 24.93, total_to_pay: 124.63, prepaid: 0, payable: 125 }
  ],
  [
    'the tax holds as it is told, also where the sum was rounded on its own',
    invoice({ tax: 20, TaxExclusive: 100, TaxInclusive: 120.01, Payable: 120.01 }, line),
    { total: 100, pdv: 20, total_to_pay: 120, payable: 120.01 }
  ],
  [
    'the shortest form leaves out what was paid before',
    invoice({ tax: 20, TaxExclusive: 100, TaxInclusive: 120, Payable: 40 }),
    { total_to_pay: 120, prepaid: 80, payable: 40 }
  ],
  [
    'sums for others are asked for beside the total',
    invoice({ tax: 20, TaxExclusive: 100, TaxInclusive: 120, Payable: 150 }, line),
    { total_to_pay: 120, prepaid: 0, payable: 150 }
  ]
])('the sums of e-invoices: %s', (_promise, xml, totals) => {
  expect(parseEInvoice(xml)!.totals).toMatchObject(totals);
});

test.each([
  `<Invoice><UBLExtensions><UBLExtension><ExtensionContent><SrbDtExt><InvoicedPrepaymentAmount><ID>A-1</ID>
    <TaxTotal><TaxSubtotal><TaxableAmount>4000</TaxableAmount><TaxAmount>760</TaxAmount><TaxCategory>
    <Percent>19</Percent></TaxCategory></TaxSubtotal></TaxTotal></InvoicedPrepaymentAmount></SrbDtExt></ExtensionContent>
    </UBLExtension></UBLExtensions>
    <BillingReference><InvoiceDocumentReference><ID>R-7</ID></InvoiceDocumentReference></BillingReference></Invoice>`,
  `<CrossIndustryInvoice><SupplyChainTradeTransaction><ApplicableHeaderTradeSettlement>
    <InvoiceReferencedDocument><IssuerAssignedID>R-7</IssuerAssignedID></InvoiceReferencedDocument>
    <SpecifiedAdvancePayment><PaidAmount>4760</PaidAmount><IncludedTradeTax><CalculatedAmount>760</CalculatedAmount>
    <RateApplicablePercent>19</RateApplicablePercent></IncludedTradeTax><InvoiceSpecifiedReferencedDocument>
    <IssuerAssignedID>A-1</IssuerAssignedID></InvoiceSpecifiedReferencedDocument></SpecifiedAdvancePayment>
    </ApplicableHeaderTradeSettlement></SupplyChainTradeTransaction></CrossIndustryInvoice>`
])('each advance is read with its own tax, in both standards', (xml) => {
  const { advances, corrects } = parseEInvoice(xml)!;
  expect(advances).toEqual([{ number: 'A-1', category: 'S', rate: 19, base: 4000, tax: 760 }]);
  expect(corrects.map(({ number }) => number)).toEqual(['R-7', 'A-1']);
});

test('a credit note needs no code of its kind, and a day may name its time zone', () => {
  const xml = '<CreditNote><ID>7</ID><IssueDate>2026-05-07+02:00</IssueDate></CreditNote>';
  expect(parseEInvoice(xml)).toMatchObject({ type: '381', kind: 'credit-note', issueDate: '2026-05-07' });
});

test.each(['380', '383', '386'])(
  'what comes to less than nothing gives money back, also as type %s',
  (type) => {
    const code = `<InvoiceTypeCode>${type}</InvoiceTypeCode>`;
    const xml = invoice({ tax: -20, TaxExclusive: -100, TaxInclusive: -120 }, code + line);
    expect(readEInvoice(xml)).toMatchObject({ kind: { value: 'credit-note' }, gross: { value: 120 } });
  }
);
