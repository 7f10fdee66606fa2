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
  workbook: IWorkbookData,
  signs: NumberSigns
) {
  for (const table of tablesOf(file, sheet).filter(({ hasHead }) => hasHead)) {
    const cells = (cellData[table.row] ??= {});
    const taken = new Set<string>();
    table.columns.forEach((column, at) => {
      const cell = cells[table.column + at];
      const pattern = patternOf(cell, workbook);
      const shown = writeDay(cell, pattern, workbook) ?? writeNumber(cell, pattern, signs);
      const name = shown ?? (String(valueOf(cell)) || column);
      let head = name;
      for (let number = 2; taken.has(head.toLowerCase()); number++) head = name + number;
      taken.add(head.toLowerCase());
      if (head !== valueOf(cell) || cell?.f)
        cells[table.column + at] = { ...cell, v: head, t: cellKinds.text, f: null, p: null };
    });
  }
}

function patternOf(cell: ICellData | undefined, { styles }: IWorkbookData) {
  const style = typeof cell?.s === 'string' ? styles[cell.s] : cell?.s;
  const [pattern = ''] = style?.n?.pattern.split(';') ?? [];
  return pattern;
}

/** What the user's language writes between thousands, and before decimals. */
export type NumberSigns = { group: string; decimal: string };

const pieces = /"([^"]*)"|\\(.)|\[\$([^\]-]*)[^\]]*\]|\[[^\]]*\]|_.|\*.|([#,0]*0(?:\.[0#]+)?)/g;

/** What an amount or a percentage in a head says as a text. */
function writeNumber(cell: ICellData | undefined, pattern: string, { group, decimal }: NumberSigns) {
  if (typeof cell?.v !== 'number') return;
  const kind = pattern.replace(pieces, '');
  if (!pattern.includes('0') || /[?/E]/.test(kind)) return String(cell.v).replace('.', decimal);
  const size = Math.abs(cell.v) * (kind.includes('%') ? 100 : 1);
  const text = pattern.replace(
    pieces,
    (_piece, quoted?: string, escaped?: string, name?: string, digits?: string) => {
      if (!digits) return quoted ?? escaped ?? name ?? '';
      const [whole = '', fraction] = size.toFixed(digits.split('.')[1]?.length ?? 0).split('.');
      const grouped = digits.includes(',') ? whole.replace(/\B(?=(\d{3})+$)/g, group) : whole;
      return fraction ? grouped + decimal + fraction : grouped;
    }
  );
  return (cell.v < 0 ? '-' : '') + text.trim();
}

const dayLength = 86_400_000;
/** Of the year 9999. What lies behind it isn't shown as a day, either. */
const lastDay = 2_958_465;
/** What a format writes as it stands, or not at all. */
const fixed = String.raw`"[^"]*"|\\.|\[[^\]]*\]| ?AM/PM`;
const signs = new RegExp(`${fixed}|(?<minute>(?<=h\\W?)m+)|y+|m+|d+|h+|s+`, 'gi');

/** What a day or time in a head says as a text; nothing for all else. */
function writeDay(cell: ICellData | undefined, pattern: string, { dateSystem }: IWorkbookData) {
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
