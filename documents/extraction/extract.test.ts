import { strToU8, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { extractBytes, extractPdfText } from './extract.ts';
import { fieldSignature, findFields, readNumber } from './fields.ts';

const packed = (parts: Record<string, string>) =>
  zipSync(Object.fromEntries(Object.entries(parts).map(([name, text]) => [name, strToU8(text)])));
const sheet = (...rows: string[]) => `<d>${rows.map((cells) => `<row>${cells}</row>`).join('')}</d>`;
const text = (value: string) => `<c t="str"><v>${value}</v></c>`;

test('a workbook is its filled sheets, in its own order', () => {
  const workbook = packed({
    'xl/workbook.xml': '<w xmlns:r="r"><sheet name="Prazan" r:id="a"/><sheet name="Popis" r:id="b"/></w>',
    'xl/_rels/workbook.xml.rels':
      '<r><Relationship Id="a" Target="worksheets/sheet2.xml"/><Relationship Id="b" Target="/xl/worksheets/sheet1.xml"/></r>',
    'xl/styles.xml': '<s><cellXfs><xf numFmtId="0"/><xf numFmtId="14"/></cellXfs></s>',
    'xl/worksheets/sheet1.xml': sheet(
      text(' Sto ') + text(' ') + '<c><v>3</v></c><c t="b"><v>1</v></c>',
      text('  '),
      '<c s="1"><v>46000</v></c>'
    ),
    'xl/worksheets/sheet2.xml': sheet()
  });
  expect(extractBytes(workbook)).toMatchObject({
    text: '# Popis\nSto\t3\ttrue\n2025-12-09T00:00:00.000Z',
    pageCount: 2,
    needsOCR: false
  });
});

test('slides follow their numbers, each with its own notes', () => {
  const slide = (words: string) => `<s xmlns:a="a"><a:p><a:t>${words}</a:t></a:p></s>`;
  const show = packed({
    'ppt/slides/slide10.xml': slide('Kraj'),
    'ppt/slides/slide2.xml': slide(''),
    'ppt/slides/slide1.xml': slide('Uvod'),
    'ppt/notesSlides/notesSlide10.xml': slide('Hvala')
  });
  expect(extractBytes(show)).toMatchObject({
    text: '# Slide 1\nUvod\n\n# Slide 3\nKraj\nNotes: Hvala',
    pageCount: 3
  });
});

test('what has no text is left to the service', () => {
  expect(extractBytes(Uint8Array.of(0xff, 0xd8, 0xff, 0xe0))).toMatchObject({ needsOCR: true });
  expect(extractBytes(strToU8('PK\u0003\u0004 broken')).error).toBeTruthy();
  expect(extractPdfText(' \n 1 \n', 4)).toMatchObject({ needsOCR: true, pageCount: 4 });
});

test.each([
  ['1.234', 1234],
  ['1,234', 1.234],
  ['1.234,5', 1234.5],
  ['1,234.5', 1234.5],
  ['1.234.567', 1_234_567],
  ['1,234,567', 1_234_567],
  ['12,5', 12.5],
  ['1 234,50', 1234.5],
  ['1.2.3', undefined]
])('%s is the number %s', (written, number) => {
  expect(readNumber(written)).toBe(number);
});

test('the fields of a Serbian document are found, in Cyrillic too', () => {
  const found = findFields(`Рачун бр. 15/2024. Broj: 2024
    ПИБ: 100002887, MB: 07014210, tekući račun 160-0000000000001-93
    Datum: 28.05.2026. Valuta: 12. jun 2026. Nikad: 31.02.2026
    Ukupno 1.234,56 RSD, PDV 20%, office@sava.rs`);
  expect(found).toMatchObject({
    pib: [{ value: '100002887', confidence: 0.98 }],
    docNumber: [
      { value: '15/2024', confidence: 0.9, label: 'račun br.' },
      { value: '15/2024', confidence: 0.65, label: 'br.' }
    ],
    date: [
      { value: { iso: '2026-05-28', raw: '28.05.2026' }, confidence: 0.9 },
      { value: { iso: '2026-06-12' }, confidence: 0.95 }
    ],
    amount: [{ value: { amount: 1234.56, currency: 'RSD' } }],
    vatRate: [{ value: 20 }]
  });
  const signature = fieldSignature('Info@Sava.rs, 5 € i 5 EUR');
  expect([...signature.emails, ...signature.amounts]).toEqual(['info@sava.rs', '5:EUR']);
});
