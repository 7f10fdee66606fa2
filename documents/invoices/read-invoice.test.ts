/*
 * Holds the reading of printed invoices and e-invoices to samples small enough to reckon by hand.
 * Papers are typed as text, page() turns them into words with places, and readPrintedInvoice reads
 * them; XML goes through readInvoice, in some tests with a printed page beside it. Several
 * expectations rest on lines, discounts, tax and totals that agree with one another, so whoever
 * changes one figure must change those that follow from it. Where a confidence is compared with a
 * bound, the side on which it falls matters, not its exact value.
 */
import { expect, test } from 'vitest';
import type { ReadPage } from '../reading/read-document.ts';
import { readInvoice, readPrintedInvoice } from './read-invoice.ts';

/** A page as it is typed: lines of cells, each at its own column. */
function page(text: string, columns = [40, 150, 260, 340, 420, 500]): ReadPage {
  // Trimming drops the line break with which the template strings begin, so the first typed line
  // is row 0 at y 40, the next at 54. An empty cell gives no words but still moves the following
  // ones a column on.
  const words = text
    .trim()
    .split('\n')
    .flatMap((line, row) =>
      line.split('|').flatMap((cell, column) => {
        // A filled cell needs a column of its own: beyond the end of the list x would be
        // undefined, and NaN after the first word.
        let x = columns[column]!;
        return cell
          .trim()
          .split(' ')
          .filter(Boolean)
          .map((word) => {
            // Five units a sign and three between words: "Invoice no." in the first column puts
            // "Invoice" at 40 to 75 and "no." at 78.
            const place = { text: word, x, y: 40 + row * 14, w: word.length * 5, h: 10 };
            x += place.w + 3;
            return place;
          });
      })
    );
  return { number: 1, width: 600, height: 840, words };
}

/**
 * The sums hold together: 25 × 17.40 less 10 % is 391.50, with 38.50 that makes 430.00, and 19 %
 * of it is 81.70. Two terms compete for the due date: the 14 days belong to the Skonto, so the 30
 * days net count, from 7 May to 6 June. No label names the parties; the small sender line gives
 * the supplier, and the buyer stands below it.
 */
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
/**
 * Only the buyer has a label here. The total row also holds the sum of the pieces, 2000, which
 * must not be taken for the amount of 2,700.00.
 */
const commercial = `
NINGBO FLUID POWER CO., LTD
COMMERCIAL INVOICE
TO: SAVA OPREMA D.O.O. | | | INVOICE NO.: NHF26-0418
BEOGRAD, SERBIA | | | DATE: APR. 18, 2026
DESCRIPTION OF GOODS | | QUANTITY | UNIT PRICE | | AMOUNT
HOSE FITTINGS | | 2000 PCS | USD 1.35 | | USD 2,700.00
TOTAL: | | 2000 | | | USD 2,700.00
`;
/**
 * The discount column holds money, in two meanings. 4 × 125 less 50 for the whole line is 450, or
 * 10 %; 100 × 2 less 0.25 for each piece is 175, or 12.5 %. The row below takes another 25 off, so
 * that 600 remain. "BIC" behind the IBAN consists of signs that an IBAN may have, and still must
 * not end up in the account.
 */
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
/**
 * Without cents anywhere, the comma in "4,100" could pass for a decimal sign; the expected price
 * is 4100, and twice that is the total.
 */
const withoutCents = `
Kranj Studio d.o.o.
Invoice no. 77 | | Date: 12 May 2026
Description | | Quantity | Price | | Amount
Design of a catalogue | | 2 | EUR 4,100 | | EUR 8,200
Total | | | | | EUR 8,200
`;
/**
 * Neither 31 nor 15 can be a month, which settles the order of the dates. The only line has a
 * single amount, so quantity 1 and price 96 are inferred, not printed.
 */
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
  const { lines: readLines, totals: _totals, ...read } = readPrintedInvoice([page(text)]);
  // Fields that weren't found are undefined and drop out here, so an expected field that is
  // missing fails below. Flags and other plain values drop out too.
  const values = Object.entries(read).flatMap(([key, reading]) =>
    typeof reading === 'object' ? [[key, reading.value]] : []
  );
  expect(Object.fromEntries(values)).toMatchObject(fields);
  // The number of lines must match exactly, while fields that a sample doesn't list, such as a
  // unit, may differ unnoticed.
  expect(readLines).toMatchObject(lines);
});

