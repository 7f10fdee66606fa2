import type {
  ICellData,
  IColumnData,
  IRange,
  IRowData,
  IWorkbookData,
  IWorksheetData
} from '@univerjs/presets';
import { requireWhole } from '../whole-xml.ts';
import { withoutPrefixes } from './function-names.ts';
import { cellPlace, mostColumns, mostRows, moveFormula } from './references.ts';
import { InvalidWorkbook, SheetPackage, type SheetPart } from './sheet-package.ts';
import { SheetStyles } from './sheet-styles.ts';
import { tablesOf, withTableCells, type Table } from './table-references.ts';
import {
  attributeOf,
  cellPattern,
  decodeXml,
  formulaPattern,
  rowPattern,
  sharedTextPattern,
  textIn
} from './sheet-xml.ts';

type Rows = Record<number, Record<number, ICellData>>;
/** The kinds of cell values as the editor numbers them. */
export const cellKinds = { text: 1, number: 2, boolean: 3 } as const;
/** A formula that calculates with each cell of a range, as the editor numbers it. */
export const arrayFormula = 2;

/** An xlsx file as the sheet editor opens it. */
export function readWorkbook(xlsx: Uint8Array): IWorkbookData {
  const file = new SheetPackage(xlsx);
  const parts = [...file.sheets.map(({ path }) => path), 'xl/sharedStrings.xml'];
  for (const part of parts.filter(file.has)) requireWhole(file.read(part));
  return describeWorkbook(file);
}

export function describeWorkbook(file: SheetPackage): IWorkbookData {
  const styles = new SheetStyles(file).all;
  const strings = readStrings(file);
  const tables = new Map(
    file.sheets.flatMap((sheet) => tablesOf(file, sheet)).map((table) => [table.name.toLowerCase(), table])
  );
  const sheets = file.sheets.map((sheet) => describeSheet(file.read(sheet.path), sheet, strings, tables));
  if (!sheets.length) throw new InvalidWorkbook('The workbook has no sheets');
  return {
    id: 'workbook',
    name: '',
    appVersion: '1',
    locale: 'enUS' as IWorkbookData['locale'],
    ...(/date1904="(1|true)"/.test(file.read('xl/workbook.xml')) && {
      dateSystem: 'date1904' as IWorkbookData['dateSystem']
    }),
    styles,
    sheetOrder: sheets.map(({ id }) => id!),
    sheets: Object.fromEntries(sheets.map((sheet) => [sheet.id!, sheet])),
    resources: [{ name: 'SHEET_DEFINED_NAME_PLUGIN', data: JSON.stringify(readNames(file, tables)) }],
    custom: { hasFixedResults: file.sheets.some(({ path }) => hasFixedResults(file.read(path))) }
  };
}

function describeSheet(
  xml: string,
  { id, name, state }: SheetPart,
  strings: string[],
  tables: Map<string, Table>
): Partial<IWorksheetData> {
  const { cellData, rowData, lastRow, lastColumn } = readCells(xml, strings, (formula, row) =>
    withTableCells(formula, tables, name, row)
  );
  const filters = [
    xml,
    ...[...tables.values()].filter(({ sheet }) => sheet === name).map((table) => table.xml)
  ];
  for (const [first = 0, last = first] of filters.flatMap(filteredRows)) {
    for (const [row, shown] of Object.entries(rowData))
      if (shown.hd && first <= Number(row) && Number(row) <= last) shown.custom = { isFiltered: true };
  }
  const frozen = /<pane\b[^>]*\bstate="frozen"[^>]*>/.exec(xml)?.[0];
  const view = /<sheetView\b[^>]*>/.exec(xml)?.[0] ?? '';
  const usual = /<sheetFormatPr\b[^>]*>/.exec(xml)?.[0] ?? '';
  const [width, height] = ['defaultColWidth', 'defaultRowHeight'].map((name) => attributeOf(usual, name));
  const [xSplit, ySplit] = ['xSplit', 'ySplit'].map((split) => Number(attributeOf(frozen ?? '', split) ?? 0));
  return {
    id,
    name,
    hidden: state === 'visible' ? 0 : 1,
    cellData,
    rowData,
    columnData: readColumns(xml, lastColumn),
    mergeData: readMerges(xml),
    ...plainSheet,
    // The editor adds more where somebody writes near the end.
    rowCount: Math.min(Math.max(lastRow + 200, 1000), mostRows),
    columnCount: Math.min(Math.max(lastColumn + 10, 26), mostColumns),
    ...(width && { defaultColumnWidth: columnPixels(width) }),
    ...(height && { defaultRowHeight: rowPixels(height) }),
    showGridlines: attributeOf(view, 'showGridLines') === '0' ? 0 : 1,
    rightToLeft: attributeOf(view, 'rightToLeft') === '1' ? 1 : 0,
    ...(frozen && {
      freeze: { xSplit: xSplit!, ySplit: ySplit!, startRow: ySplit || -1, startColumn: xSplit || -1 }
    })
  };
}

