import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { expect, test, vi } from 'vitest';
import { readWorkbook } from './read-workbook.ts';
import { columnName, moveFormula, renameInFormula, shiftFormula } from './references.ts';
import { fromSheetText, InvalidSheetText, toSheetText } from './sheet-text.ts';
import { writeWorkbook } from './write-workbook.ts';

test.each([
  ['SUM(B2:B9)+$C$4', 'SUM(B2:B11)+$C$6'],
  ['Ostalo!B5+"B5"+LOG10(3)', 'Ostalo!B5+"B5"+LOG10(3)'],
  ["'Cene'!A4:A4&Tabela[Q5]&[1]Cene!A4", "'Cene'!A6:A6&Tabela[Q5]&[1]Cene!A4"],
  ['SUM(3:5)+SUM(A:A)', 'SUM(5:7)+SUM(A:A)']
])('two rows inserted above row 3: %s', (formula, shifted) => {
  expect(shiftFormula(formula, 'Cene', 'Cene', { axis: 'row', at: 2, count: 2 })).toBe(shifted);
});

test('formulas follow removed columns, other cells and renamed sheets', () => {
  const removed = { axis: 'column', at: 1, count: -2 } as const;
  expect(shiftFormula('A1+SUM(A1:D1)+B1+SUM(B1:C1)', 'S', 'S', removed)).toBe(
    'A1+SUM(A1:B1)+#REF!+SUM(#REF!)'
  );
  expect(moveFormula('A1*$B$1+C$2', 2, 1)).toBe('B3*$B$1+D$2');
  expect(
    renameInFormula("Cene!A1&'Cene'!B2&Cenee!A1", (name) => (name === 'Cene' ? 'Cene 2027' : undefined))
  ).toBe("'Cene 2027'!A1&'Cene 2027'!B2&Cenee!A1");
});

const office = 'http://schemas.openxmlformats.org';
const main = `xmlns="${office}/spreadsheetml/2006/main"`;
const relations = (...list: [id: string, type: string, target: string][]) =>
  `<Relationships xmlns="${office}/package/2006/relationships">${list
    .map(
      ([id, type, target]) =>
        `<Relationship Id="${id}" Type="${office}/officeDocument/2006/relationships/${type}" Target="${target}"/>`
    )
    .join('')}</Relationships>`;
const xlsx = zipSync(
  Object.fromEntries(
    Object.entries({
      '[Content_Types].xml': `<Types xmlns="${office}/package/2006/content-types"></Types>`,
      'xl/workbook.xml': `<workbook ${main} xmlns:r="r"><sheets><sheet name="Cene" sheetId="1" r:id="rId1"/><sheet name="Zbir" sheetId="2" r:id="rId2"/></sheets><definedNames><definedName name="Kurs">Cene!$C$2</definedName></definedNames></workbook>`,
      'xl/_rels/workbook.xml.rels': relations(
        ['rId1', 'worksheet', 'worksheets/sheet1.xml'],
        ['rId2', 'worksheet', '/xl/worksheets/sheet2.xml']
      ),
      'xl/styles.xml': `<styleSheet ${main}><fonts><font><sz val="10"/><name val="Arial"/></font></fonts><fills><fill/></fills><borders><border/></borders><cellXfs><xf/><xf numFmtId="4" applyProtection="1"><alignment indent="2"/><protection locked="0"/></xf></cellXfs></styleSheet>`,
      'xl/worksheets/sheet1.xml': `<worksheet ${main}><sheetData><row r="1"><c r="A1" t="inlineStr"><is><t>Artikal</t></is></c><c r="B1" t="inlineStr"><is><t>Cena</t></is></c></row><row r="2"><c r="A2" t="inlineStr"><is><t>So &amp; šećer</t></is></c><c r="B2" s="1"><v>40</v></c><c r="C2"><f t="shared" ref="C2:C3" si="0">B2*2</f><v>80</v></c></row><row r="3"><c r="B3" s="1"><v>50</v></c><c r="C3"><f t="shared" si="0"/><v>100</v></c></row></sheetData><mergeCells count="1"><mergeCell ref="E1:F2"/></mergeCells><conditionalFormatting sqref="B2:B3"><cfRule type="cellIs"><formula>B2</formula></cfRule></conditionalFormatting><tableParts count="1"/></worksheet>`,
      'xl/worksheets/_rels/sheet1.xml.rels': relations(
        ['rId1', 'table', '../tables/table1.xml'],
        ['rId2', 'drawing', '../drawings/drawing1.xml']
      ),
      'xl/tables/table1.xml': `<table ${main} displayName="Cenovnik" ref="A1:B3"><tableColumns count="2"><tableColumn id="1" name="Artikal"/><tableColumn id="2" name="Cena"/></tableColumns></table>`,
      'xl/drawings/drawing1.xml': '<xdr:wsDr/>',
      'xl/charts/chart1.xml': '<c:f>Cene!$B$2:$B$3</c:f>',
      'xl/worksheets/sheet2.xml': `<x:worksheet xmlns:x="${office}/spreadsheetml/2006/main"><x:sheetData><x:row r="1"><x:c r="A1"><x:f>SUM(Cene!B2:B3)+SUM(Cenovnik[Cena])</x:f><x:v>180</x:v></x:c></x:row></x:sheetData></x:worksheet>`
    }).map(([name, text]) => [name, strToU8(text)])
  )
);
const textsOf = (file: Uint8Array) =>
  Object.fromEntries(Object.entries(unzipSync(file)).map(([name, bytes]) => [name, strFromU8(bytes)]));

