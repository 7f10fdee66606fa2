import { expect, test } from 'vitest';
import { readEInvoice } from '#documents/invoices/e-invoice.ts';
import type { LineReading } from '#documents/invoices/lines.ts';
import type { InvoiceReading } from '#documents/invoices/read-invoice.ts';
import { recomputeCandidateLine, totalsOfReviewed } from '#domain/incoming-invoices.ts';
import { sumOf } from '#domain/money.ts';
import { draftOf } from './draft.ts';

const line = (
  name: string,
  quantity: number,
  price: number,
  more: Partial<LineReading> = {}
): LineReading => ({
  name,
  quantity,
  unit: '',
  price,
  discount: 0,
  total: quantity * price,
  confidence: 0.9,
  ...more
});
const said = <Value>(value: Value) => ({ value, confidence: 0.9 });
const sums = (net: number, tax: number) => ({ net: said(net), tax: said(tax), gross: said(net + tax) });

test.each<[string, Partial<InvoiceReading>, object[], number]>([
  [
    'prices with tax become prices without it',
    { ...sums(87.4, 17.48), lines: [line('Diesel', 1, 96.98), line('Cleaner', 1, 7.9)] },
    [
      { jm_price: 80.82, tax: '20' },
      { jm_price: 6.58, tax: '20' }
    ],
    104.88
  ],
  [
    'a deduction is taken off the dearest line',
    { gross: said(783), lines: [line('Logo', 1, 450), line('Layout', 12, 35), line('Discount', 1, -87)] },
    [
      { name: 'Logo', total: 363 },
      { name: 'Layout', total: 420 }
    ],
    783
  ],
  [
    'a deduction in percent lowers each line, and no price is rounded for it',
    {
      gross: said(37.6),
      lines: [
        line('Cable', 10, 4.21, { discount: 5, total: 40 }),
        line('Clip', 1, 0.32, { total: 0.32 }),
        line('Discount', 1, -2.72, { discount: 6.75 })
      ]
    },
    [
      { jm_price: 4.21, total: 37.3 },
      { jm_price: 0.32, total: 0.3 }
    ],
    37.6
  ],
  [
    'without lines one is there for the whole sum, and lacks only its name',
    { ...sums(100, 19), lines: [] },
    [{ name: '', quantity: 1, jm_price: 100, tax: '19', tax_category: 'S' }],
    119
  ],
  [
    'the rate that comes to the tax has as many decimals as it needs',
    { ...sums(1000, 82.5), lines: [line('Freight', 1, 1000)] },
    [{ tax: '8.25' }],
    1082.5
  ],
  [
    'tax that was rounded line by line stays, at the usual rate',
    { ...sums(20.06, 4.02), lines: [line('Bolt', 1, 10.03), line('Nut', 1, 10.03)] },
    [{ tax: '20' }, { tax: '20' }],
    24.08
  ],
  ['an empty document is an empty form', { lines: [] }, [], 0]
])('%s', (_promise, read, items, total) => {
  const draft = draftOf({ confidence: 0.9, lines: [], ...read }, { name: 'Sava Oprema d.o.o.' });
  expect(draft.items).toHaveLength(items.length);
  expect(draft.items).toMatchObject(items);
  expect(totalsOfReviewed(draft).total_to_pay).toBe(total);
});

