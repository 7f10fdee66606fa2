import { degrees, PDFDocument } from '@cantoo/pdf-lib';
import { strToU8, zipSync } from 'fflate';
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { readDocument } from './read-document.ts';

const read = async (file: Uint8Array, name = 'file') => readDocument({ file, name });
const packed = (parts: Record<string, string>) =>
  zipSync(Object.fromEntries(Object.entries(parts).map(([name, text]) => [name, strToU8(text)])));
const pdfOf = (objects: string[]) => {
  const numbered = objects.map((object, index) => `${index + 1} 0 obj\n${object}\nendobj`);
  return strToU8(['%PDF-1.4', ...numbered, 'trailer << /Root 1 0 R >>', '%%EOF'].join('\n'));
};
const word = (body: string) =>
  packed({ 'word/comments.xml': '<w:p xmlns:w="w"><w:t>Opaska</w:t></w:p>', 'word/document.xml': body });

test.each([
  [
    'a Word file without what was deleted, the rows of its tables as lines',
    word(`<w:body xmlns:w="w"><w:p><w:t>Ugovor</w:t><w:del><w:t>stari</w:t></w:del></w:p>
      <w:tbl><w:tr><w:tc><w:p><w:t>Rok</w:t></w:p></w:tc><w:tc><w:p><w:t>30 dana</w:t></w:p></w:tc></w:tr></w:tbl></w:body>`),
    'Ugovor\nRok \t30 dana\n\nOpaska'
  ],
  [
    'a sheet with its dates, from a program that prefixes all names',
    packed({
      'xl/sharedStrings.xml': '<x:sst xmlns:x="x"><x:si><x:t>Šećer</x:t></x:si></x:sst>',
      'xl/styles.xml':
        '<x:s xmlns:x="x"><x:cellXfs><x:xf numFmtId="0"/><x:xf numFmtId="14"/></x:cellXfs></x:s>',
      'xl/worksheets/sheet1.xml':
        '<x:d xmlns:x="x"><x:row><x:c t="s"><x:v>0</x:v></x:c><x:c s="1"><x:v>46000</x:v></x:c><x:c><x:v>0.30000000000000004</x:v></x:c></x:row></x:d>'
    }),
    'Šećer\t2025-12-09\t0.3'
  ],
  [
    'a Word file of a million blanks, before anybody has to wait',
    word(`<w:p xmlns:w="w"><w:t>a${' '.repeat(1e6)}b</w:t></w:p>`),
    `a${' '.repeat(1e6)}b\n\nOpaska`
  ],
  ['a text in the old Windows code page', Uint8Array.of(0xe8, 0x61, 0x9a, 0x61), 'čaša']
])('reads %s', async (_what, file, text) => {
  expect(await read(file)).toMatchObject({ isRead: true, text });
});

test('words of a PDF have their places as the page is read, also on a turned page', async () => {
  const pdf = await PDFDocument.create();
  pdf.addPage([200, 100]).drawText('Total 1.250,00', { x: 20, y: 70, size: 10 });
  pdf.addPage([100, 200]).drawText('Total', { x: 30, y: 20, size: 10, rotate: degrees(90) });
  pdf.getPage(1).setRotation(degrees(90));
  const result = await read(await pdf.save());
  expect(result).toMatchObject({ format: 'pdf', text: 'Total 1.250,00\n\nTotal' });
  for (const page of result.isRead ? result.pages : []) {
    expect(page).toMatchObject({ width: 200, height: 100 });
    expect(page.words[0]!.x).toBeCloseTo(20, 0);
    expect(page.words[0]!.y).toBeCloseTo(20, -1);
  }
});

test('words stay whole in fonts that don’t tell their height, where a hyphen is as low as it is drawn', async () => {
  const drawn = 'BT /F 10 Tf 50 700 Td (7C20B41A-0010 -1.250,00) Tj ET';
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Kids [3 0 R] /Count 1 >>',
    '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 600 800] /Contents 4 0 R /Resources << /Font << /F 5 0 R >> >> >>',
    `<< /Length ${drawn.length} >>\nstream\n${drawn}\nendstream`,
    '<< /Type /Font /Subtype /TrueType /BaseFont /Flat /FontDescriptor 6 0 R /Encoding /WinAnsiEncoding >>',
    '<< /Type /FontDescriptor /FontName /Flat /Flags 32 /FontBBox [0 0 1000 0] /Ascent 0 /Descent 0 >>'
  ];
  expect(await read(pdfOf(objects))).toMatchObject({ text: '7C20B41A-0010 -1.250,00' });
});

test('a small PDF that grows to gigabytes is refused, and the next one is read as ever', async () => {
  const drawing = (resources: string, content: string) =>
    `<< /Type /XObject /Subtype /Form /BBox [0 0 9 9] ${resources} /Length ${content.length} >>\nstream\n${content}\nendstream`;
  const again = '/X Do '.repeat(1000);
  const uses = (number: number) => `/Resources << /XObject << /X ${number} 0 R >> >>`;
  const growing = pdfOf([
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Kids [3 0 R] /Count 1 >>',
    `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 600 800] /Contents 4 0 R ${uses(5)} >>`,
    `<< /Length ${again.length} >>\nstream\n${again}\nendstream`,
    drawing(uses(6), again),
    drawing(uses(7), again),
    drawing('', '0 0 9 9 re f '.repeat(1000))
  ]);
  expect(await read(growing)).toMatchObject({ isRead: false, reason: 'damaged' });
  const document = await PDFDocument.create();
  document.addPage().drawText('Otpremnica');
  expect(await read(await document.save())).toMatchObject({ text: 'Otpremnica' });
});

test.each([
  ['damaged', strToU8('%PDF-1.7 nothing else'), 'a.pdf'],
  ['damaged', strToU8('PK\u0003\u0004 nothing else'), 'a.docx'],
  ['unsupported', packed({ 'program.exe': '' }), 'a.zip'],
  ['unsupported', Uint8Array.of(1, 0, 2, 0), 'a.bin'],
  ['damaged', Uint8Array.of(1, 0, 2, 0), 'a.pdf'],
  ['encrypted', Uint8Array.of(0xd0, 0xcf, 0x11, 0xe0), 'a.docx']
])('says why nothing can be read: %s', async (reason, file, name) => {
  expect(await read(file, name)).toMatchObject({ isRead: false, reason });
});

test('a scan is read as soon as the program for it is there', async () => {
  const text = { text: 'GARANCIJA', dpi: 300, rgba: true };
  const scan = await sharp({ text })
    .flatten({ background: 'white' })
    .extend({ top: 40, bottom: 40, left: 40, right: 40, background: 'white' })
    .png()
    .toBuffer();
  vi.stubEnv('PATH', '');
  expect(await read(scan)).toEqual({
    isRead: false,
    reason: 'no-program',
    detail: expect.any(String) as string
  });
  vi.unstubAllEnvs();
  expect(await read(scan)).toMatchObject({ text: 'GARANCIJA' });
});
