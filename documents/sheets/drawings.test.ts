import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { readWorkbook } from './read-workbook.ts';
import type { Move, Shift } from './references.ts';
import { writeWorkbook } from './write-workbook.ts';

const office = 'http://schemas.openxmlformats.org';
const main = `xmlns="${office}/spreadsheetml/2006/main"`;
const relations = (...list: [type: string, target: string][]) =>
  `<Relationships xmlns="${office}/package/2006/relationships">${list
    .map(([type, target], at) => `<Relationship Id="rId${at + 1}" Type="x/${type}" Target="/xl/${target}"/>`)
    .join('')}</Relationships>`;
const corner = (end: string, row: number, column: number, offset = 0) =>
  `<d:${end}><d:col>${column}</d:col><d:colOff>${offset}</d:colOff><d:row>${row}</d:row><d:rowOff>${offset}</d:rowOff></d:${end}>`;
const shape = (id: number) => `<d:pic><d:cNvPr id="${id}" name="${id}"/><a:blip r:embed="rId1"/></d:pic>`;

/** A photo in the high cell B2, a chart from D3 to F8, a logo from D3 on that keeps its size, and a fixed stamp. */
const drawings = [
  `<d:oneCellAnchor>${corner('from', 1, 1)}<d:ext cx="500000" cy="900000"/>${shape(1)}</d:oneCellAnchor>`,
  `<d:twoCellAnchor>${corner('from', 2, 3)}${corner('to', 8, 6)}${shape(2)}</d:twoCellAnchor>`,
  `<d:twoCellAnchor editAs="oneCell">${corner('from', 2, 3, 9)}${corner('to', 4, 4, 9)}${shape(3)}</d:twoCellAnchor>`,
  `<d:twoCellAnchor editAs="absolute">${corner('from', 2, 3)}${corner('to', 3, 4)}${shape(4)}</d:twoCellAnchor>`
];
const xlsx = zipSync(
  Object.fromEntries(
    Object.entries({
      '[Content_Types].xml': `<Types xmlns="${office}/package/2006/content-types"><Override PartName="/xl/drawings/drawing1.xml" ContentType="drawing"/></Types>`,
      'xl/workbook.xml': `<workbook ${main} xmlns:r="r"><sheets><sheet name="Cene" sheetId="1" r:id="rId1"/><sheet name="Zbir" sheetId="2" r:id="rId2"/></sheets></workbook>`,
      'xl/_rels/workbook.xml.rels': relations(['worksheet', 'cene.xml'], ['worksheet', 'zbir.xml']),
      'xl/cene.xml': `<worksheet ${main} xmlns:r="r"><sheetData><row r="2" ht="80"/></sheetData><drawing r:id="rId1"/></worksheet>`,
      'xl/_rels/cene.xml.rels': relations(['drawing', 'drawings/drawing1.xml']),
      'xl/zbir.xml': `<worksheet ${main}><sheetData/></worksheet>`,
      'xl/drawings/drawing1.xml': `<d:wsDr xmlns:d="d" xmlns:a="a" xmlns:r="r">${drawings.join('')}</d:wsDr>`,
      'xl/drawings/_rels/drawing1.xml.rels': relations(['image', 'media/1.png']),
      'xl/media/1.png': 'photo'
    }).map(([name, text]) => [name, strToU8(text)])
  )
);

function write(...shifts: (Shift | Move)[]) {
  const parts = unzipSync(writeWorkbook(xlsx, readWorkbook(xlsx), shifts));
  return (part: string) => (parts[part] ? strFromU8(parts[part]) : '');
}
/** By the number of each: its first row and column, and its last. */
const places = (xml: string) =>
  Object.fromEntries(
    Array.from(xml.matchAll(/<d:(?:one|two)CellAnchor[\s\S]*?name="(\d)"/g), ([drawing, id]) => [
      id,
      Array.from(drawing.matchAll(/<d:(?:row|col)>(\d+)/g), ([, index]) => index).join(' ')
    ])
  );
const inserted = { sheetId: 's1', axis: 'row', at: 4, count: 2 } as const;
const cut = (cells: [number, number, number, number], sheetId = 's1'): Move => {
  const [startRow, startColumn, endRow, endColumn] = cells;
  return {
    sheetId: 's1',
    range: { startRow, startColumn, endRow, endColumn },
    target: { sheetId, row: startRow + 20, column: startColumn + 1 }
  };
};

const asBefore = { 1: '1 1', 2: '3 2 6 8', 3: '3 2 4 4', 4: '3 2 4 3' };
test.each<[string, Shift | Move, Record<number, string>]>([
  ['rows within them stretch only what may grow', inserted, { 2: '3 2 6 10' }],
  [
    'removed rows take none along',
    { ...inserted, at: 1, count: -9 },
    { 1: '1 1', 2: '3 1 6 7', 3: '3 1 4 3' }
  ],
  ['they follow when all cells under them are cut', cut([1, 1, 1, 1]), { 1: '2 21' }],
  ['and not with some of these cells', cut([2, 3, 6, 5]), { 3: '4 22 5 24' }]
])('pictures and charts lie where their cells are: %s', (_promise, shift, changed) => {
  expect(places(write(shift)('xl/drawings/drawing1.xml'))).toEqual({ ...asBefore, ...changed });
});

test('a chart goes to another sheet with its cells, and with what it shows', () => {
  const read = write(cut([1, 1, 7, 5], 's2'));
  expect(places(read('xl/drawings/drawing1.xml'))).toEqual({ 4: asBefore[4] });
  expect(places(read('xl/drawings/drawing2.xml'))).toEqual({ 1: '2 21', 2: '4 22 7 28', 3: '4 22 5 24' });
  expect(read('xl/zbir.xml')).toMatch(/<drawing [^>]*r:id="rId1"\/>/);
  expect(read('xl/drawings/_rels/drawing2.xml.rels')).toContain('/xl/media/1.png');
  expect(read('[Content_Types].xml')).toContain('/xl/drawings/drawing2.xml');
});