/** 2,000 screws at 12.50 for a hundred, a line with a discount and a fee, and 10 % off all, with freight on top. */
const ubl = `<Invoice><ID>U-1</ID><InvoiceTypeCode>380</InvoiceTypeCode><DocumentCurrencyCode>EUR</DocumentCurrencyCode>
  <AccountingSupplierParty><Party>
    <PartyTaxScheme><CompanyID>201/113/40209</CompanyID></PartyTaxScheme>
    <PartyTaxScheme><CompanyID>DE123456789</CompanyID></PartyTaxScheme>
  </Party></AccountingSupplierParty>
  <AllowanceCharge><ChargeIndicator>false</ChargeIndicator><AllowanceChargeReason>Rabatt</AllowanceChargeReason>
    <Amount>35.00</Amount><TaxCategory><Percent>19</Percent></TaxCategory></AllowanceCharge>
  <AllowanceCharge><ChargeIndicator>true</ChargeIndicator><AllowanceChargeReason>Fracht</AllowanceChargeReason>
    <Amount>15.00</Amount><TaxCategory><Percent>7</Percent></TaxCategory></AllowanceCharge>
  <TaxTotal><TaxAmount currencyID="CZK">1500.00</TaxAmount></TaxTotal><TaxTotal><TaxAmount currencyID="EUR">60.90</TaxAmount></TaxTotal>
  <LegalMonetaryTotal><TaxExclusiveAmount>330.00</TaxExclusiveAmount><TaxInclusiveAmount>390.90</TaxInclusiveAmount></LegalMonetaryTotal>
  <InvoiceLine><InvoicedQuantity unitCode="H87">2000</InvoicedQuantity><LineExtensionAmount>250.00</LineExtensionAmount>
    <Item><Name>Schrauben</Name><ClassifiedTaxCategory><Percent>19</Percent></ClassifiedTaxCategory></Item>
    <Price><PriceAmount>12.50</PriceAmount><BaseQuantity>100</BaseQuantity></Price></InvoiceLine>
  <InvoiceLine><InvoicedQuantity>3</InvoicedQuantity><LineExtensionAmount>100.00</LineExtensionAmount>
    <AllowanceCharge><ChargeIndicator>false</ChargeIndicator><Amount>50.00</Amount></AllowanceCharge>
    <Item><Name>Bohrer</Name><ClassifiedTaxCategory><Percent>19</Percent></ClassifiedTaxCategory></Item>
    <Price><PriceAmount>50.00</PriceAmount></Price></InvoiceLine></Invoice>`;
const tradeLine = (name: string, quantity: number, price: string, total: string, status = '') =>
  `<IncludedSupplyChainTradeLineItem><AssociatedDocumentLineDocument><LineStatusReasonCode>${status}</LineStatusReasonCode></AssociatedDocumentLineDocument>
    <SpecifiedTradeProduct><Name>${name}</Name></SpecifiedTradeProduct>
    <SpecifiedLineTradeAgreement><NetPriceProductTradePrice>${price}</NetPriceProductTradePrice></SpecifiedLineTradeAgreement>
    <SpecifiedLineTradeDelivery><BilledQuantity>${quantity}</BilledQuantity></SpecifiedLineTradeDelivery>
    <SpecifiedLineTradeSettlement><ApplicableTradeTax><RateApplicablePercent>19</RateApplicablePercent></ApplicableTradeTax>
      <SpecifiedTradeSettlementLineMonetarySummation><LineTotalAmount>${total}</LineTotalAmount></SpecifiedTradeSettlementLineMonetarySummation>
    </SpecifiedLineTradeSettlement></IncludedSupplyChainTradeLineItem>`;
const cii = `<CrossIndustryInvoice><ExchangedDocument><ID>C-1</ID><TypeCode>380</TypeCode></ExchangedDocument><SupplyChainTradeTransaction>
  ${tradeLine('Kabel', 500, '<ChargeAmount>80.00</ChargeAmount><BasisQuantity>1000</BasisQuantity>', '40.00')}
  ${tradeLine('Alles zusammen', 1, '<ChargeAmount>40.00</ChargeAmount>', '40.00', 'GROUP')}
  <ApplicableHeaderTradeSettlement><InvoiceCurrencyCode>EUR</InvoiceCurrencyCode>
    <SpecifiedLogisticsServiceCharge><Description>Versand</Description><AppliedAmount>10.00</AppliedAmount>
      <AppliedTradeTax><RateApplicablePercent>19</RateApplicablePercent></AppliedTradeTax></SpecifiedLogisticsServiceCharge>
    <SpecifiedTradePaymentTerms><Description>2 % Skonto</Description></SpecifiedTradePaymentTerms>
    <SpecifiedTradePaymentTerms><DueDateDateTime><DateTimeString>20260704</DateTimeString></DueDateDateTime></SpecifiedTradePaymentTerms>
    <SpecifiedTradeSettlementHeaderMonetarySummation><TaxBasisTotalAmount>50.00</TaxBasisTotalAmount>
      <TaxTotalAmount>9.50</TaxTotalAmount><GrandTotalAmount>59.50</GrandTotalAmount>
      <TotalPrepaidAmount>50.00</TotalPrepaidAmount></SpecifiedTradeSettlementHeaderMonetarySummation>
  </ApplicableHeaderTradeSettlement></SupplyChainTradeTransaction></CrossIndustryInvoice>`;