test('a paper in narrow columns: a legal form in the next line, and a total named above its currency alone', () => {
  // "d.o.o." stands 14 below the name at the same x, with signs 10 high, which is within the 1.6
  // heights that startAbove allows. The first line proves three decimals in a price: 2.5 ×
  // 1,234.565 is 3,086.41, whereas a thousand times as much would fit no sum.
  const text = `
Triglav Oprema | | | Račun
d.o.o. | | | Številka: F-7
Opis | Količina | Cena | DDV | Osnova
Jeklena vrv | 2,5 kos | 1.234,565 | 22% | 3.086,41
Montaža, incl. prevoz | 1 kos | 415,00 | 0% | 415,00
Knjiga | 4 kos | 50,00 | 9,5% | 200,00
| | Osnova | | 3.701,41
| | DDV 22% | | 679,01
| | DDV 9,5% | | 19,00
| | DDV 0% | | 0,00
| | | | | Za plačilo
| | 4.399,42 EUR`;
  // The sixth column lies between the third and the fourth on purpose. "4.399,42" runs from 260 to
  // 300 and "EUR" starts at 303, so "Za plačilo" at 304 stands above the currency and not above
  // the amount.
  const { supplier, gross, lines } = readPrintedInvoice([page(text, [40, 180, 260, 340, 420, 304])]);
  expect([supplier?.value, gross?.value]).toEqual(['Triglav Oprema d.o.o.', 4399.42]);
  expect(lines.map(({ quantity, price }) => [quantity, price])).toEqual([
    [2.5, 1234.565],
    [1, 415],
    [4, 50]
  ]);
});

test('a total without tax is certain once its lines multiply and add up to it', () => {
  const confidenceOf = (text: string) => readPrintedInvoice([page(text)]).gross?.confidence;
  // 2000 × 1.35 gives the printed total, which is the proof. The receipt has one amount and
  // nothing to multiply.
  expect(confidenceOf(commercial)).toBeGreaterThan(0.9);
  expect(confidenceOf(receipt)).toBeLessThan(0.75);
  // The sample ends with a line break, so the addition becomes a row of its own, and its 9,100.00
  // contradicts the total of 2,700.00.
  expect(confidenceOf(`${commercial}CARRIED OVER | | | | | USD 9,100.00`)).toBeLessThan(0.75);
});

test('the company that got the invoice is never its supplier, wherever its name stands', () => {
  const text = `
Sava Oprema d.o.o. | | | Alpina Messtechnik
11070 Beograd | | | 8604 Volketswil
PIB 108734526
Rechnung Nr. R-60512
Total CHF 2'142.00`;
  // The name is spelled otherwise than on the paper, and the buyer comes back in the spelling
  // given here. The only tax number printed is the recipient's, so the supplier must stay without
  // one rather than inherit it.
  const read = readPrintedInvoice([page(text)], { name: 'SAVA OPREMA DOO', taxId: '108734526' });
  expect(read.buyer?.value).toBe('SAVA OPREMA DOO');
  expect(read.supplier?.value).toBe('Alpina Messtechnik');
  expect(read.supplierTaxId).toBeUndefined();
  expect(read.gross?.value).toBe(2142);
});

test('places are shares of the page, and another likely reading is named', () => {
  const { number } = readPrintedInvoice([page('Invoice no. A-17\nInvoice no. A-11')]);
  expect(number).toMatchObject({ value: 'A-17', other: 'A-11', place: { page: 1 } });
  // The first line is at y 40 on a page 840 high, so a place left in the page's own units would be
  // 40 instead of about 0.048.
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
  // The first attachment isn't well-formed and must be passed over without keeping the second from
  // being read. The printed number 17 loses to the e-invoice's 42.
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
  // The same summation element occurs for the whole invoice and within the line, so 119.00 and 100
  // have to be told apart by where they stand.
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
  // Number and total both differ from those in the XML, so the attachment is taken for another
  // invoice and the paper counts.
  expect(read('Invoice no. 17\nTotal EUR 1,689.80').number?.value).toBe('17');
});