/** The same workbook as another program may write it. */
const otherwise = (changes: Record<string, (text: string) => string>) =>
  zipSync(
    Object.fromEntries(
      Object.entries(textsOf(xlsx)).map(([name, text]) => [name, strToU8(changes[name]?.(text) ?? text)])
    )
  );
const withPrefix = (text: string) =>
  text.replace(/<(\/?)(\w+)/g, '<$1ns0:$2').replace('xmlns=', 'xmlns:ns0=');

test('a workbook comes back as it was when nothing was changed', () => {
  const workbook = readWorkbook(xlsx);
  expect(workbook.sheets.s1!.cellData![2]![2]).toMatchObject({ f: '=B3*2', v: 100 });
  expect(textsOf(writeWorkbook(xlsx, workbook))).toEqual(textsOf(xlsx));
});

test('a small file that would unpack to more than there is memory is not opened', () => {
  const bomb = Buffer.from(xlsx);
  bomb.writeUInt32LE(600e6, bomb.indexOf('PK\x01\x02', 0, 'latin1') + 24);
  expect(() => readWorkbook(bomb)).toThrow('This is no workbook');
});

test('the same edit gives the same bytes an hour later', () => {
  const workbook = readWorkbook(xlsx);
  workbook.sheets.s1!.cellData![1]![1]!.v = 45;
  vi.useFakeTimers({ now: new Date('2026-05-04T10:00:00Z') });
  const first = writeWorkbook(xlsx, workbook);
  vi.setSystemTime(new Date('2026-05-04T11:00:00Z'));
  expect(writeWorkbook(xlsx, workbook)).toEqual(first);
  vi.useRealTimers();
});

test('an edit changes its cells only, and what depends on them', () => {
  const workbook = readWorkbook(xlsx);
  const sheet = workbook.sheets.s1!;
  sheet.name = 'Cene 2027';
  // As the editor renames it in formulas.
  workbook.sheets.s2!.cellData![0]![0]!.f = "=SUM('Cene 2027'!B2:B3)+SUM('Cene 2027'!$B$2:$B$3)";
  Object.assign(sheet.cellData![1]!, {
    1: { ...sheet.cellData![1]![1], v: 45, s: { ...workbook.styles.x1, bl: 1 } },
    2: { f: '=B2*3', v: '#NAME?' }
  });
  sheet.cellData![0]![1] = { v: 'Iznos <RSD>', t: 1 };
  sheet.rowData = { 8: { h: 40 }, 9: { h: 20, ah: 60 } };
  const saved = writeWorkbook(xlsx, workbook);
  const parts = textsOf(saved);

  const cells = parts['xl/worksheets/sheet1.xml'];
  expect(cells).toContain('<c r="B2" s="2"><v>45</v></c><c r="C2"><f>B2*3</f></c>');
  expect(cells).toContain('<c r="C3"><f>B3*2</f><v>100</v></c>');
  expect(cells).toContain('<row r="9" ht="30" customHeight="1"/><row r="10" ht="45"/>');
  // The bold style keeps the indent and the protection that the editor doesn't know.
  expect(parts['xl/styles.xml']).toMatch(
    /fontId="1"[^>]*><alignment indent="2"\/><protection locked="0"\/><\/xf><\/cellXfs>/
  );
  expect(parts['xl/charts/chart1.xml']).toContain("'Cene 2027'!$B$2:$B$3");
  expect(parts['xl/tables/table1.xml']).toContain('name="Iznos &lt;RSD&gt;"');
  expect(parts['xl/worksheets/sheet2.xml']).toContain(
    "SUM('Cene 2027'!B2:B3)+SUM(Cenovnik[Iznos &lt;RSD&gt;])"
  );
  expect(parts['xl/workbook.xml']).toContain('fullCalcOnLoad="1"');
});

