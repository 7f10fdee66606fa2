import { cellAddress, cellPlace, quotedSheet } from './references.ts';
import type { SheetPackage, SheetPart } from './sheet-package.ts';
import { attributeOf, decodeXml } from './sheet-xml.ts';

export type Table = {
  part: string;
  xml: string;
  name: string;
  sheet: string;
  /** The first cell, and the last row. */
  row: number;
  column: number;
  lastRow: number;
  columns: string[];
  hasHead: boolean;
  hasTotals: boolean;
};

export function tablesOf(file: SheetPackage, sheet: SheetPart): Table[] {
  const parts = [...file.relations(sheet.path).values()].filter((part) => /tables\/table/.test(part));
  return parts.map((part) => {
    const xml = file.read(part);
    const root = /<table\b[^>]*>/.exec(xml)?.[0] ?? '';
    const [first = 'A1', last = first] = (attributeOf(root, 'ref') ?? 'A1').split(':');
    return {
      part,
      xml,
      name: decodeXml(attributeOf(root, 'displayName') ?? ''),
      sheet: sheet.name,
      ...cellPlace(first),
      lastRow: cellPlace(last).row,
      columns: Array.from(xml.matchAll(/<tableColumn\b[^>]*>/g), ([tag]) => columnName(tag)),
      hasHead: attributeOf(root, 'headerRowCount') !== '0',
      hasTotals: Number(attributeOf(root, 'totalsRowCount') ?? 0) > 0
    };
  });
}

/** Line breaks are written in a way of their own. */
const columnName = (tag: string) =>
  decodeXml(attributeOf(tag, 'name') ?? '').replace(/_x([0-9a-f]{4})_/gi, (_sign, code: string) =>
    String.fromCharCode(parseInt(code, 16))
  );

const reference =
  /"(?:[^"]|"")*"|(?<![\p{L}\p{N}_.\]])(?<name>[\p{L}_][\p{L}\p{N}_.]*)?\[(?<inside>(?:[^[\]']|'.|\[(?:[^[\]']|'.)*\])*)\](?![\p{L}'])/gu;

/**
 * The editor knows no tables: instead of "Sales[Amount]" it gets the cells that are meant. In the file the formula
 * stays as it was, as long as nobody changes it.
 */
export function withTableCells(formula: string, tables: Map<string, Table>, sheet: string, row = -1): string {
  if (!tables.size || !formula.includes('[')) return formula;
  return formula.replace(reference, (whole, ...rest) => {
    const { name, inside } = rest.at(-1) as { name?: string; inside?: string };
    if (inside === undefined) return whole;
    // Within a table its own columns go without its name.
    const table = name
      ? tables.get(name.toLowerCase())
      : [...tables.values()].find((one) => one.sheet === sheet && one.row <= row && row <= one.lastRow);
    const cells = table && cellsOf(table, inside, row);
    return cells ? (table.sheet === sheet ? '' : `${quotedSheet(table.sheet)}!`) + cells : whole;
  });
}

/** The cells that stand for what a formula names in the brackets behind a table. */
function cellsOf(table: Table, inside: string, row: number): string | undefined {
  const isThisRow = inside.startsWith('@');
  const text = isThisRow ? inside.slice(1) : inside;
  const parts = text.startsWith('[')
    ? (text.match(/\[(?:[^[\]']|'.)*\]/g) ?? []).map((part) => part.slice(1, -1))
    : [text];
  const areas = parts.filter((part) => part.startsWith('#')).map((part) => part.toLowerCase());
  if (isThisRow) areas.push('#this row');

  const [top, bottom] = [table.row + Number(table.hasHead), table.lastRow - Number(table.hasTotals)];
  const rows: Record<string, [first: number, last: number]> = {
    '#all': [table.row, table.lastRow],
    '#data': [top, bottom],
    '#headers': [table.row, table.row],
    '#totals': [table.lastRow, table.lastRow],
    '#this row': [row, row]
  };
  const ranges = (areas.length ? areas : ['#data']).map((area) => rows[area]);
  const columns = parts
    .filter((part) => part && !part.startsWith('#'))
    .map((part) => table.columns.indexOf(part.replace(/'(.)/g, '$1')));
  if (ranges.includes(undefined) || columns.includes(-1)) return;

  const [firstRow, lastRow] = [
    Math.min(...ranges.map((one) => one![0])),
    Math.max(...ranges.map((one) => one![1]))
  ];
  if (firstRow < 0) return;
  const [first, last] = [columns[0] ?? 0, columns.at(-1) ?? table.columns.length - 1];
  const fixed = (line: number, column: number) =>
    cellAddress(line, table.column + column).replace(
      /([A-Z]+)(\d+)/,
      areas.includes('#this row') ? '$$$1$2' : '$$$1$$$2'
    );
  const [start, end] = [fixed(firstRow, first), fixed(lastRow, last)];
  return start === end ? start : `${start}:${end}`;
}