/** A column without its button is listed, too, but empty. */
const activeFilter =
  /<autoFilter\b[^>]*\bref="([^"]+)"[^>]*>(?:\s*<filterColumn\b[^>]*\/>)*\s*<filterColumn\b[^>]*[^/]>/g;

/** The first and last rows of lists in which a filter hides some. */
const filteredRows = (xml: string) =>
  Array.from(xml.matchAll(activeFilter), ([, cells = '']) =>
    cells.split(':').map((cell) => cellPlace(cell).row)
  );

export const columnPixels = (width: string) => Math.round(Number(width) * 7 + 5);
export const rowPixels = (height: string) => Math.round((Number(height) * 4) / 3);

/** How a sheet looks that says nothing itself, such as a new one. */
export const plainSheet = {
  defaultStyle: 'x0',
  defaultColumnWidth: columnPixels('9.14'),
  defaultRowHeight: rowPixels('15')
};

function readStrings(file: SheetPackage): string[] {
  const items = file.read('xl/sharedStrings.xml').matchAll(sharedTextPattern);
  return Array.from(items, ([, item = '']) => textIn(item));
}

/** A sum of sums leaves those out that are in it already, which the editor knows by their names in capitals. */
const partialSum = /"(?:[^"]|"")*"|\b(?:subtotal|aggregate)\(/gi;
const upperCase = (piece: string) => (piece.startsWith('"') ? piece : piece.toUpperCase());

type Master = { formula: string; row: number; column: number };

function readCells(xml: string, strings: string[], inCells: (formula: string, row: number) => string) {
  const cellData: Rows = {};
  const rowData: Record<number, Partial<IRowData>> = {};
  const masters = new Map<string, Master>();
  let row = -1;
  let lastColumn = 0;
  for (const [, attributes = '', body] of xml.matchAll(rowPattern)) {
    row = Number(attributeOf(attributes, 'r') ?? row + 2) - 1;
    const height = attributeOf(attributes, 'ht');
    const isHidden = attributeOf(attributes, 'hidden') === '1';
    if (height || isHidden) {
      rowData[row] = { ...(height && { h: rowPixels(height) }), ...(isHidden && { hd: 1 }) };
    }
    if (!body) continue;
    const cells: Record<number, ICellData> = {};
    let column = -1;
    for (const [, cellAttributes = '', cell = ''] of body.matchAll(cellPattern)) {
      const address = attributeOf(cellAttributes, 'r');
      column = address ? cellPlace(address).column : column + 1;
      cells[column] = describeCell(cellAttributes, cell, strings);
      const formula = cell && readFormula(cell, { row, column }, masters);
      if (!formula) continue;
      cells[column]!.f = `=${withoutPrefixes(inCells(formula, row)).replace(partialSum, upperCase)}`;
      if (/<f\b[^>]*\bt="array"/.test(cell)) cells[column]!.ft = arrayFormula;
    }
    lastColumn = Math.max(lastColumn, column);
    cellData[row] = cells;
  }
  return { cellData, rowData, lastRow: row, lastColumn };
}

