import {
  UniverFormulaEnginePlugin,
  UniverSheetsFormulaPlugin,
  UniverSheetsPlugin
} from '@univerjs/preset-sheets-core';
import {
  ICommandService,
  IUndoRedoService,
  IUniverInstanceService,
  LocaleType,
  RedoCommandId,
  UndoCommandId,
  Univer,
  UniverInstanceType,
  type IWorkbookData,
  type Workbook
} from '@univerjs/presets';
import { strToU8, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { readWorkbook } from '#documents/sheets/read-workbook.ts';
import type { Move, Shift } from '#documents/sheets/references.ts';
import { SheetPackage } from '#documents/sheets/sheet-package.ts';
import { writeWorkbook } from '#documents/sheets/write-workbook.ts';
import { noteShift, removeWhole } from './shifts.ts';

/**
 * What names cells or hangs on them, and how it is found in the file. The editor only moves formulas, so a sheet with
 * formulas for the same cells tells where all of it has to be.
 */
const pointers: Record<string, [cells: string, pattern: RegExp]> = {
  name: ['Cene!D3:D9', /"Iznosi">([^<]*)/],
  column: ['Cene!D:D', /"Kolona">([^<]*)/],
  chart: ['Cene!D3:D9', /<c:f>([^<]*)/],
  note: ['Cene!B4', /<comment ref="([^"]*)/],
  link: ['Cene!C5', /<hyperlink ref="([^"]*)/],
  'typing rule': ['Cene!B3:B9', /<dataValidation sqref="([^"]*)/],
  'colour rule': ['Cene!C3:C9', /<conditionalFormatting sqref="([^"]*)/],
  table: ['Cene!F12:G15', /<table ref="([^"]*)/]
};

const office = 'http://schemas.openxmlformats.org';
const main = `xmlns="${office}/spreadsheetml/2006/main"`;
const relations = (...targets: string[]) =>
  `<Relationships xmlns="${office}/package/2006/relationships">${targets
    .map((target, at) => `<Relationship Id="rId${at + 1}" Type="kind${at}" Target="/xl/${target}"/>`)
    .join('')}</Relationships>`;
const rows = (formulas: string[][]) =>
  formulas
    .map((cells, row) => {
      const written = cells.map((text, column) => `<c r="${'ABCDEFG'[column]}${row + 1}"><f>${text}</f></c>`);
      return `<row r="${row + 1}">${written.join('')}</row>`;
    })
    .join('');
const parts = {
  '[Content_Types].xml': `<Types xmlns="${office}/package/2006/content-types"></Types>`,
  'xl/workbook.xml': `<workbook ${main} xmlns:r="r"><sheets><sheet name="Cene" sheetId="1" r:id="rId1"/><sheet name="Zbir" sheetId="2" r:id="rId2"/><sheet name="Formule" sheetId="3" r:id="rId3"/></sheets><definedNames><definedName name="Iznosi">Cene!$D$3:$D$9</definedName><definedName name="Kolona">Cene!$D:$D</definedName></definedNames></workbook>`,
  'xl/_rels/workbook.xml.rels': relations('cene.xml', 'zbir.xml', 'formule.xml', 'charts/chart1.xml'),
  'xl/cene.xml': `<worksheet ${main} xmlns:r="r"><sheetData>${rows(Array.from({ length: 15 }, (_, row) => Array(7).fill(`${row}`)))}</sheetData><conditionalFormatting sqref="C3:C9"><cfRule type="cellIs"><formula>C3</formula></cfRule></conditionalFormatting><dataValidations><dataValidation sqref="B3:B9"/></dataValidations><hyperlinks><hyperlink ref="C5" r:id="rId3"/></hyperlinks><tableParts><tablePart r:id="rId2"/></tableParts></worksheet>`,
  'xl/_rels/cene.xml.rels': relations('comments1.xml', 'tables/table1.xml', 'address'),
  'xl/zbir.xml': `<worksheet ${main}><sheetData/></worksheet>`,
  'xl/formule.xml': `<worksheet ${main}><sheetData>${rows(Object.values(pointers).map(([cells]) => [`ROWS(${cells})`]))}</sheetData></worksheet>`,
  'xl/comments1.xml': `<comments ${main}><authors><author>Ana</author></authors><commentList><comment ref="B4" authorId="0"><text/></comment></commentList></comments>`,
  'xl/tables/table1.xml': `<table ref="F12:G15" headerRowCount="0" ${main} displayName="Tabela"><tableColumns><tableColumn id="1" name="A"/><tableColumn id="2" name="B"/></tableColumns></table>`,
  'xl/charts/chart1.xml': '<c:f>Cene!$D$3:$D$9</c:f>'
};
const xlsx = zipSync(Object.fromEntries(Object.entries(parts).map(([name, text]) => [name, strToU8(text)])));

