import { expect, test } from 'vitest';
import type { ReadPage } from '../reading/read-document.ts';
import { readInvoice, readPrintedInvoice } from './read-invoice.ts';

/** A page as it is typed: lines of cells, each at its own column. */
function page(text: string, columns = [40, 150, 260, 340, 420, 500]): ReadPage {
  const words = text
    .trim()
    .split('\n')
    .flatMap((line, row) =>
      line.split('|').flatMap((cell, column) => {
        let x = columns[column]!;
        return cell
          .trim()
          .split(' ')
          .filter(Boolean)
          .map((word) => {
            const place = { text: word, x, y: 40 + row * 14, w: word.length * 5, h: 10 };
            x += place.w + 3;
            return place;
          });
      })
    );
  return { number: 1, width: 600, height: 840, words };
}

const letter = `
Brandt & Söhne OHG · Hafenstr. 12 · 28217 Bremen
Sava Oprema d.o.o.
11070 Beograd
Rechnung 20260877 | | | Bremen, den 7. Mai 2026
Bezeichnung | | Menge | Preis | Rabatt | Gesamt
Dichtungssatz für Pumpe | | 25 Stück | 17,40 | 10 % | 391,50
Verpackung | | 1 | 38,50 | | 38,50
Nettosumme | | | | | 430,00
zzgl. 19 % USt. | | | | | 81,70
Rechnungsbetrag in EUR | | | | | 511,70
Zahlbar innerhalb 14 Tagen mit 2 % Skonto, 30 Tage netto.
USt-IdNr. DE811907980 | | IBAN DE89 3704 0044 0532 0130 00
`;
const commercial = `
NINGBO FLUID POWER CO., LTD
COMMERCIAL INVOICE
TO: SAVA OPREMA D.O.O. | | | INVOICE NO.: NHF26-0418
BEOGRAD, SERBIA | | | DATE: APR. 18, 2026
DESCRIPTION OF GOODS | | QUANTITY | UNIT PRICE | | AMOUNT
HOSE FITTINGS | | 2000 PCS | USD 1.35 | | USD 2,700.00
TOTAL: | | 2000 | | | USD 2,700.00
`;
const reduced = `
Adria Alati d.o.o. | | Kupac: | Sava Oprema d.o.o.
Račun br. | INV-
 | 2026/0012
Datum: 5.3.2026. | | IBAN SI56 1910 0000 0123 438 BIC
Naziv | | Količina | Cena | Popust | Iznos
Bušilica | | 4 | 125,00 | 50,00 | 450,00
Brusni papir | | 100 | 2,00 | 0,25 | 175,00
Popust za stalne kupce | | | | | 25,00
Osnovica | | | | | 600,00
DDV 22 % | | | | | 132,00
Za plačilo EUR | | | | | 732,00
`;
const withoutCents = `
Kranj Studio d.o.o.
Invoice no. 77 | | Date: 12 May 2026
Description | | Quantity | Price | | Amount
Design of a catalogue | | 2 | EUR 4,100 | | EUR 8,200
Total | | | | | EUR 8,200
`;
const receipt = `
Invoice
Invoice number | 4F7A21C3-
 | 0007
Invoice date | 05/31/2026 | Due date | 06/15/2026
Linework Software, Inc. | | Bill to
San Francisco, California | | Sava Oprema d.o.o.
Team plan | | | | | $96.00
Amount due | | | | | $96.00
`;