test.each([
  ['0', { v: 0 }, '<c r="D2"><f>Subtotal(9,A2:A3)</f><v>0</v>'],
  ['true', { v: 1, t: 3 }, '<c r="D2" t="b"><f>Subtotal(9,A2:A3)</f><v>1</v>']
])('a result that the file lacks is written, also %s', (_kind, result, written) => {
  const sheet = 'xl/worksheets/sheet1.xml';
  const file = otherwise({
    [sheet]: (text) => text.replace('<v>40</v></c>', '$&<c r="D2"><f>Subtotal(9,A2:A3)</f><v></v></c>')
  });
  const workbook = readWorkbook(file);
  const cell = workbook.sheets.s1!.cellData![1]![3]!;
  expect(cell).toEqual({ f: '=SUBTOTAL(9,A2:A3)' });
  Object.assign(cell, result);
  expect(textsOf(writeWorkbook(file, workbook))[sheet]).toContain(written);
});

test('what a formula takes from a pivot table stays when a column before it moves both', () => {
  const sheet = 'xl/worksheets/sheet1.xml';
  const file = otherwise({
    [sheet]: (text) =>
      text.replace('<v>40</v></c>', '$&<c r="D2"><f>GETPIVOTDATA("Cena",H9)</f><v>57</v></c>')
  });
  const workbook = readWorkbook(file);
  const row = workbook.sheets.s1!.cellData![1]!;
  const moved = Object.entries(row).map(([column, cell]) => [Number(column) + 1, cell]);
  workbook.sheets.s1!.cellData![1] = Object.fromEntries(moved);
  workbook.sheets.s1!.cellData![1]![4] = { f: '=GETPIVOTDATA("Cena",I9)', v: '#NAME?' };
  const shifts = [{ sheetId: 's1', axis: 'column', at: 0, count: 1 }] as const;
  expect(textsOf(writeWorkbook(file, workbook, [...shifts]))[sheet]).toMatch(
    /<c r="E2"><f>GETPIVOTDATA\(&quot;Cena&quot;,I9\)<\/f><v>57<\/v>/
  );
});

test.each([
  ['with a prefix', { 'xl/_rels/workbook.xml.rels': withPrefix, '[Content_Types].xml': withPrefix }],
  [
    'without addresses',
    { 'xl/worksheets/sheet1.xml': (text: string) => text.replace(/(<(?:row|c)) r="\w+"/g, '$1') }
  ]
])('a file that is written %s keeps all its cells, and gets the new ones', (_way, changes) => {
  const file = otherwise(changes);
  const workbook = readWorkbook(file);
  const cells = workbook.sheets.s1!.cellData!;
  cells[1]![1]!.v = 45;
  workbook.sheets.nova = { id: 'nova', name: 'Nova' };
  workbook.sheetOrder.push('nova');
  const saved = readWorkbook(writeWorkbook(file, workbook));
  expect(Object.values(saved.sheets).map(({ name }) => name)).toEqual(['Cene', 'Zbir', 'Nova']);
  expect(saved.sheets.s1!.cellData).toEqual(cells);
});

test('nobody can write beyond the last row and column that a file can have', () => {
  const last = '<row r="1048570"><c r="XFC1048570"><v>1</v></c></row></sheetData>';
  const file = otherwise({ 'xl/worksheets/sheet1.xml': (text) => text.replace('</sheetData>', last) });
  expect(readWorkbook(file).sheets.s1).toMatchObject({ rowCount: 1_048_576, columnCount: 16_384 });
});

