import type { IWorkbookData } from '@univerjs/presets';
import { changeCells } from './change-cells.ts';
import { moveCells } from './move-cells.ts';
import type { Move, Shift } from './references.ts';
import { describeWorkbook } from './read-workbook.ts';
import { SheetPackage } from './sheet-package.ts';
import { changeLayout } from './sheet-layout.ts';
import { addSheets, arrangeSheets, renameSheets } from './sheet-list.ts';
import { SheetStyles } from './sheet-styles.ts';
import { attributeOf, cellPattern, sharedTextPattern } from './sheet-xml.ts';
import { shiftSheet } from './shift-sheet.ts';
import { fillTableHeads, nameTableColumns, type NumberSigns } from './table-columns.ts';

/**
 * The original file with what the user changed in the editor. `shifts` are the rows and columns that he inserted or
 * removed, and the cells that he moved, in that order. Charts, rules, pictures and all else that the editor doesn't know
 * stay.
 */
export function writeWorkbook(
  original: Uint8Array,
  edited: IWorkbookData,
  shifts: (Shift | Move)[] = [],
  signs: NumberSigns = { group: '', decimal: '.' }
): Uint8Array {
  const file = new SheetPackage(original);
  const numbers = addSheets(file, edited);
  const idOf = (id: string) => numbers.get(id) ?? id;
  const workbook = {
    ...edited,
    sheetOrder: edited.sheetOrder.map(idOf),
    sheets: Object.fromEntries(Object.entries(edited.sheets).map(([id, sheet]) => [idOf(id), sheet]))
  };
  for (const shift of shifts) repeat(file, shift, idOf);
  // Formulas lead to nowhere where a sheet has gone.
  let hasChanged = shifts.length > 0 || file.sheets.some(({ id }) => !workbook.sheets[id]);
  arrangeSheets(file, workbook);
  // The editor's formulas have the new names already.
  renameSheets(file, workbook);

  const before = describeWorkbook(file);
  const styles = new SheetStyles(file);
  for (const sheet of file.sheets) {
    const [was, now] = [before.sheets[sheet.id], workbook.sheets[sheet.id]];
    if (!was || !now) continue;
    fillTableHeads(file, sheet, now, workbook, signs);
    const changed = changeCells(file.read(sheet.path), was, now, (style, old) =>
      styles.numberOf(style, workbook.styles, old)
    );
    hasChanged ||= changed !== file.read(sheet.path);
    file.write(sheet.path, changeLayout(changed, was, now));
    nameTableColumns(file, sheet, now);
  }
  styles.save();
  if (hasChanged) {
    emptyUnusedTexts(file);
    askForCalculation(file);
  }
  return file.pack();
}

/** New sheets have other numbers in the file than in the editor. */
function repeat(file: SheetPackage, shift: Shift | Move, idOf: (id: string) => string) {
  const sheetId = idOf(shift.sheetId);
  if ('axis' in shift) return shiftSheet(file, { ...shift, sheetId });
  moveCells(file, { ...shift, sheetId, target: { ...shift.target, sheetId: idOf(shift.target.sheetId) } });
}

/** Cells name their texts by number: what stood in a deleted one is emptied, so that the others keep theirs. */
function emptyUnusedTexts(file: SheetPackage) {
  const used = new Set<number>();
  // Also in sheets that the editor doesn't show.
  const isSheet = (part: string) => part.endsWith('.xml') && file.read(part).includes('<sheetData');
  for (const part of file.names.filter(isSheet)) {
    for (const [, attributes = '', cell = ''] of file.read(part).matchAll(cellPattern))
      if (attributeOf(attributes, 't') === 's') used.add(Number(/<v\b[^>]*>([^<]*)/.exec(cell)?.[1]));
  }
  let number = 0;
  file.change('xl/sharedStrings.xml', (xml) =>
    xml.replace(sharedTextPattern, (text) => (used.has(number++) ? text : '<si><t/></si>'))
  );
}

/** Other programs calculate anew when they open the file, instead of trusting the results in it. */
function askForCalculation(file: SheetPackage) {
  file.remove('xl/calcChain.xml');
  file.change('xl/_rels/workbook.xml.rels', (xml) => xml.replace(/<Relationship\b[^>]*calcChain[^>]*>/, ''));
  file.change('xl/workbook.xml', (xml) => {
    const calculation = '<calcPr fullCalcOnLoad="1"/>';
    if (!/<calcPr\b/.test(xml)) {
      const following =
        /<(?:oleSize|customWorkbookViews|pivotCaches|smartTagPr|fileRecoveryPr|webPublish\w+|extLst)\b|<\/workbook>/;
      return xml.replace(following, (tag) => calculation + tag);
    }
    return xml.replace(
      /<calcPr\b([^>]*?)\/?>/,
      (_tag, attributes: string) =>
        `<calcPr${attributes.replace(/ fullCalcOnLoad="[^"]*"/, '')} fullCalcOnLoad="1"/>`
    );
  });
}
