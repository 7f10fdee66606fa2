import { LexerTreeBuilder, sequenceNodeType, type ISheetLocation } from '@univerjs/preset-sheets-core';
import { CellValueType, type ICellData, type IStyleData, type Nullable } from '@univerjs/presets';
import { readCellNumber, unitOf } from './cell-number.ts';
import { readTypedFormula } from './typed-formula.ts';

/** How cells take what somebody types or pastes. */

export type Place = Omit<ISheetLocation, 'unitId' | 'subUnitId'>;

const formulas = new LexerTreeBuilder();

/** Words of a formula that are no functions, such as the names of cells. */
export const namesIn = (formula: string) =>
  (formulas.sequenceNodesBuilder(formula) ?? []).flatMap((part, at, parts) =>
    typeof part === 'object' && part.nodeType === sequenceNodeType.FUNCTION && parts[at + 1] !== '('
      ? [part.token]
      : []
  );

export function readFormula(typed: string, shown = typed): ICellData {
  const f = readTypedFormula(typed);
  // The library takes "5,10,20" for a name.
  const isUnclear = namesIn(f).some((name) => /^\d/.test(name));
  // Other programs call a file damaged for a formula that isn't one, such as "=====".
  const isFormula = typeof formulas.treeBuilder(f) === 'object' && !isUnclear;
  return isFormula ? { f, v: null } : { f: null, v: shown, t: CellValueType.STRING };
}

export function formatOf({ workbook, worksheet, row, col }: Place) {
  const pattern = workbook.getStyles().getStyleByCell(worksheet.getCellRaw(row, col))?.n?.pattern;
  return pattern === 'General' ? undefined : pattern;
}

/** What somebody wrote into a cell. The library must not read it once more: it makes 4152 of "4.15.2". */
export function readText(text: string, place: Place): ICellData & { pattern?: string } {
  const own = formatOf(place);
  const number = own === '@' ? undefined : readCellNumber(text, place.workbook.getDateSystem());
  if (!number) return { v: text, t: CellValueType.FORCE_STRING };
  const { value, pattern } = number;
  // Who writes 5 into a column of percentages means 5%.
  const v = own?.includes('%') && !unitOf(pattern) ? value / 100 : value;
  return {
    p: null,
    f: null,
    v,
    t: CellValueType.NUMBER,
    pattern: own && fits(pattern, own) ? own : pattern
  };
}

/** A cell keeps its format, unless what was typed would look like something else in it. */
const fits = (typed: string | undefined, own: string) =>
  !typed?.startsWith('[h]') && (!unitOf(typed) || unitOf(typed) === unitOf(own));

export const withFormat = (cell: Nullable<ICellData>, pattern: string): IStyleData => ({
  ...(typeof cell?.s === 'object' ? cell.s : undefined),
  n: { pattern }
});