test('a workbook in which no sheet is found is not opened', () => {
  const file = otherwise({ 'xl/workbook.xml': (text) => text.replace(/<sheet .*?\/>/g, '') });
  expect(() => readWorkbook(file)).toThrow('no sheets');
});

test('what is calculated anew keeps the rest of its cell, and sums of tables are calculated', () => {
  const formula = '<c r="D2" cm="1" s="1"><f ca="1">TODAY()</f><v>46000</v></c>';
  const file = otherwise({
    'xl/worksheets/sheet1.xml': (text) => text.replace('</row><row r="3"', `${formula}$&`)
  });
  const workbook = readWorkbook(file);
  const total = workbook.sheets.s2!.cellData![0]![0]!;
  expect(total.f).toBe('=SUM(Cene!B2:B3)+SUM(Cene!$B$2:$B$3)');
  total.v = 190;
  workbook.sheets.s1!.cellData![1]![3]!.v = 46001;
  const parts = textsOf(writeWorkbook(file, workbook));
  expect(parts['xl/worksheets/sheet1.xml']).toContain(formula.replace('46000', '46001'));
  expect(parts['xl/worksheets/sheet2.xml']).toContain('<f>SUM(Cene!B2:B3)+SUM(Cenovnik[Cena])</f><v>190</v>');
});

test('a formula that calculates with each cell of a range is calculated, and stays one', () => {
  const sheet = 'xl/worksheets/sheet1.xml';
  const formula = '<c r="D2" cm="1"><f t="array" ref="D2">SUM(B2:B3*2)</f><v>180</v></c>';
  const file = otherwise({ [sheet]: (text) => text.replace('</row><row r="3"', `${formula}$&`) });
  const workbook = readWorkbook(file);
  const cells = workbook.sheets.s1!.cellData!;
  expect(cells[1]![3]).toMatchObject({ f: '=SUM(B2:B3*2)', v: 180 });
  expect(workbook.custom!.hasFixedResults).toBe(false);
  cells[1]![3]!.v = 190;
  // Copied, and written anew with a function that came after the file format.
  cells[2]![3] = { ...cells[1]![3], f: '=SUM(B3:B4*2)', v: 100 };
  cells[2]![4] = { f: '=IFNA(B2,"IFNA(")', v: 40, t: 2 };
  const saved = writeWorkbook(file, workbook);
  const xml = textsOf(saved)[sheet];
  expect(xml).toContain(formula.replace('180', '190'));
  expect(xml).toContain('<c r="D3"><f t="array" ref="D3">SUM(B3:B4*2)</f><v>100</v></c>');
  expect(xml).toContain('<f>_xlfn.IFNA(B2,&quot;IFNA(&quot;)</f>');
  expect(readWorkbook(saved).sheets.s1!.cellData).toEqual(cells);
});

test('beside a table, its columns are meant without its name', () => {
  const formula = '<c r="D2"><f>[@Cena]/SUM([Cena])&amp;"[Cena]"</f><v></v></c>';
  const file = otherwise({
    'xl/worksheets/sheet1.xml': (text) => text.replace('</row><row r="3"', `${formula}$&`)
  });
  expect(readWorkbook(file).sheets.s1!.cellData![1]![3]!.f).toBe('=$B2/SUM($B$2:$B$3)&"[Cena]"');
});

test('cells that one formula fills together are shown by their results', () => {
  const formula = '<c r="D2"><f t="array" ref="D2:D3">B2:B3*2</f><v>80</v></c>';
  const workbook = readWorkbook(
    otherwise({
      'xl/worksheets/sheet1.xml': (text) => text.replace('</row><row r="3"', `${formula}$&`)
    })
  );
  expect(workbook.sheets.s1!.cellData![1]![3]).toEqual({ v: 80, t: 2 });
  expect(workbook.custom!.hasFixedResults).toBe(true);
});

test('a text that looks like a sign of the file stays a text', () => {
  const workbook = readWorkbook(xlsx);
  workbook.sheets.s1!.cellData![0]![0] = { v: '_x000D_', t: 1 };
  expect(readWorkbook(writeWorkbook(xlsx, workbook)).sheets.s1!.cellData![0]![0]!.v).toBe('_x000D_');
});

