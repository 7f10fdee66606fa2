import { strToU8, zipSync } from 'fflate';
import PDFDocument from 'pdfkit';
import sharp from 'sharp';
import { fileURLToPath } from 'node:url';
import { escapeHtml } from '../core/html.ts';
import { allowSvg } from '../core/svg.ts';

/** Real files, made from their text: small, and they open in every viewer and editor. */
export type SampleFile = { bytes: Uint8Array; text: string };

const xml = (name: string, content: string) => ({
  [name]: strToU8(`<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n${content}`)
});
const relations = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const packageRelations = 'http://schemas.openxmlformats.org/package/2006/relationships';
const contentTypes = (main: string, type: string, more = '') =>
  xml(
    '[Content_Types].xml',
    `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="xml" ContentType="application/xml"/><Override PartName="/${main}" ContentType="application/vnd.openxmlformats-officedocument.${type}.main+xml"/>${more}</Types>`
  );
const mainRelation = (main: string) =>
  xml(
    '_rels/.rels',
    `<Relationships xmlns="${packageRelations}"><Relationship Id="rId1" Type="${relations}/officeDocument" Target="${main}"/></Relationships>`
  );

/** The first line is the title. */
export function wordFile(lines: string[]): SampleFile {
  const paragraphs = lines.map((line, index) => {
    const letters = index === 0 ? '<w:rPr><w:b/><w:sz w:val="32"/></w:rPr>' : '';
    return `<w:p><w:r>${letters}<w:t xml:space="preserve">${escapeHtml(line)}</w:t></w:r></w:p>`;
  });
  const bytes = zipSync({
    ...contentTypes('word/document.xml', 'wordprocessingml.document'),
    ...mainRelation('word/document.xml'),
    ...xml(
      'word/document.xml',
      `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:body>${paragraphs.join('')}<w:sectPr><w:pgSz w:w="11906" w:h="16838"/><w:pgMar w:top="1134" w:right="1134" w:bottom="1134" w:left="1134" w:header="709" w:footer="709" w:gutter="0"/></w:sectPr></w:body></w:document>`
    )
  });
  return { bytes, text: lines.join('\n') };
}

export function sheetFile(rows: (string | number)[][]): SampleFile {
  const cell = (value: string | number, column: number, row: number) => {
    const place = `${String.fromCharCode(65 + column)}${row + 1}`;
    return typeof value === 'number'
      ? `<c r="${place}"><v>${value}</v></c>`
      : `<c r="${place}" t="inlineStr"><is><t>${escapeHtml(value)}</t></is></c>`;
  };
  const data = rows.map(
    (values, row) =>
      `<row r="${row + 1}">${values.map((value, column) => cell(value, column, row)).join('')}</row>`
  );
  const sheet = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
  const bytes = zipSync({
    ...contentTypes(
      'xl/workbook.xml',
      'spreadsheetml.sheet',
      '<Override PartName="/xl/worksheets/sheet1.xml" ContentType="application/vnd.openxmlformats-officedocument.spreadsheetml.worksheet+xml"/>'
    ),
    ...mainRelation('xl/workbook.xml'),
    ...xml(
      'xl/workbook.xml',
      `<workbook xmlns="${sheet}" xmlns:r="${relations}"><sheets><sheet name="Sheet1" sheetId="1" r:id="rId1"/></sheets></workbook>`
    ),
    ...xml(
      'xl/_rels/workbook.xml.rels',
      `<Relationships xmlns="${packageRelations}"><Relationship Id="rId1" Type="${relations}/worksheet" Target="worksheets/sheet1.xml"/></Relationships>`
    ),
    ...xml(
      'xl/worksheets/sheet1.xml',
      `<worksheet xmlns="${sheet}"><cols><col min="1" max="1" width="34" customWidth="1"/></cols><sheetData>${data.join('')}</sheetData></worksheet>`
    )
  });
  return { bytes, text: rows.map((row) => row.join('\t')).join('\n') };
}

const font = fileURLToPath(
  new URL('../../node_modules/@expo-google-fonts/inter/400Regular/Inter_400Regular.ttf', import.meta.url)
);

export async function pdfFile(lines: string[]): Promise<SampleFile> {
  const document = new PDFDocument({ size: 'A4', margin: 64, font, info: { Title: lines[0] ?? '' } });
  const chunks: Uint8Array[] = [];
  const finished = new Promise((resolve) =>
    document.on('data', (chunk: Uint8Array) => chunks.push(chunk)).on('end', resolve)
  );
  for (const [index, line] of lines.entries())
    document.fontSize(index === 0 ? 18 : 11).text(line || ' ', { lineGap: 5 });
  document.end();
  await finished;
  return { bytes: Buffer.concat(chunks), text: lines.join('\n') };
}

export const textFile = (text: string): SampleFile => ({ bytes: Buffer.from(text), text });

/** A hall with its gate, in the light of different hours. */
export async function pictureFile(sky: string, wall: string): Promise<SampleFile> {
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="960" height="640">
    <rect width="960" height="640" fill="${sky}"/><rect y="470" width="960" height="170" fill="#6b7280"/>
    <path d="M120 250 480 130 840 250V490H120Z" fill="${wall}"/><path d="M120 250 480 130 840 250 480 160Z" fill="#374151"/>
    <rect x="370" y="320" width="220" height="170" fill="#1f2937"/>
    <g fill="#fde68a"><rect x="180" y="300" width="70" height="50"/><rect x="270" y="300" width="70" height="50"/><rect x="620" y="300" width="70" height="50"/><rect x="710" y="300" width="70" height="50"/></g>
  </svg>`;
  allowSvg();
  return { bytes: await sharp(Buffer.from(drawing)).png({ compressionLevel: 9 }).toBuffer(), text: '' };
}