function describeCell(attributes: string, cell: string, strings: string[]): ICellData {
  const style = attributeOf(attributes, 's');
  const kind = attributeOf(attributes, 't');
  const described: ICellData = style && style !== '0' ? { s: `x${style}` } : {};
  const value = /<v\b[^>]*>([\s\S]*?)<\/v>/.exec(cell)?.[1];
  if (kind === 'inlineStr') return { ...described, v: textIn(cell), t: cellKinds.text };
  // Some programs leave the results of formulas empty.
  if (!value) return described;
  if (kind === 's') return { ...described, v: strings[Number(value)] ?? '', t: cellKinds.text };
  if (kind === 'b') return { ...described, v: Number(value), t: cellKinds.boolean };
  if (kind === 'str' || kind === 'e' || kind === 'd')
    return { ...described, v: decodeXml(value), t: cellKinds.text };
  return { ...described, v: Number(value), t: cellKinds.number };
}

/** Files write a formula that many cells share only once. Where it fills many cells, they are shown by their results. */
export function readFormula(
  cell: string,
  place: { row: number; column: number },
  masters: Map<string, Master>
) {
  const [, attributes = '', text = ''] = formulaPattern.exec(cell) ?? [];
  const kind = attributeOf(attributes, 't');
  if (kind === 'dataTable' || fillsMany(attributes)) return;
  const formula = decodeXml(text);
  if (kind !== 'shared') return formula;
  const number = attributeOf(attributes, 'si') ?? '';
  if (formula) {
    masters.set(number, { formula, ...place });
    return formula;
  }
  const master = masters.get(number);
  return master && moveFormula(master.formula, place.row - master.row, place.column - master.column);
}

/** The editor can't calculate what one formula writes into many cells. */
const hasFixedResults = (xml: string) =>
  xml.match(/<f\b[^>]*>/g)?.some((tag) => fillsMany(tag) || attributeOf(tag, 't') === 'dataTable') ?? false;

/** One formula can fill many cells, each with a result of its own. */
export function fillsMany(formulaTag: string): boolean {
  const [first, last = first] = (attributeOf(formulaTag, 'ref') ?? '').split(':');
  return attributeOf(formulaTag, 't') === 'array' && first !== last;
}

function readColumns(xml: string, lastColumn: number) {
  const columns: Record<number, Partial<IColumnData>> = {};
  const list = /<cols>([\s\S]*?)<\/cols>/.exec(xml)?.[1] ?? '';
  for (const [tag] of list.matchAll(/<col\b[^>]*>/g)) {
    const last = Math.min(Number(attributeOf(tag, 'max')), lastColumn + 50);
    const column = {
      w: columnPixels(attributeOf(tag, 'width') ?? '9'),
      ...(attributeOf(tag, 'hidden') === '1' && { hd: 1 as const })
    };
    for (let index = Number(attributeOf(tag, 'min')) - 1; index < last; index++)
      columns[index] = { ...column };
  }
  return columns;
}

const readMerges = (xml: string): IRange[] =>
  Array.from(xml.matchAll(/<mergeCell\b[^>]*\bref="([A-Z]+\d+):([A-Z]+\d+)"/g), ([, first, last]) => {
    const [start, end] = [cellPlace(first!), cellPlace(last!)];
    return { startRow: start.row, startColumn: start.column, endRow: end.row, endColumn: end.column };
  });

/** Formulas use these names; without them the editor can't calculate. */
function readNames(file: SheetPackage, tables: Map<string, Table>) {
  const names = file.read('xl/workbook.xml').matchAll(/<definedName\b([^>]*)>([^<]*)<\/definedName>/g);
  const { sheets } = file;
  return Object.fromEntries(
    Array.from(names)
      .filter(([, attributes = '']) => !/name="_xlnm\./.test(attributes))
      .map(([, attributes = '', target = ''], index) => {
        const sheet = attributeOf(attributes, 'localSheetId');
        const id = `name${index}`;
        return [
          id,
          {
            id,
            name: decodeXml(attributeOf(attributes, 'name') ?? ''),
            formulaOrRefString: withTableCells(decodeXml(target), tables, ''),
            localSheetId: sheet ? (sheets[Number(sheet)]?.id ?? '') : 'AllDefaultWorkbook',
            ...(attributeOf(attributes, 'hidden') === '1' && { hidden: true })
          }
        ];
      })
  );
}