test('words that are made bold in a cell are bold in the file', () => {
  const workbook = readWorkbook(xlsx);
  const textRuns = [{ st: 5, ed: 11, ts: { bl: 1 } }];
  const body = { dataStream: 'So & šećer\r\n', textRuns };
  workbook.sheets.s1!.cellData![1]![0] = { p: { id: 'p', body, documentStyle: {} } };
  expect(textsOf(writeWorkbook(xlsx, workbook))['xl/worksheets/sheet1.xml']).toContain(
    '<r><t xml:space="preserve">So &amp; </t></r><r><rPr><b/></rPr><t xml:space="preserve">šećer</t></r>'
  );
});

test('a cell keeps its style when the editor names another that looks alike', () => {
  const twin = '<xf numFmtId="4"><protection locked="1"/></xf></cellXfs>';
  const file = otherwise({ 'xl/styles.xml': (text) => text.replace('</cellXfs>', twin) });
  const workbook = readWorkbook(file);
  Object.assign(workbook.sheets.s1!.cellData![1]![1]!, { v: 45, s: 'x2' });
  expect(textsOf(writeWorkbook(file, workbook))['xl/worksheets/sheet1.xml']).toContain(
    '<c r="B2" s="1"><v>45</v></c>'
  );
});

test('a plain cell that was put in the place of another keeps the font of the workbook', () => {
  const workbook = readWorkbook(xlsx);
  Object.assign(workbook.sheets.s1!.cellData![1]![1]!, { s: { bg: { rgb: '#ffee00' } } });
  const styles = textsOf(writeWorkbook(xlsx, workbook))['xl/styles.xml']!;
  expect(styles).toContain('FFFFEE00');
  expect(styles).not.toContain('Calibri');
});

test('of joined cells that reach out of the sheet the rest is joined', () => {
  const workbook = readWorkbook(xlsx);
  const inRow = (row: number, endColumn: number) => ({
    startRow: row,
    endRow: row,
    startColumn: -2,
    endColumn
  });
  workbook.sheets.s1!.mergeData = [inRow(4, 1), inRow(5, 0)];
  const sheet = textsOf(writeWorkbook(xlsx, workbook))['xl/worksheets/sheet1.xml'];
  expect(sheet).toContain('<mergeCells count="1"><mergeCell ref="A5:B5"/></mergeCells>');
});

test('inserted rows and columns take rules, charts, names and tables along', () => {
  const shifts = [
    { sheetId: 's1', axis: 'row', at: 1, count: 3 },
    { sheetId: 's1', axis: 'column', at: 1, count: 1 }
  ] as const;
  const text = JSON.parse(toSheetText(xlsx));
  const sheet = text.Workbook.sheets.s1;
  const moved = (row: Record<number, object>, formula?: object) => ({
    0: row[0],
    2: row[1],
    ...(formula && { 3: { ...row[2], ...formula } })
  });
  sheet.cellData = {
    0: moved(sheet.cellData[0]),
    4: moved(sheet.cellData[1], { f: '=C5*2' }),
    5: moved(sheet.cellData[2], { f: '=C6*2' })
  };
  sheet.mergeData = [{ startRow: 0, endRow: 4, startColumn: 5, endColumn: 6 }];
  const parts = textsOf(fromSheetText(JSON.stringify({ ...text, Shifts: shifts })));
  expect(parts['xl/worksheets/sheet1.xml']).toMatch(/<mergeCell ref="F1:G5"\/>.*sqref="C5:C6".*<formula>C5</);
  expect(parts['xl/charts/chart1.xml']).toContain('Cene!$C$5:$C$6');
  expect(parts['xl/workbook.xml']).toContain('Cene!$D$5');
  expect(parts['xl/tables/table1.xml']).toMatch(/ref="A1:C6".*count="3".*"Artikal".*name="3".*"Cena"/);
  expect(parts['xl/worksheets/sheet1.xml']).toMatch(/<c r="B1" t="inlineStr"><is><t xml:space="preserve">3</);
});

