import type { IWorksheetData } from '@univerjs/presets';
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
export function fillTableHeads(file: SheetPackage, sheet: SheetPart, { cellData = {} }: Sheet) {
  for (const table of tablesOf(file, sheet).filter(({ hasHead }) => hasHead)) {
    const cells = (cellData[table.row] ??= {});
    const taken = new Set<string>();
    table.columns.forEach((column, at) => {
      const cell = cells[table.column + at];
      const name = String(valueOf(cell)) || column;
      let head = name;
      for (let number = 2; taken.has(head.toLowerCase()); number++) head = name + number;
      taken.add(head.toLowerCase());
      if (head !== valueOf(cell)) cells[table.column + at] = { ...cell, v: head, t: cellKinds.text, p: null };
    });
  }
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
    const changed = decodeXml(formula).replace(
      /(?<=[[@])[^[\]@#,:]+(?=\])/g,
      (name) => renamed.get(name) ?? name
    );
    return `${start}${encodeXml(changed)}<`;
  });