test.each([
  [
    ubl,
    { client_pib: 'DE123456789', total_read: '390.90' },
    [
      { name: 'Schrauben', quantity: 2000, jm_price: 0.125, discount: 14, total: 215 },
      { name: 'Bohrer', jm_price: 50, total: 100 },
      { name: 'Fracht', jm_price: 15, tax: '7', total: 15 }
    ],
    390.9,
    390.9
  ],
  [
    cii,
    { invoice_due_date: '2026-07-04', total_read: '59.50' },
    [
      { name: 'Kabel', quantity: 500, jm_price: 0.08, total: 40 },
      { name: 'Versand', total: 10 }
    ],
    59.5,
    9.5
  ]
])('the lines of an e-invoice come to what it asks for', (xml, fields, items, total, payable) => {
  const draft = draftOf(readEInvoice(xml)!, { name: 'Sava Oprema d.o.o.' });
  expect(draft).toMatchObject({ ...fields, items });
  // Also by its lines alone, should somebody change one.
  expect(totalsOfReviewed({ items: draft.items }).total_to_pay).toBe(total);
  expect(totalsOfReviewed(draft)).toMatchObject({ total_to_pay: total, payable });
});

const company = { name: 'Sava Oprema d.o.o.' };

test('an amount to pay that the rest doesn’t lead to stays, and is doubted', () => {
  const withFees = ubl.replace('</LegalMonetaryTotal>', '<PayableAmount>440.90</PayableAmount>$&');
  const draft = draftOf(readEInvoice(withFees)!, company);
  expect(draft.warnings).toContain('amount_to_pay_contradicts_total');
  expect(totalsOfReviewed(draft)).toMatchObject({ total_to_pay: 390.9, payable: 440.9 });
});

test('who changes a line changes the document’s own sums by as much, and who completes the lines leaves them', () => {
  // Deposits of 19.00 that no line names.
  const draft = draftOf(readEInvoice(ubl.replace('390.90', '409.90').replace('330.00', '349.00'))!, company);
  const [screws, ...others] = draft.items;
  const change = (changes: object) => {
    const items = [recomputeCandidateLine({ ...screws!, ...changes }), ...others];
    return totalsOfReviewed({ ...draft, items });
  };
  expect(change({})).toMatchObject({ total: 349, total_to_pay: 409.9 });
  const halved = change({ quantity: 1000 });
  expect(halved).toMatchObject({ total: 241.5, total_to_pay: 281.98, payable: 281.98 });
  expect(sumOf(halved.groups.map(({ tax }) => tax))).toBe(halved.pdv);

  const deposit = { ...screws!, name: 'Pfand', quantity: 1, jm_price: 19, discount: 0, tax: '0' };
  const items = [...draft.items, recomputeCandidateLine(deposit)];
  expect(totalsOfReviewed({ ...draft, items })).toMatchObject({ total_to_pay: 409.9 });
});

test('warnings name what the reviewer has to look at', () => {
  const lines = [line('Steel', 1, 100, { tax: 19 }), line('Freight', 1, 50)];
  const read = { confidence: 0.5, ...sums(150, 19), lines, supplier: said('SAVA OPREMA D.O.O.') };
  const { warnings, readings, items } = draftOf(
    { ...read, kind: said('proforma') },
    { name: 'Sava Oprema d.o.o.' }
  );
  expect(warnings).toEqual([
    'extracted_supplier_matches_buyer_check_parties',
    'low_extraction_confidence',
    'line_2_tax_category_normalized'
  ]);
  expect(readings.type?.confidence).toBe(0);
  expect(items.map(({ tax }) => tax)).toEqual(['19', '0']);
});
