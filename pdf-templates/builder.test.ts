import { execFileSync } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { expect, test, vi } from 'vitest';
import { fontFamilies } from '#domain/invoice-style.ts';
import { createPdfBuilder } from './builder.ts';
import type { PrintedInvoice } from './printed-invoice.ts';
import { sampleInvoice } from './sample-invoice.ts';
import { readSignaturePlace, signatureBox } from './signature-place.ts';
import { invoiceTemplates } from './templates.ts';

const builder = createPdfBuilder((file) => readFile(file));
const poppler = (program: string, pdf: Uint8Array, ...args: string[]) =>
  execFileSync(program, [...args, '-', ...(program === 'pdftotext' ? ['-'] : [])], {
    input: pdf,
    encoding: 'utf8'
  });
const readText = (pdf: Uint8Array) => poppler('pdftotext', pdf, '-layout');

const sample = sampleInvoice('rs');
const print = (change: Partial<PrintedInvoice>) => builder.generateInvoice({ ...sample, ...change });

test.each(invoiceTemplates.map(({ id }) => id))(
  '"%s" says everything on as many pages as it needs',
  async (id) => {
    const items = Array.from({ length: 60 }, (_, index) => ({
      ...sample.items[0]!,
      name: `Stavka ${index + 1}.`,
      buyers_item_id: `ŠĐ-${index + 1}`
    }));
    const text = readText(
      await print({
        items,
        invoice: { ...sample.invoice, note: 'Rok za reklamacije' },
        style: { template_id: id, footer_text: 'Osnovni kapital' }
      })
    );
    for (const { name, buyers_item_id: code } of items) {
      expect(text).toContain(name);
      expect(text).toContain(`Šifra ${code}`);
    }
    // 60 × 12 × 1.240,00 and a fifth of it.
    for (const words of ['892.800,00', '1.071.360,00 RSD', 'Građevinar Čačak', 'Rok za reklamacije']) {
      expect(text).toContain(words);
    }
    expect(text.match(/Osnovni kapital/g)).toHaveLength(text.split('\f').length - 1);
  }
);

test.each([
  ['en', 'AT', 'ATU61847205', 'Reverse charge'],
  ['de', 'DE', 'DE232446240', 'Steuerschuldnerschaft des Leistungsempfängers'],
  ['sl', 'BA', '4201234560008', 'Izvoz, DDV ni obračunan']
])('an untaxed invoice abroad says why, in "%s"', async (language, country, pib, reason) => {
  const text = readText(
    await print({
      isDomestic: false,
      seller: { ...sample.seller, country: 'SI', pib: 'SI81234567' },
      invoice: { ...sample.invoice, invoice_lang: language, client_country: country, client_pib: pib },
      items: sample.items.map((item) => ({ ...item, tax_category: 'Z', tax: '0' }))
    })
  );
  expect(text).toContain(reason);
});

test('signatures stay with the sums, however many lines there are', async () => {
  const style = { template_id: 'editorial', show_signature_lines: true, show_signature_name: true } as const;
  for (let count = 4; count <= 12; count += 1) {
    const items = Array.from({ length: count }, () => sample.items[0]!);
    const pages = readText(await print({ items, style })).split('\f');
    const signed = pages.find((page) => page.includes('Primio'));
    expect(signed, `${count} lines`).toContain('PDV 20%');
  }
});

test.each(invoiceTemplates.map(({ id }) => id))(
  'an electronic signature on "%s" covers nothing',
  async (id) => {
    const places = [];
    for (const count of [2, 9, 14]) {
      const items = Array.from({ length: count }, () => sample.items[0]!);
      const pdf = await print({ items, style: { template_id: id } });
      const [, written] = /SignaturePlace: +(.*)/.exec(poppler('pdfinfo', pdf, '-custom')) ?? [];
      const place = readSignaturePlace(written);
      if (!place) continue;
      places.push(place);
      const area = {
        f: place.page,
        l: place.page,
        x: place.x,
        y: place.y,
        W: signatureBox.width,
        H: signatureBox.height
      };
      const args = Object.entries({ r: 72, ...area }).flatMap(([name, value]) => [`-${name}`, String(value)]);
      expect(poppler('pdftotext', pdf, ...args).trim()).toBe('');
    }
    expect(places).not.toEqual([]);
  }
);

test('units are named in the language of the document', async () => {
  const items = [{ ...sample.items[0]!, jm: 'kom' }];
  const texts = ['sr', 'de'].map(async (language) =>
    readText(await print({ items, invoice: { ...sample.invoice, invoice_lang: language } }))
  );
  expect(await texts[0]).toContain('kom');
  expect(await texts[1]).toContain('Stk.');
});

test('a crowded rail keeps the payment on the page', async () => {
  const text = readText(
    await print({
      seller: { ...sample.seller, name: 'Privredno društvo za trgovinu i usluge '.repeat(4) },
      invoice: {
        ...sample.invoice,
        broj_ugovora: 'JN-2026/118-02, okvirni sporazum '.repeat(3),
        period_from: '2026-05-01',
        period_to: '2026-05-31',
        despatch_advices: [{ number: 'OTP-2026-0112' }, { number: 'OTP-2026-0117' }]
      },
      style: { template_id: 'sidebar', font_size: 'spacious' }
    })
  );
  expect(text).toContain('IPS QR');
});