test('a discount on everything that stands in percent below the lines lowers each of them, after their own', () => {
  const { lines } = readPrintedInvoice([
    page(`
Description | Discount | Quantity | Unit price | Amount
Phone | 10% | 1 | 700.00 | 630.00
Mouse | | 3 | 18.35 | 55.05
Discount | | | | 7%
Amount due | | | | 637.10`)
  ]);
  // The percentages follow one another and aren't added: 700 × 0.9 × 0.93 is 585.90, a discount of
  // 16.3 % and not 17. The mouse comes to 55.05 × 0.93, rounded to 51.20, and both together to the
  // 637.10 due.
  expect(lines.map(({ discount, total }) => [discount, total])).toEqual([
    [16.3, 585.9],
    [7, 51.2]
  ]);
});

test('lines are those that come to their printed sum, though freight and discounts follow', () => {
  // 20 × 2.77 is 55.40, not the printed 55.46, so multiplying can't confirm the second line; the
  // sum of 65.96 does. The surcharge of 5.80 comes after that sum and must not turn into a third
  // line.
  const { lines } = readPrintedInvoice([
    page(`
Bezeichnung | | Menge | Preis | Betrag
Teppich | | 3 | 3,50 | 10,50
Pfand | | 20 | 2,77 | 55,46
Positionssumme | | | | 65,96
Gesamtbetrag der Zuschläge | | | | 5,80
Rechnungsbetrag EUR | | | | 71,76`)
  ]);
  expect(lines.map(({ name, total }) => [name, total])).toEqual([
    ['Teppich', 10.5],
    ['Pfand', 55.46]
  ]);
});

// In the second case 166.67 is just 20 % of the remaining 833.33, as a tax would be, yet it is
// subtracted from 1,000.00. In the third, tax is reckoned on what is left: 20 % of 900 is 180,
// which makes 1,080. In the last, the smaller amount at the very end depends on paying soon, so
// 1,190 stays the total.
test.each([
  [
    'a discount in percent between two totals',
    'Ukupno | | | | 1.000,00\nPopust 5% | | |\nUkupno EUR | | | | 950,00',
    { gross: 950, tax: undefined }
  ],
  [
    'a discount that looks like a fifth of tax',
    'Total | | | | 1,000.00\nDiscount | | | | 166.67\nTotal EUR | | | | 833.33',
    { gross: 833.33, tax: undefined }
  ],
  [
    'totals that tell on which side of the discount they are',
    'Ukupno bez popusta | | | | 1.000,00\nPopust | | | | 100,00\nPDV 20% | | | | 180,00\nUkupno sa popustom | | | | 1.080,00',
    { gross: 1080, tax: 180 }
  ],
  [
    'what only those may take off who pay soon',
    'Nettosumme | | | | 1.000,00\nUSt. 19 % | | | | 190,00\nRechnungsbetrag | | | | 1.190,00\n2 % Skonto | | | | 23,80\nZahlbetrag bei Skonto | | | | 1.166,20',
    { gross: 1190, tax: 190 }
  ]
])('the total is what remains after the discount: %s', (_what, sums, expected) => {
  const { gross, tax } = readPrintedInvoice([
    page(`Naziv | | Količina | Cena | Iznos\nBušilica | | 4 | 250,00 | 1.000,00\n${sums}`)
  ]);
  expect({ gross: gross?.value, tax: tax?.value }).toEqual(expected);
});

test('lines aren’t proof of a total from which a discount is still to be taken', () => {
  // 4 × 125 equals the printed total and would otherwise speak for it, but the 5 % below have no
  // amount and no new total after them.
  const { gross } = readPrintedInvoice([
    page(
      'Naziv | | Količina | Cena | Iznos\nBušilica | | 4 | 125,00 | 500,00\nUkupno EUR | | | | 500,00\nPopust 5%'
    )
  ]);
  expect(gross!.confidence).toBeLessThan(0.75);
});

