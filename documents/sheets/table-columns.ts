import type { IWorksheetData } from '@univerjs/presets';
import { valueOf } from './change-cells.ts';
import { cellKinds } from './read-workbook.ts';
import { cellPlace } from './references.ts';
import type { SheetPackage, SheetPart } from './sheet-package.ts';
import { attributeOf, decodeXml, encodeXml } from './sheet-xml.ts';

type Sheet = Partial<IWorksheetData>;

/** A table's columns must have the names that stand in its head. An empty head gets the column's name. */
export function fillTableHeads(file: SheetPackage, sheet: SheetPart, { cellData = {} }: Sheet) {
  for (const table of tablesOf(file, sheet)) {
    const cells = (cellData[table.row] ??= {});
    table.names.forEach((name, at) => {
      const column = table.column + at;
      if (valueOf(cells[column]) === '')
        cells[column] = { ...cells[column], v: name, t: cellKinds.text, p: null };
    });
  }
}

/** A new head renames its column, also in the formulas that use it. */
export function nameTableColumns(file: SheetPackage, sheet: SheetPart, { cellData }: Sheet) {
  for (const { part, xml, row, column, names } of tablesOf(file, sheet)) {
    const renamed = new Map<string, string>();
    let at = 0;
    const changed = xml.replace(/<tableColumn\b[^>]*>/g, (tag) => {
      const old = names[at]!;
      const head = String(valueOf(cellData?.[row]?.[column + at++]));
      // Line breaks are written in a way of their own.
      if (head === old || /[\r\n]|_x000/.test(head + old)) return tag;
      renamed.set(old, head);
      return tag.replace(/(?<![\w:])name="[^"]*"/, () => `name="${encodeXml(head)}"`);
    });
    if (!renamed.size) continue;
    file.write(part, changed);
    const table = attributeOf(/<table\b[^>]*>/.exec(xml)?.[0] ?? '', 'displayName') ?? '';
    for (const { path } of file.sheets) file.change(path, (text) => renameColumns(text, table, renamed));
  }
}

function tablesOf(file: SheetPackage, sheet: SheetPart) {
  const parts = [...file.relations(sheet.path).values()].filter((part) => /tables\/table/.test(part));
  return parts
    .map((part) => ({ part, xml: file.read(part) }))
    .filter(({ xml }) => !/\bheaderRowCount="0"/.test(xml))
    .map(({ part, xml }) => ({
      part,
      xml,
      ...cellPlace(/\bref="([^"]+)"/.exec(xml)?.[1] ?? 'A1'),
      names: Array.from(xml.matchAll(/<tableColumn\b[^>]*>/g), ([tag]) =>
        decodeXml(attributeOf(tag, 'name') ?? '')
      )
    }));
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
