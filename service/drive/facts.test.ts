/*
 * Pins which facts are read from a document: its kind, number, days, sum and parties. Plain texts
 * go straight to `readFacts`; the e-invoices go through `readText` as bytes, since their facts
 * have to come from the XML. The cases share no state, so their order is free.
 */
import { expect, test } from 'vitest';
import { workOf } from '#tests/work.ts';
import { readFacts } from './facts.ts';
import { readText } from './reading.ts';

test('a contract and an invoice say their facts, in the forms in which people write days and sums', () => {
  expect(
    readFacts(
      'Ugovor o zakupu.pdf',
      'UGOVOR O ZAKUPU broj: Z-12/2026\nZakupodavac: Sava Oprema d.o.o.\nVaži do: 31. decembra 2027.\nVrednost ugovora je EUR 8,200 godišnje.'
    )
  ).toMatchObject({
    doc_type: 'contract',
    number: 'Z-12/2026',
    end_date: '2027-12-31',
    amount: 8200,
    currency: 'EUR'
  });
  // 1.000,00 stands on a line without a total label and is passed over, so the amount is 1200.
  expect(
    readFacts(
      'racun.pdf',
      'Рачун бр. 118\nДатум: 5.3.2026.\nИзнос без ПДВ 1.000,00\nУкупно за уплату 1.200,00 РСД'
    )
  ).toMatchObject({ number: '118', doc_date: '2026-03-05', amount: 1200, currency: 'RSD' });
});

// A label counts before a colon, at the end of its line or before one last cell; Customer has two
// cells behind it, so it is a column heading.
test.each([
  ['Kupac: Lipa d.o.o.', 'Lipa d.o.o.'],
  ['Kupac\nLipa d.o.o.', 'Lipa d.o.o.'],
  ['Kupac\tLipa d.o.o.', 'Lipa d.o.o.'],
  ['Please call the customer service department of your health plan.', ''],
  ['Customer\tTotal\tShare', '']
])('"%s" names %j as the buyer', (text, buyer) => {
  expect(readFacts('a.txt', text).buyer).toBe(buyer);
});

// Kupac is in the second column, so its value is the second cell of the next line; underscores
// cannot begin a name.
test.each([
  ['Prodavac\tKupac\nSava Oprema d.o.o.\tLipa d.o.o.', 'Sava Oprema d.o.o.', 'Lipa d.o.o.'],
  ['PRODAVAC | KUPAC\n____________\t____________', '', '']
])('where both sign, nobody has the name of the other’s place: %j', (text, vendor, buyer) => {
  expect(readFacts('a.txt', text)).toMatchObject({ vendor, buyer });
});

test.each(['Trajanje ugovora: od 1.1.2026. do 31.12.2026.', 'Važi od: 1.1.2026. Važi do: 31.12.2026.'])(
  '"%s" names the first day and the last',
  (text) => {
    expect(readFacts('a.txt', text)).toMatchObject({ start_date: '2026-01-01', end_date: '2026-12-31' });
  }
);

test.each([
  ['letters', 'a'],
  ['blanks', ' '],
  ['figures', '1'],
  ['groups of figures', '111 ']
])('a megabyte of %s behind a label holds nobody up', async (_what, sign) => {
  const text = sign.repeat(1e6 / sign.length);
  const labels = ['broj: ', 'Datum: ', 'Ukupno ', 'PIB ', 'Račun '];
  // The limit is for all five labels together; a pattern with an unbounded repeat could exceed it.
  expect(await workOf(() => labels.forEach((label) => readFacts('a.txt', label + text)))).toBeLessThan(3000);
});

test.each([
  ['Invoice', '380', 'invoice'],
  ['CreditNote', '396', 'credit_note']
])('an e-invoice is none of the papers that it and its name speak of: %s %s', async (root, type, kind) => {
  const xml = `<${root}><ID>7</ID><${root}TypeCode>${type}</${root}TypeCode><Note>Ugovor 12, otpremnica 8</Note>
    <LegalMonetaryTotal><TaxInclusiveAmount>120.00</TaxInclusiveAmount></LegalMonetaryTotal></${root}>`;
  // By file name alone `kindOf` would say contract, because of "Aneks".
  const { facts } = await readText({ file: Buffer.from(xml), name: 'Aneks ugovora.xml' });
  expect(facts).toMatchObject({ doc_type: kind, amount: 120 });
});