test.each([
  [
    'a German letter with tax, discount and terms',
    letter,
    {
      number: '20260877',
      issueDate: '2026-05-07',
      dueDate: '2026-06-06',
      supplier: 'Brandt & Söhne OHG',
      supplierTaxId: 'DE811907980',
      buyer: 'Sava Oprema d.o.o.',
      account: 'DE89370400440532013000',
      currency: 'EUR',
      net: 430,
      tax: 81.7,
      gross: 511.7
    },
    [
      {
        name: 'Dichtungssatz für Pumpe',
        quantity: 25,
        unit: 'Stück',
        price: 17.4,
        discount: 10,
        total: 391.5
      },
      { name: 'Verpackung', quantity: 1, price: 38.5, discount: 0, total: 38.5 }
    ]
  ],
  [
    'a commercial invoice whose currency stands before the amounts',
    commercial,
    {
      number: 'NHF26-0418',
      issueDate: '2026-04-18',
      supplier: 'NINGBO FLUID POWER CO., LTD',
      buyer: 'SAVA OPREMA D.O.O.',
      currency: 'USD',
      gross: 2700
    },
    [{ name: 'HOSE FITTINGS', quantity: 2000, price: 1.35, total: 2700 }]
  ],
  [
    'discounts in money, of a line, of a piece and of all, and a number broken over two lines',
    reduced,
    {
      number: 'INV-2026/0012',
      issueDate: '2026-03-05',
      account: 'SI56191000000123438',
      net: 600,
      gross: 732
    },
    [
      { name: 'Bušilica', quantity: 4, price: 125, discount: 10, total: 450 },
      { name: 'Brusni papir', quantity: 100, price: 2, discount: 12.5, total: 175 },
      { name: 'Popust za stalne kupce', total: -25 }
    ]
  ],
  [
    'thousands in a paper without cents',
    withoutCents,
    { number: '77', issueDate: '2026-05-12', currency: 'EUR', gross: 8200 },
    [{ name: 'Design of a catalogue', quantity: 2, price: 4100, total: 8200 }]
  ],
  [
    'an online receipt: a number broken over two lines, months before days, a table without a head',
    receipt,
    {
      number: '4F7A21C3-0007',
      issueDate: '2026-05-31',
      dueDate: '2026-06-15',
      supplier: 'Linework Software, Inc.',
      currency: 'USD',
      gross: 96
    },
    [{ name: 'Team plan', quantity: 1, price: 96, total: 96 }]
  ]
])('reads %s', (_what, text, fields, lines) => {
  const { lines: readLines, ...read } = readPrintedInvoice([page(text)]);
  const values = Object.entries(read).flatMap(([key, reading]) =>
    typeof reading === 'object' ? [[key, reading.value]] : []
  );
  expect(Object.fromEntries(values)).toMatchObject(fields);
  expect(readLines).toMatchObject(lines);
});

test('a total without tax is certain once its lines multiply and add up to it', () => {
  const confidenceOf = (text: string) => readPrintedInvoice([page(text)]).gross?.confidence;
  expect(confidenceOf(commercial)).toBeGreaterThan(0.9);
  expect(confidenceOf(receipt)).toBeLessThan(0.75);
  expect(confidenceOf(`${commercial}CARRIED OVER | | | | | USD 9,100.00`)).toBeLessThan(0.75);
});

test('the company that got the invoice is never its supplier, wherever its name stands', () => {
  const text = `
Sava Oprema d.o.o. | | | Alpina Messtechnik
11070 Beograd | | | 8604 Volketswil
PIB 108734526
Rechnung Nr. R-60512
Total CHF 2'142.00`;
  const read = readPrintedInvoice([page(text)], { name: 'SAVA OPREMA DOO', taxId: '108734526' });
  expect(read.buyer?.value).toBe('SAVA OPREMA DOO');
  expect(read.supplier?.value).toBe('Alpina Messtechnik');
  expect(read.supplierTaxId).toBeUndefined();
  expect(read.gross?.value).toBe(2142);
});

test('places are shares of the page, and another likely reading is named', () => {
  const { number } = readPrintedInvoice([page('Invoice no. A-17\nInvoice no. A-11')]);
  expect(number).toMatchObject({ value: 'A-17', other: 'A-11', place: { page: 1 } });
  expect(number!.place!.y).toBeCloseTo(40 / 840);
});

