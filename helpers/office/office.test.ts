import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { IWorkbookData } from '@univerjs/presets';
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { afterAll, expect, test, vi } from 'vitest';
import { withoutFileLinks } from '#documents/conversion/file-links.ts';
import { convertWithOffice } from '#documents/conversion/libre-office.ts';

// People's folders lie elsewhere than the system's temporary ones, and have their own letters.
mkdirSync('test-results', { recursive: true });
const folder = mkdtempSync(resolve('test-results/Račun Ђорђе-'));
afterAll(() => rmSync(folder, { recursive: true }));
const place = (name: string, content?: string | Uint8Array) => {
  const path = join(folder, name);
  if (content) writeFileSync(path, content);
  return path;
};

const isInstalled = (program: string) => !spawnSync(program, ['--version']).error;
const canConvert = isInstalled('soffice') && isInstalled('pdftoppm');

function convert(...args: string[]) {
  const { status, stdout } = spawnSync(process.execPath, [join(import.meta.dirname, 'main.ts'), ...args], {
    encoding: 'utf8',
    env: { ...process.env, NODE_OPTIONS: '' }
  });
  return { status, answer: JSON.parse(stdout) };
}

// OpenDocument files name their kind in plain letters.
const packed = (parts: Record<string, string>) =>
  zipSync(Object.fromEntries(Object.entries(parts).map(([name, text]) => [name, strToU8(text)])), {
    level: 0
  });
const docx = packed({
  'word/document.xml': '<w:document/>',
  'docProps/core.xml': '<p:cp xmlns:p="p" xmlns:dc="dc"><dc:title>Ugovor</dc:title></p:cp>'
});
const openDocument = (kind: string, body: string, styles = '') =>
  packed({
    mimetype: `application/vnd.oasis.opendocument.${kind}`,
    'META-INF/manifest.xml': `<manifest:manifest xmlns:manifest="urn:oasis:names:tc:opendocument:xmlns:manifest:1.0"><manifest:file-entry manifest:full-path="/" manifest:media-type="application/vnd.oasis.opendocument.${kind}"/><manifest:file-entry manifest:full-path="content.xml" manifest:media-type="text/xml"/></manifest:manifest>`,
    'content.xml': `<office:document-content xmlns:office="urn:oasis:names:tc:opendocument:xmlns:office:1.0" xmlns:text="urn:oasis:names:tc:opendocument:xmlns:text:1.0" xmlns:draw="urn:oasis:names:tc:opendocument:xmlns:drawing:1.0" xmlns:svg="urn:oasis:names:tc:opendocument:xmlns:svg-compatible:1.0" xmlns:xlink="http://www.w3.org/1999/xlink" office:version="1.3">${styles}<office:body>${body}</office:body></office:document-content>`
  });

test('a Word file travels to the editor as a text and back, and says what it is', () => {
  const [file, text, back] = [place('a.docx', docx), place('a.json'), place('b.docx')];
  expect(convert('--docx-to-sfdt', file, text)).toEqual({ status: 0, answer: {} });
  expect(convert('--sfdt-to-docx', text, back)).toEqual({ status: 0, answer: {} });
  expect(readFileSync(back).equals(docx)).toBe(true);
  expect(convert('--docx-info', file).answer).toMatchObject({ type: 'word', title: 'Ugovor' });
});

test.each([
  ['OFFICE_OPERATION_UNAVAILABLE', '--docx-to-epub', docx],
  ['OFFICE_UNSUPPORTED_FILE', '--docx-to-pdf', 'PK\u0003\u0004 nothing else'],
  ['XLSX_UNSUPPORTED_FILE', '--xlsx-to-sfjson', docx],
  [
    'OFFICE_ENCRYPTED',
    '--docx-to-pdf',
    Buffer.from('d0cf11e0' + Buffer.from('EncryptedPackage\0', 'utf16le').toString('hex'), 'hex')
  ],
  ['SFDT_INVALID', '--sfdt-to-pdf', '{"Format":"docx","Package":""}'],
  ['XLSX_INVALID_SFJSON', '--sfjson-to-xlsx', '[]']
])('what it can not do has a code: %s', (code, operation, content) => {
  const input = place('input', content);
  expect(convert(operation, input, place('output'))).toMatchObject({ status: 1, answer: { code } });
});

test.skipIf(!canConvert)('a presentation becomes a picture for each slide', () => {
  const input = place(
    'a.pptx',
    openDocument('presentation', '<office:presentation><draw:page/><draw:page/></office:presentation>')
  );
  expect(convert('--pptx-to-images', input, folder)).toEqual({ status: 0, answer: {} });
  expect(readdirSync(folder).filter((name) => name.endsWith('.png'))).toEqual(['slide-1.png', 'slide-2.png']);
});