// Each case has a percentage or bare number that could be misread. The 20 % of the roof looks like
// a tax rate but tells how far the work is. The bare 10 and 20 are rates because of their column:
// 20 and 16 make the 36 of tax. The valve's 20 % can't be a discount, as 8 × 64 is already the
// full 512.
test.each([
  [
    'the progress of a work is no tax',
    'Opis | | Količina | Cena | Iznos\nTemelji, gotovo 60 % | | 1 | 3.000,00 | 3.000,00\nKrov, gotovo 20 % | | 1 | 1.600,00 | 1.600,00\nUkupno EUR | | | | 4.600,00',
    [
      ['Temelji, gotovo 60 %', undefined],
      ['Krov, gotovo 20 %', undefined]
    ]
  ],
  [
    'in its column a rate needs no sign',
    'Opis | Stopa PDV | Količina | Cena | Iznos\nKnjiga | 10 | 10 | 20,00 | 200,00\nLampa | 20 | 1 | 80,00 | 80,00\nOsnovica | | | | 280,00\nPDV | | | | 36,00\nUkupno EUR | | | | 316,00',
    [
      ['Knjiga', 10],
      ['Lampa', 20]
    ]
  ],
  [
    'beside the amounts with tax, a rate is no discount',
    'R.br. Opis | Količina | Cena | PDV | Osnovica | Iznos PDV\n2 Ventil | 8 | 64,00 | 20% | 512,00 | 102,40\nOsnovica | | | | | 512,00\nPDV 20% | | | | | 102,40\nUkupno | | | | | 614,40',
    [['Ventil', 20]]
  ]
])('%s', (_promise, text, lines) => {
  const read = readPrintedInvoice([page(text)]);
  expect(read.lines.map(({ name, tax }) => [name, tax])).toEqual(lines);
});

test('rows are read by what multiplies, also in Cyrillic and where their heads run together', () => {
  // The run-together heads don't stand above their numbers: "Цена" begins at 186, over the
  // quantities at 185, while the prices are at 220. Only the arithmetic tells the columns apart:
  // 150 × 320 less 10 % is 43,200, and 20 % of that is 8,640.
  const columns = [40, 150, 185, 220, 270, 310, 380, 420, 480];
  const { lines, currency } = readPrintedInvoice([
    page(
      `Назив | ЈМ Кол. Цена без ПДВ Рабат % Основица ПДВ % | | | | | | ПДВ | Укупно
Бургија | ком | 150 | 320,00 | 10 | 43.200,00 | 20 | 8.640,00 | 51.840,00
Млеко | ком | 24 | 121,40 | 0 | 2.913,60 | 10 | 291,36 | 3.204,96
Основица: | | | | | | | | 46.113,60
ПДВ: | | | | | | | | 8.931,36
За уплату РСД: | | | | | | | | 55.044,96`,
      columns
    )
  ]);
  expect(lines).toMatchObject([
    { quantity: 150, price: 320, discount: 10, tax: 20, total: 43200 },
    { quantity: 24, price: 121.4, discount: 0, tax: 10, total: 2913.6 }
  ]);
  expect(currency?.value).toBe('RSD');
});

test('Bosnian marks name a currency, and kilometres none', () => {
  const currencyOf = (total: string) =>
    readPrintedInvoice([page(`Faktura br. 7\nPrevoz 450 km\nZa uplatu: | ${total}`)]).currency?.value;
  // The second call keeps the "450 km" of the transport and lacks only the mark behind the total,
  // so a currency there could come from nothing but the kilometres.
  expect([currencyOf('4.266,15 KM'), currencyOf('4.266,15')]).toEqual(['BAM', undefined]);
});

test('a price of many decimals isn’t taken for the quantity', () => {
  // The product is 122.67 whichever factor is called the quantity, so multiplying alone can't
  // settle which is which.
  const text =
    'Opis | | Količina | Cena | Iznos\nVoda | | 140,50 | 0,8731 | 122,67\nUkupno EUR | | | | 122,67';
  expect(readPrintedInvoice([page(text)]).lines).toMatchObject([{ quantity: 140.5, price: 0.8731 }]);
});

test('a due date is never surer than the day from which it was reckoned', () => {
  const { issueDate, dueDate } = readPrintedInvoice([
    page('Kranj Studio d.o.o.\n12 May 2026\nPayment terms: 15 days')
  ]);
  expect(dueDate?.value).toBe('2026-05-27');
  expect(dueDate!.confidence).toBeLessThanOrEqual(issueDate!.confidence);
});

/**
 * The name goes into the XML as it is, so a name with "&" or "<" would make the whole invoice
 * unreadable.
 */