test('an attached e-invoice is believed before the printed text', () => {
  const xml = `<rsm:CrossIndustryInvoice xmlns:rsm="r" xmlns:ram="a">
    <rsm:ExchangedDocument><ram:ID>42</ram:ID><ram:TypeCode>381</ram:TypeCode>
      <ram:IssueDateTime><ram:DateTimeString>20260131</ram:DateTimeString></ram:IssueDateTime></rsm:ExchangedDocument>
    <rsm:SupplyChainTradeTransaction>
      <ram:IncludedSupplyChainTradeLineItem>
        <ram:SpecifiedTradeProduct><ram:Name>Amboss</ram:Name></ram:SpecifiedTradeProduct>
        <ram:SpecifiedLineTradeDelivery><ram:BilledQuantity unitCode="H87">2</ram:BilledQuantity></ram:SpecifiedLineTradeDelivery>
      </ram:IncludedSupplyChainTradeLineItem>
    </rsm:SupplyChainTradeTransaction></rsm:CrossIndustryInvoice>`;
  const document = {
    format: 'pdf' as const,
    text: '',
    pages: [page('Invoice no. 17')],
    xml: ['<broken', xml]
  };
  expect(readInvoice(document)).toMatchObject({
    kind: { value: 'credit-note' },
    number: { value: '42' },
    issueDate: { value: '2026-01-31' },
    lines: [{ name: 'Amboss', quantity: 2, unit: 'H87' }]
  });
});

test('an attached e-invoice in the first edition of its standard counts, if it is of the printed invoice', () => {
  const xml = `<CrossIndustryDocument>
    <HeaderExchangedDocument><ID>42</ID></HeaderExchangedDocument>
    <SpecifiedSupplyChainTradeTransaction>
      <ApplicableSupplyChainTradeSettlement><SpecifiedTradeSettlementMonetarySummation>
        <GrandTotalAmount>119.00</GrandTotalAmount>
      </SpecifiedTradeSettlementMonetarySummation></ApplicableSupplyChainTradeSettlement>
      <IncludedSupplyChainTradeLineItem>
        <SpecifiedSupplyChainTradeDelivery><BilledQuantity>2</BilledQuantity></SpecifiedSupplyChainTradeDelivery>
        <SpecifiedSupplyChainTradeSettlement>
          <ApplicableTradeTax><ApplicablePercent>19</ApplicablePercent></ApplicableTradeTax>
          <SpecifiedTradeSettlementMonetarySummation><LineTotalAmount>100</LineTotalAmount></SpecifiedTradeSettlementMonetarySummation>
        </SpecifiedSupplyChainTradeSettlement>
      </IncludedSupplyChainTradeLineItem>
    </SpecifiedSupplyChainTradeTransaction></CrossIndustryDocument>`;
  const read = (text: string) => readInvoice({ format: 'pdf', text: '', pages: [page(text)], xml: [xml] });
  expect(read('Invoice no. 42\nTotal EUR 119.00')).toMatchObject({
    number: { value: '42' },
    lines: [{ quantity: 2, tax: 19, total: 100 }]
  });
  expect(read('Invoice no. 17\nTotal EUR 1,689.80').number?.value).toBe('17');
});

test('a discount on everything that stands in percent below the lines lowers each of them', () => {
  const { lines } = readPrintedInvoice([
    page(`
Description | | Quantity | Unit price | Amount
Phone | | 1 | 700.00 | 700.00
Mouse | | 1 | 54.00 | 54.00
Discount | | | | 7%
Amount due | | | | 701.22`)
  ]);
  expect(lines.map(({ discount, total }) => [discount, total])).toEqual([
    [7, 651],
    [7, 50.22]
  ]);
});

test('even the last of the labels leads to a number, if with little confidence', () => {
  const { number } = readPrintedInvoice([page('Receipt for your order\nOrder #: 83120447')]);
  expect(number?.value).toBe('83120447');
  expect(number?.confidence).toBeGreaterThan(0);
});
