import { cellPlace, moveFormula, shiftedIndex, type Shift } from './references.ts';
import type { SheetPackage, SheetPart } from './sheet-package.ts';
import { attributeOf, cellsOf, decodeXml, withCells } from './sheet-xml.ts';

/** Pivot tables have a copy of their cells, and name the sheet and the range that these come from. */
export function changePivotSources(file: SheetPackage, change: (tag: string, sheet: string) => string) {
  for (const part of file.names.filter((name) => /pivotCacheDefinition\d*\.xml$/.test(name))) {
    file.change(part, (xml) =>
      xml.replace(/<worksheetSource\b[^>]*>/, (tag) =>
        change(tag, decodeXml(attributeOf(tag, 'sheet') ?? ''))
      )
    );
  }
}

/** Where they stand in their sheet they say in a part of their own. */
export function shiftPivotTables(file: SheetPackage, sheet: SheetPart, shift: Shift) {
  const shifted = (cells: string) => {
    const first = cellPlace(cells)[shift.axis];
    const by = (shiftedIndex(first, shift) ?? shift.at) - first;
    return shift.axis === 'row' ? moveFormula(cells, by, 0) : moveFormula(cells, 0, by);
  };
  for (const part of file.relations(sheet.path).values()) {
    if (!/pivotTable\d*\.xml$/.test(part)) continue;
    file.change(part, (xml) =>
      xml.replace(/<location\b[^>]*>/, (tag) => withCells(tag, cellsOf(tag).map(shifted)))
    );
  }
}