test.each([
  [
    'a rule whose first cell is removed is written for the next',
    -1,
    /sqref="B2:B2"><cfRule[^>]*><formula>B2</
  ],
  ['a rule without cells is gone', -2, /<\/mergeCells><tableParts/]
])('%s', (_promise, count, expected) => {
  const saved = writeWorkbook(xlsx, readWorkbook(xlsx), [{ sheetId: 's1', axis: 'row', at: 1, count }]);
  expect(textsOf(saved)['xl/worksheets/sheet1.xml']).toMatch(expected);
});

test('a table whose head is removed goes on without one', () => {
  const saved = writeWorkbook(xlsx, readWorkbook(xlsx), [{ sheetId: 's1', axis: 'row', at: 0, count: -1 }]);
  expect(textsOf(saved)['xl/tables/table1.xml']).toMatch(/ref="A1:B2" headerRowCount="0".*"Artikal".*"Cena"/);
});

test('the heads of a table are texts, each another one, as the file demands', () => {
  const workbook = readWorkbook(xlsx);
  workbook.sheets.s1!.cellData![0] = { 0: { v: 2027, t: 2 }, 1: { v: '2027', t: 1, f: '=A1' } };
  const parts = textsOf(writeWorkbook(xlsx, workbook));
  expect(parts['xl/tables/table1.xml']).toMatch(/name="2027".*name="20272"/);
  expect(parts['xl/worksheets/sheet1.xml']).toMatch(/<c r="A1" t="inlineStr">.*>2027<.*>20272</);
});

test('a new head is in the formulas that use its column, and a day in it reads as it was shown', () => {
  const workbook = readWorkbook(xlsx);
  const day = { v: 46_461.5, t: 2, s: { n: { pattern: '[$-241A]d.m.yyyy. "u" hh:mm' } } };
  workbook.sheets.s1!.cellData![0] = { 0: day, 1: { v: 'Cena [RSD]', t: 1 } };
  const once = writeWorkbook(xlsx, workbook);
  expect(textsOf(once)['xl/tables/table1.xml']).toContain('name="15.3.2027. u 12:00"');
  expect(textsOf(once)['xl/worksheets/sheet2.xml']).toContain("Cenovnik[Cena '[RSD']]");
  const renamed = readWorkbook(once);
  renamed.sheets.s1!.cellData![0]![1] = { v: 'Cena', t: 1 };
  expect(textsOf(writeWorkbook(once, renamed))['xl/worksheets/sheet2.xml']).toContain('Cenovnik[Cena]');
});

test.each([
  [0.125, '0.0%', '12,5%'],
  [-1200, '#,##0.00\\ [$RSD-241A]', '-1.200,00 RSD'],
  [500, '0 "EUR"', '500 EUR'],
  [8.3, 'General', '8,3']
])('%d in a head reads as it was shown: %s', (v, pattern, shown) => {
  const workbook = readWorkbook(xlsx);
  workbook.sheets.s1!.cellData![0]![1] = { v, t: 2, s: { n: { pattern } } };
  const saved = writeWorkbook(xlsx, workbook, [], { group: '.', decimal: ',' });
  expect(textsOf(saved)['xl/tables/table1.xml']).toContain(`name="${shown}"`);
});

test('notes go to another sheet with their cells, and with their rows for good', () => {
  const withNotes = (number: number, author: string, cell: string, row: number) => ({
    [`xl/comments${number}.xml`]: `<comments ${main}><authors><author>${author}</author></authors><commentList><comment ref="${cell}" authorId="0"><text/></comment></commentList></comments>`,
    [`xl/drawings/notes${number}.vml`]: `<xml xmlns:a="urn:schemas-microsoft-com:vml" xmlns:b="urn:schemas-microsoft-com:office:excel"><a:shape id="_x0000_s1025"><b:ClientData><b:Row>${row}</b:Row><b:Column>0</b:Column></b:ClientData></a:shape></xml>`,
    [`xl/worksheets/_rels/sheet${number}.xml.rels`]: relations(
      ['rId1', 'comments', `/xl/comments${number}.xml`],
      ['rId2', 'vmlDrawing', `/xl/drawings/notes${number}.vml`]
    )
  });
  const notes = { ...withNotes(1, 'Ana', 'A2', 1), ...withNotes(2, 'Petar', 'A1', 0) };
  const file = zipSync({
    ...unzipSync(xlsx),
    ...Object.fromEntries(Object.entries(notes).map(([name, text]) => [name, strToU8(text)]))
  });
  const range = { startRow: 1, endRow: 1, startColumn: 0, endColumn: 0 };
  const move = { sheetId: 's1', range, target: { sheetId: 's2', row: 4, column: 2 } };
  const removal = { sheetId: 's2', axis: 'row', at: 0, count: -1 } as const;
  const parts = textsOf(writeWorkbook(file, readWorkbook(file), [move, removal]));
  expect(parts['xl/comments1.xml']).not.toContain('<comment ');
  expect(parts['xl/comments2.xml']).toMatch(
    /<author>Petar<\/author><author>Ana<.*<commentList><comment ref="C4" authorId="1"><text\/><\/comment><\/c/
  );
  expect(parts['xl/drawings/notes1.vml']).not.toContain('shape');
  expect(parts['xl/drawings/notes2.vml']).toMatch(
    />(<v:shape id="_x0000_s1026">).*<x:Row>3<.*<x:Column>2<(?!.*v:shape id)/
  );
});