const party = (role: string, name: string) =>
  `<Accounting${role}Party><Party><PartyName><Name>${name}</Name></PartyName></Party></Accounting${role}Party>`;

test('only what a customer has written in the recipient’s name is the recipient’s own sale', () => {
  const recipient = { name: 'Sava Oprema d.o.o.', taxId: '108734526' };
  const readAs = (type: number, supplier: string, customer: string) => {
    const parties = party('Supplier', supplier) + party('Customer', customer);
    const xml = `<Invoice><ID>42</ID><InvoiceTypeCode>${type}</InvoiceTypeCode>${parties}</Invoice>`;
    return readInvoice({ format: 'xml', text: '', pages: [], xml: [xml] }, recipient);
  };
  // Both conditions are needed, the type 389 and the recipient as supplier; each of the next two
  // calls takes one of them away. The name is recognised although its legal form is left out.
  expect(readAs(389, 'Sava Oprema', 'Kranj Studio')).toMatchObject({ isOwnSale: true, type: '389' });
  expect(readAs(389, 'Kranj Studio', 'Sava Oprema').isOwnSale).toBeUndefined();
  expect(readAs(380, 'Sava Oprema', 'Kranj Studio').isOwnSale).toBeUndefined();
});

test('an e-invoice that names its recipient as the supplier has taken the parties for one another', () => {
  const xml = `<Invoice><ID>42</ID>${party('Supplier', 'SAVA OPREMA DOO')}${party('Customer', 'Kranj Studio')}</Invoice>`;
  const read = readInvoice(
    { format: 'pdf', text: '', pages: [page('Kranj Studio d.o.o.\nInvoice no. 42')], xml: [xml] },
    { name: 'Sava Oprema d.o.o. Beograd', taxId: '108734526' }
  );
  // The supplier comes with the "d.o.o." that only the paper has, and the buyer under the name
  // given for the recipient, which is longer than the one in the XML.
  expect(read).toMatchObject({
    supplier: { value: 'Kranj Studio d.o.o.' },
    buyer: { value: 'Sava Oprema d.o.o. Beograd' }
  });
  expect(read.supplier!.confidence).toBeLessThan(0.9);
});

test.each([
  [
    'a person in place of his company',
    'Sava Oprema, Ana Kovač',
    'Ana Kovač',
    ['Kranj Studio', 1],
    ['Ana Kovač', 0.6]
  ],
  [
    'one company as both parties',
    'Kupac: Sava Oprema',
    'Kranj Studio',
    ['Kranj Studio', 0.83],
    ['Sava Oprema', 0.93]
  ]
])('an e-invoice that names %s is doubted', (_what, addressee, buyer, ...parties) => {
  const xml = `<Invoice><ID>42</ID>${party('Supplier', 'Kranj Studio')}${party('Customer', buyer)}</Invoice>`;
  const text = `Kranj Studio\n${addressee}\nInvoice no. 42\nDue date: 4 July 2026\nwww.kranjstudio.si`;
  const read = readInvoice({ format: 'pdf', text: '', pages: [page(text)], xml: [xml] });
  expect([read.supplier, read.buyer].map((reading) => [reading?.value, reading?.confidence])).toEqual(
    parties
  );
  // What the e-invoice leaves out still stands on the paper.
  expect(read.dueDate).toMatchObject({ value: '2026-07-04' });
});

test('the days in which a discount is given for paying soon are no due date', () => {
  const dueDate = (terms: string) => readPrintedInvoice([page(`Datum: 6.8.2013\n${terms}`)]).dueDate?.value;
  expect(dueDate('Bei Zahlung innerhalb 14 Tagen 2 % Skonto')).toBeUndefined();
  // Skonto in the same sentence doesn't rule out the net term: 30 days from 6 August lead to 5
  // September.
  expect(dueDate('Zahlbar in 30 Tagen netto, 2 % Skonto')).toBe('2013-09-05');
});

test('even the last of the labels leads to a number, if with little confidence', () => {
  // The first line mentions an order but has no number, so the search has to go on to the weaker
  // label in the second.
  const { number } = readPrintedInvoice([page('Receipt for your order\nOrder #: 83120447')]);
  expect(number?.value).toBe('83120447');
  expect(number?.confidence).toBeGreaterThan(0);
});