test.skipIf(!canConvert)('a sheet is printed in the language of its reader, and on his paper', () => {
  const table = `<table:table xmlns:table="urn:oasis:names:tc:opendocument:xmlns:table:1.0"><table:table-row><table:table-cell office:value-type="float" office:value="1300.5"/></table:table-row></table:table>`;
  const input = place(
    'a.ods',
    openDocument('spreadsheet', `<office:spreadsheet>${table}</office:spreadsheet>`)
  );
  vi.stubEnv('VELMORA_LANGUAGE', 'sr');
  expect(convert('--xlsx-to-pdf', input, place('a.pdf'))).toEqual({ status: 0, answer: {} });
  vi.unstubAllEnvs();
  const read = (program: string, ...args: string[]) => spawnSync(program, args, { encoding: 'utf8' }).stdout;
  expect(read('pdftotext', place('a.pdf'), '-')).toContain('1300,5');
  expect(read('pdfinfo', place('a.pdf'))).toContain('A4');
});

test.skipIf(!canConvert)('an old sheet keeps the formats of its days, whoever opens it', () => {
  const part = (name: string) => `<number:${name} number:style="long"/><number:text>.</number:text>`;
  const styles = `<office:automatic-styles xmlns:number="urn:oasis:names:tc:opendocument:xmlns:datastyle:1.0" xmlns:style="urn:oasis:names:tc:opendocument:xmlns:style:1.0"><number:date-style style:name="N1">${part('day')}${part('month')}${part('year')}</number:date-style><style:style style:name="c1" style:family="table-cell" style:data-style-name="N1"/></office:automatic-styles>`;
  const table = `<table:table xmlns:table="urn:oasis:names:tc:opendocument:xmlns:table:1.0"><table:table-row><table:table-cell table:style-name="c1" office:value-type="date" office:date-value="2027-02-01"/></table:table-row></table:table>`;
  const sheet = `<office:spreadsheet>${table}</office:spreadsheet>`;
  vi.stubEnv('VELMORA_LANGUAGE', 'sr');
  const input = place('days.ods', openDocument('spreadsheet', sheet, styles));
  expect(convert('--xlsx-to-sfjson', input, place('days.json'))).toEqual({ status: 0, answer: {} });
  vi.unstubAllEnvs();
  const { Workbook } = JSON.parse(readFileSync(place('days.json'), 'utf8')) as { Workbook: IWorkbookData };
  const cell = Object.values(Workbook.sheets)[0]!.cellData![0]![0]!;
  expect(Workbook.styles[cell.s as string]?.n?.pattern).toBe('dd\\.mm\\.yyyy\\.');
});

test.skipIf(!canConvert)('a document gets neither local files nor web pages that it links to', async () => {
  const asked: string[] = [];
  const server = createServer((request, response) => {
    asked.push(request.url!);
    response.end(pixel);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const pixel = Buffer.from(
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAIAAACQd1PeAAAADElEQVR4nGP4z8AAAAMBAQDJ/pLvAAAAAElFTkSuQmCC',
    'base64'
  );
  const picture = (address: string) =>
    `<draw:frame text:anchor-type="as-char" svg:width="2cm" svg:height="2cm"><draw:image xlink:href="${address}" xlink:type="simple"/></draw:frame>`;
  const addresses = [
    `http://127.0.0.1:${(server.address() as AddressInfo).port}/a.png`,
    pathToFileURL(place('secret.png', pixel)).href
  ];
  const pictures = addresses.map(picture).join('');
  const documents = {
    odt: openDocument('text', `<office:text><text:p>${pictures}</text:p></office:text>`),
    odp: openDocument(
      'presentation',
      `<office:presentation><draw:page>${pictures}</draw:page></office:presentation>`
    ),
    rtf: `{\\rtf1 {\\field{\\*\\fldinst INCLUDEPICTURE "${place('secret.png')}"}{\\fldrslt Slika}}\\par}`
  };
  for (const [kind, document] of Object.entries(documents)) {
    const input = place(`links.${kind}`, document);
    await convertWithOffice(input, place(`${kind}.pdf`));
    expect(readFileSync(place(`${kind}.pdf`), 'latin1')).not.toContain('/Subtype/Image');
    // Where the system can't hide its files, the links are gone before any program sees them.
    const cleaned = withoutFileLinks(readFileSync(input))!;
    const text = strFromU8(kind === 'rtf' ? cleaned : unzipSync(cleaned)['content.xml']!);
    expect(text).not.toMatch(/fldinst|image xlink:href="file/);
  }
  server.close();
  expect(asked).toEqual([]);
});