test('a cell takes its rule along to another sheet, and the others keep it', () => {
  const range = { startRow: 2, endRow: 2, startColumn: 0, endColumn: 1 };
  const move = { sheetId: 's1', range, target: { sheetId: 's2', row: 4, column: 2 } };
  const parts = textsOf(writeWorkbook(xlsx, readWorkbook(xlsx), [move]));
  const rule = /<conditionalFormatting sqref="([^"]*)">.*<formula>([^<]*)/;
  expect(rule.exec(parts['xl/worksheets/sheet1.xml']!)?.slice(1)).toEqual(['B2:B3', 'B2']);
  expect(rule.exec(parts['xl/worksheets/sheet2.xml']!)?.slice(1)).toEqual(['D5:D5', 'Zbir!D5']);
});

test('a link goes to another sheet with its cell', () => {
  const link = '<hyperlinks><hyperlink xmlns:r="r" ref="A2" r:id="rId1"/></hyperlinks>';
  const file = otherwise({
    'xl/worksheets/sheet1.xml': (text) => text.replace('<tableParts', `${link}$&`)
  });
  const range = { startRow: 1, endRow: 1, startColumn: 0, endColumn: 0 };
  const move = { sheetId: 's1', range, target: { sheetId: 's2', row: 4, column: 2 } };
  const parts = textsOf(writeWorkbook(file, readWorkbook(file), [move]));
  expect(parts['xl/worksheets/sheet1.xml']).not.toContain('hyperlink');
  expect(parts['xl/worksheets/sheet2.xml']).toMatch(/<hyperlink xmlns:r="[^"]*" r:id="rId1" ref="C5"\/>/);
});

test('two sheets can change their names with each other', () => {
  const workbook = readWorkbook(xlsx);
  workbook.sheets.s1!.name = 'Zbir';
  workbook.sheets.s2!.name = 'Cene';
  const parts = textsOf(writeWorkbook(xlsx, workbook));
  expect(parts['xl/workbook.xml']).toMatch(/name="Zbir" sheetId="1".*name="Cene" sheetId="2".*>Zbir!\$C\$2</);
});

test('sheets are added, removed and put in order', () => {
  const workbook = readWorkbook(xlsx);
  workbook.sheets.nova = { id: 'nova', name: 'Novi & lepi', cellData: { 0: { 0: { v: 7, t: 2 } } } };
  delete workbook.sheets.s1;
  workbook.sheetOrder = ['nova', 's2'];
  const saved = writeWorkbook(xlsx, workbook);
  const { sheets, sheetOrder } = readWorkbook(saved);
  expect(sheetOrder.map((id) => sheets[id]!.name)).toEqual(['Novi & lepi', 'Zbir']);
  expect(sheets[sheetOrder[0]!]!.cellData![0]![0]!.v).toBe(7);
  expect(sheets.s2!.cellData![0]![0]!.f).toBe('=SUM(#REF!)+SUM(#REF!)');
  expect(Object.keys(unzipSync(saved)).join()).not.toMatch(/table1|drawing1/);
});