/** The sheet library as the page uses it, without a screen. */
function openEditor() {
  const univer = new Univer({ locale: LocaleType.EN_US, locales: { [LocaleType.EN_US]: {} } });
  univer.registerPlugins([[UniverFormulaEnginePlugin], [UniverSheetsPlugin], [UniverSheetsFormulaPlugin]]);
  const book = univer.createUnit<IWorkbookData, Workbook>(
    UniverInstanceType.UNIVER_SHEET,
    readWorkbook(xlsx)
  );
  const injector = univer.__getInjector();
  injector.get(IUniverInstanceService).focusUnit(book.getUnitId());
  // Undoing is known from here on.
  injector.get(IUndoRedoService);
  const commands = injector.get(ICommandService);
  const shifts: (Shift | Move)[] = [];
  commands.beforeCommandExecuted(({ id, params }) => removeWhole(id, params));
  commands.onCommandExecuted(({ id, params }) => noteShift(shifts, id, params));
  return {
    run: (id: string, params?: object) => commands.executeCommand(id, { unitId: 'workbook', ...params }),
    save: () => {
      const data = structuredClone(book.getSnapshot());
      return { data, file: new SheetPackage(writeWorkbook(xlsx, data, shifts)) };
    },
    close: () => univer.dispose()
  };
}

const plain = (cells: string) => cells.replace(/[$']/g, '').replace(/([A-Z]+\d+):\1$/, '$1');

/** Where everything has to be by the editor's formulas, and where it is. */
function compare({ data, file }: { data: IWorkbookData; file: SheetPackage }) {
  const common = file.partsNamingCells.map((part) => ['', file.read(part)]);
  const ofSheets = file.sheets.map(({ name, path }) => [
    `${name}!`,
    [path, ...file.relations(path).values()].map((part) => file.read(part)).join('')
  ]);
  return Object.entries(pointers).map(([kind, [, pattern]], at) => {
    const found = [...common, ...ofSheets].flatMap(([sheet, text]) => {
      const place = pattern.exec(text!)?.[1];
      return place ? plain(sheet + place) : [];
    });
    const formula = /ROWS\((.*)\)/.exec(data.sheets.s3!.cellData![at]![0]!.f!)![1]!;
    // To another sheet some of its cells may have taken a rule along.
    const [sheet] = formula.includes('#REF!') ? ['Cene'] : plain(formula).split('!');
    const isMeant = (place: string) =>
      !place.includes('#REF!') && (!kind.endsWith('rule') || place.startsWith(`${sheet}!`));
    return {
      kind,
      is: found.filter(isMeant).join(),
      wanted: formula.includes('#REF!') ? '' : plain(formula)
    };
  });
}

function deed(random: (below: number) => number): [id: string, params?: object] {
  const [row, column, count] = [random(15), random(7), random(3)];
  const subUnitId = random(4) ? 's1' : 's2';
  const range = { startRow: row, endRow: row + count, startColumn: column, endColumn: column + count };
  const inRows = { subUnitId, range: { ...range, startColumn: 0, endColumn: 25 } };
  const inColumns = { subUnitId, range: { ...range, startRow: 0, endRow: 999 } };
  const fromRange = { ...range, endRow: row + random(9) };
  const [down, right] = [random(15) - row, random(12) - column];
  const toRange = {
    startRow: row + down,
    endRow: fromRange.endRow + down,
    startColumn: column + right,
    endColumn: range.endColumn + right
  };
  const deeds: [string, object?][] = [
    ['sheet.command.insert-row-by-range', { ...inRows, direction: 0 }],
    ['sheet.command.insert-col-by-range', { ...inColumns, direction: 3 }],
    ['sheet.command.remove-row-by-range', inRows],
    ['sheet.command.remove-col-by-range', inColumns],
    [
      'sheet.command.move-range',
      { fromSubUnitId: subUnitId, toSubUnitId: random(2) ? 's1' : 's2', fromRange, toRange }
    ],
    [UndoCommandId],
    [RedoCommandId]
  ];
  return deeds[random(deeds.length)]!;
}

test('what hangs on cells is in the file where the editor has these cells, whatever was done to them', async () => {
  const wrong = [];
  for (let seed = 1; seed <= 40; seed++) {
    let state = seed * 7919;
    const random = (below: number) => (state = (state * 48271) % 2147483647) % below;
    const editor = openEditor();
    const done = [];
    for (let step = 0; step < 8; step++) {
      const [id, params] = deed(random);
      if (await editor.run(id, params)) done.push(`${id} ${JSON.stringify(params)}`);
    }
    const differences = compare(editor.save()).filter(({ is, wanted }) => is !== wanted);
    if (differences.length) wrong.push({ done, differences });
    editor.close();
  }
  expect(wrong.slice(0, 5)).toEqual([]);
});
