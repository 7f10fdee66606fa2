import type { ICellData, IWorkbookData, IWorksheetData } from '@univerjs/presets';
import { valueOf } from './change-cells.ts';
import { cellKinds } from './read-workbook.ts';
import type { SheetPackage, SheetPart } from './sheet-package.ts';
import { decodeXml, encodeXml } from './sheet-xml.ts';
import { tablesOf } from './table-references.ts';

type Sheet = Partial<IWorksheetData>;

/**
 * A table's columns must have the names that stand in its head: texts, each another one. An empty head gets the column's
 * name.
 */
export function fillTableHeads(
  file: SheetPackage,
  sheet: SheetPart,
  { cellData = {} }: Sheet,
  workbook: IWorkbookData
) {
  for (const table of tablesOf(file, sheet).filter(({ hasHead }) => hasHead)) {
    const cells = (cellData[table.row] ??= {});
    const taken = new Set<string>();
    table.columns.forEach((column, at) => {
      const cell = cells[table.column + at];
      const name = writeDay(cell, workbook) ?? (String(valueOf(cell)) || column);
      let head = name;
      for (let number = 2; taken.has(head.toLowerCase()); number++) head = name + number;
      taken.add(head.toLowerCase());
      if (head !== valueOf(cell) || cell?.f)
        cells[table.column + at] = { ...cell, v: head, t: cellKinds.text, f: null, p: null };
    });
  }
}

const dayLength = 86_400_000;
/** Of the year 9999. What lies behind it isn't shown as a day, either. */
const lastDay = 2_958_465;
/** What a format writes as it stands, or not at all. */
const fixed = String.raw`"[^"]*"|\\.|\[[^\]]*\]| ?AM/PM`;
const signs = new RegExp(`${fixed}|(?<minute>(?<=h\\W?)m+)|y+|m+|d+|h+|s+`, 'gi');

/** What a day or time in a head says as a text; nothing for all else. */
function writeDay(cell: ICellData | undefined, { styles, dateSystem }: IWorkbookData) {
  const style = typeof cell?.s === 'string' ? styles[cell.s] : cell?.s;
  const [pattern = ''] = style?.n?.pattern.split(';') ?? [];
  const isDay = /[dyh]/i.test(pattern.replace(new RegExp(fixed, 'g'), ''));
  if (!isDay || typeof cell?.v !== 'number' || cell.v < 0 || cell.v > lastDay) return;
  const firstDay = dateSystem === 'date1904' ? Date.UTC(1904, 0, 1) : Date.UTC(1899, 11, 30);
  const date = new Date(firstDay + Math.round(cell.v * dayLength)).toISOString();
  const [y, m, d, h, minute, s] = date.split(/\D/);
  const parts: Record<string, string | undefined> = { y, m, d, h, s };
  return pattern.replace(signs, (sign, ...rest) => {
    const part = (rest.at(-1) as { minute?: string }).minute ? minute : parts[sign[0]!.toLowerCase()];
    if (!part) return sign.replace(/^["\\]|"$|^\[.*| ?AM\/PM/g, '');
    return sign.length === 1 ? String(Number(part)) : part.slice(-Math.max(2, sign.length));
  });
}

/** A new head renames its column, also in the formulas that use it. */
export function nameTableColumns(file: SheetPackage, sheet: SheetPart, { cellData }: Sheet) {
  for (const { part, xml, name: table, row, column, columns, hasHead } of tablesOf(file, sheet)) {
    if (!hasHead) continue;
    const renamed = new Map<string, string>();
    let at = 0;
    const changed = xml.replace(/<tableColumn\b[^>]*>/g, (tag) => {
      const old = columns[at]!;
      const head = String(valueOf(cellData?.[row]?.[column + at++]));
      if (head === old) return tag;
      renamed.set(old, head);
      const written = encodeXml(head).replace(/\r?\n/g, '_x000a_');
      return tag.replace(/(?<![\w:])name="[^"]*"/, () => `name="${written}"`);
    });
    if (!renamed.size) continue;
    file.write(part, changed);
    for (const { path } of file.sheets) file.change(path, (text) => renameColumns(text, table, renamed));
  }
}

const renameColumns = (xml: string, table: string, renamed: Map<string, string>) =>
  xml.replace(/(<f\b[^>]*>)([^<]+)</g, (whole, start: string, formula: string) => {
    if (!formula.includes(`${table}[`)) return whole;
    const changed = decodeXml(formula).replace(/(?<=[[@])(?:'.|[^[\]@#,:'])+(?=\])/g, (name) => {
      const head = renamed.get(name.replace(/'(.)/g, '$1'));
      // In formulas these signs have an apostrophe before them.
      return head?.replace(/[[\]#'@]/g, "'$&") ?? name;
    });
    return `${start}${encodeXml(changed)}<`;
  });