test('a file that closes its empty elements by tags of their own is saved as any other', () => {
  const written = (form: (text: string) => string) => {
    const parts: Record<string, string> = {
      ...textsOf(xlsx),
      'xl/calcChain.xml': '<calcChain/>',
      'xl/_rels/workbook.xml.rels': relations(
        ['rId1', 'worksheet', 'worksheets/sheet1.xml'],
        ['rId2', 'worksheet', 'worksheets/sheet2.xml'],
        ['rId3', 'calcChain', 'calcChain.xml']
      )
    };
    parts['xl/workbook.xml'] = parts['xl/workbook.xml']!.replace('</workbook>', '<calcPr calcId="1"/>$&');
    parts['xl/worksheets/sheet1.xml'] = parts['xl/worksheets/sheet1.xml']!.replace(
      '<sheetData>',
      '<cols><col min="1" max="1" width="9"/><col min="2" max="2" width="20"/></cols>$&'
    );
    const entries = Object.entries(parts).map(([name, text]) => [name, strToU8(form(text))]);
    const file = zipSync(Object.fromEntries(entries));
    const workbook = readWorkbook(file);
    delete workbook.sheets.s2;
    workbook.sheetOrder = ['s1'];
    return textsOf(writeWorkbook(file, workbook, [{ sheetId: 's1', axis: 'column', at: 1, count: -1 }]));
  };
  const withEnds = written((text) => text.replace(/<([\w:]+)([^<>]*)\/>/g, '<$1$2></$1>'));
  const usual = written((text) => text);
  for (const part of ['xl/workbook.xml', 'xl/_rels/workbook.xml.rels', 'xl/worksheets/sheet1.xml'])
    expect(withEnds[part]).toBe(usual[part]);
  expect(usual['xl/_rels/workbook.xml.rels']).not.toContain('calcChain');
});

test('a deleted text does not stay in the file unseen', () => {
  const file = zipSync({
    ...unzipSync(
      otherwise({
        'xl/worksheets/sheet1.xml': (text) =>
          text.replace(/<c r="(.)1" t="inlineStr">.*?<\/c>/g, (_cell, column: string) => {
            return `<c r="${column}1" t="s">\n<v>${column === 'A' ? 0 : 1}</v></c>`;
          })
      })
    ),
    'xl/sharedStrings.xml': strToU8(`<sst ${main}><si><t>Plata</t></si><si><t>Cena</t></si></sst>`)
  });
  const workbook = readWorkbook(file);
  workbook.sheets.s1!.cellData![0]![0] = { v: 'Artikal', t: 1 };
  const saved = writeWorkbook(file, workbook);
  expect(Object.values(textsOf(saved)).join()).not.toContain('Plata');
  expect(readWorkbook(saved).sheets.s1!.cellData![0]![1]!.v).toBe('Cena');
});

test('a workbook that counts its days from 1904 says so to the editor', () => {
  const file = otherwise({
    'xl/workbook.xml': (text) => text.replace('<sheets>', '<workbookPr date1904="1"/>$&')
  });
  expect(readWorkbook(file).dateSystem).toBe('date1904');
});

test('a sheet that only holds a chart keeps its place', () => {
  const file = otherwise({
    'xl/workbook.xml': (text) =>
      text.replace('<sheet name="Zbir"', '<sheet name="Grafik" sheetId="3" r:id="rId3"/>$&'),
    'xl/_rels/workbook.xml.rels': (text) =>
      text.replace('</R', '<Relationship Id="rId3" Type="chartsheet" Target="charts/chart1.xml"/></R')
  });
  const workbook = readWorkbook(file);
  workbook.sheets.s1!.cellData![1]![1]!.v = 45;
  const order = (saved: Uint8Array) =>
    Array.from(textsOf(saved)['xl/workbook.xml']!.matchAll(/<sheet name="(\w+)"/g), ([, name]) => name);
  expect(order(writeWorkbook(file, workbook))).toEqual(['Cene', 'Grafik', 'Zbir']);
});

test.each(['{', '{"Package":""}', 'null'])('refuses a text that is none of the editor: %s', (text) => {
  expect(() => fromSheetText(text)).toThrow(InvalidSheetText);
});

test('columns are named as spreadsheets do', () => {
  expect([0, 25, 26, 701, 702].map(columnName)).toEqual(['A', 'Z', 'AA', 'ZZ', 'AAA']);
});