test('a cancelled invoice says so, and neither it nor one that advances have covered asks for money', async () => {
  expect(readText(await print({}))).toContain('IPS QR');
  const cancelled = readText(await print({ isCancelled: true }));
  expect(cancelled).toContain('STORNIRANO');
  expect(cancelled).not.toContain('IPS QR');
  const applied_advances = [{ total: '1e9', price: '1e9', tax_category: 'S20', tax: 20 }];
  expect(readText(await print({ invoice: { ...sample.invoice, applied_advances } }))).not.toContain('IPS QR');
});

test('all families have our letters, and only a part of the font travels with the PDF', async () => {
  const seller = { ...sample.seller, email: 'čćšžđ ČĆŠŽĐ' };
  for (const fontFamily of fontFamilies) {
    const data = { items: [{ naziv: 'čćšžđ ČĆŠŽĐ' }] };
    const pdf = await builder.generatePaperOtpremnica({ data, fontFamily, seller });
    expect(readText(pdf), fontFamily).toContain('čćšžđ ČĆŠŽĐ');
    expect(pdf.length, fontFamily).toBeLessThan(60_000);
    expect(poppler('pdffonts', pdf), fontFamily).not.toMatch(/ no +(yes|no) +\d+ +\d+$/m);

    // The next document uses the same fonts, from which the parts of those letters have been read meanwhile.
    const plain = { items: [{ naziv: 'czsd CZSD' }] };
    const next = await builder.generatePaperOtpremnica({ data: plain, fontFamily, seller: sample.seller });
    expect(readText(next), fontFamily).toContain('czsd CZSD');
  }
});

test('the amounts of a note on paper follow from what was delivered, whatever came along with it', async () => {
  const items = [
    { naziv: 'Brašno', kolicina_trazena: '5', kolicina_isporucena: '4', cena: '100', iznos: '999' }
  ];
  const { seller } = sample;
  const pdf = await builder.generatePaperOtpremnica({ data: { items }, fontFamily: 'roboto', seller });
  expect(readText(pdf).match(/\d+,\d\d(?=\s|$)/g)).toEqual(['100,00', '400,00', '400,00']);
});

test('a family that fails, or lacks letters, is replaced by Roboto', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const pdf = await builder.generatePaperOtpremnica({
    data: {},
    fontFamily: 'comic',
    seller: sample.seller
  });
  expect(poppler('pdffonts', pdf)).toContain('Roboto');
  expect(warn).toHaveBeenCalledWith(expect.stringContaining('Font "comic" failed, falling back to roboto:'));

  const greek = { ...sample.invoice, client_firm_name: 'Ελληνικά Μέταλλα' };
  expect(readText(await print({ invoice: greek, style: { template_id: 'ledger' } }))).toContain(
    'Ελληνικά Μέταλλα'
  );
  warn.mockRestore();
});

test('texts longer than a page go on, and a broken picture costs only itself', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const many = (word: string) => Array.from({ length: 150 }, (_, index) => `${word}${index}.`).join('\n');
  const text = readText(
    await print({
      items: [{ ...sample.items[0]!, description: many('opis') }],
      invoice: { ...sample.invoice, note: many('napomena') },
      style: { header_mode: 'letterhead', header_image: 'data:image/png;base64,AAAA' }
    })
  );
  for (const words of ['opis0.', 'opis149.', 'napomena0.', 'napomena149.']) expect(text).toContain(words);
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();
});

test.each<[string, Partial<PrintedInvoice['invoice']>, string[], string[]]>([
  [
    'an advance is paid already',
    { type: '386' },
    ['Avansna faktura', 'Primljen avans'],
    ['Poziv na broj', 'Rok plaćanja']
  ],
  ['a credit note asks for nothing', { type: '381' }, ['Knjižno odobrenje', 'Iznos odobrenja'], ['Račun']],
  [
    'advances are taken off',
    {
      applied_advances: [{ invoice_number: 'A-7', total: 9000, price: 7500, tax_category: 'S20', tax: '20' }]
    },
    ['Avans A-7', '-9.000,00', 'Preostalo: PDV 20%'],
    []
  ],
  [
    'an advance at a rate that the invoice lacks leaves its tax to correct',
    { applied_advances: [{ total: 5500, price: 5000, tax_category: 'S10', tax: '10' }] },
    ['Preostalo: PDV 20%', 'Preostalo: Osnovica 10%', '-5.000,00', 'Preostalo: PDV 10%', '-500,00'],
    []
  ],
  [
    'a list of many corrected invoices stays whole',
    {
      type: '381',
      source_invoices: Array.from({ length: 90 }, (_, index) => ({ invoice_number: `IZV-${index}` }))
    },
    ['IZV-0,', 'IZV-89'],
    []
  ],
  ['a buyer abroad reads his language', { invoice_lang: 'de' }, ['Rechnung', 'Zahlbetrag'], ['Faktura']]
])('%s', async (_case, change, present, absent) => {
  const text = readText(await print({ invoice: { ...sample.invoice, ...change } }));
  for (const words of present) expect(text).toContain(words);
  for (const words of absent) expect(text).not.toContain(words);
});
