import { RANGE_TYPE, UndoCommandId, type IRange } from '@univerjs/presets';
import type { Move, Shift } from '#documents/sheets/references.ts';

const kinds: Record<string, [axis: Shift['axis'], sign: 1 | -1]> = {
  'sheet.mutation.insert-row': ['row', 1],
  'sheet.mutation.remove-rows': ['row', -1],
  'sheet.mutation.insert-col': ['column', 1],
  'sheet.mutation.remove-col': ['column', -1]
};

const removals: Record<string, RANGE_TYPE> = {
  'sheet.command.remove-row-by-range': RANGE_TYPE.ROW,
  'sheet.command.remove-col-by-range': RANGE_TYPE.COLUMN
};

/** Only so do formulas such as SUM(D:D) follow, too: the library would leave them at the column that comes after. */
export function removeWhole(command: string, params: unknown) {
  const rangeType = removals[command];
  if (rangeType) Object.assign((params as Params).range, { rangeType });
}

/** All that the library tells of such commands; `trigger` is the one that the user gave. */
type Params = { subUnitId: string; range: IRange; trigger?: string };
type MoveParams = {
  from: { subUnitId: string };
  fromRange: IRange;
  to: { subUnitId: string };
  toRange: IRange;
};

/**
 * Notes rows and columns that came or went, and cells that moved: what lies in the file beside the cells has to follow
 * them. What is undone never was, or the notes and rules of a removed row would be gone though the row is back.
 */
export function noteShift(shifts: (Shift | Move)[], command: string, params: unknown) {
  const shift = shiftOf(command, params);
  if (!shift) return;
  if ((params as Params).trigger === UndoCommandId) shifts.pop();
  else shifts.push(shift);
}

function shiftOf(command: string, params: unknown): Shift | Move | undefined {
  if (command === 'sheet.mutation.move-range') {
    const { from, fromRange, to, toRange } = params as MoveParams;
    const target = { sheetId: to.subUnitId, row: toRange.startRow, column: toRange.startColumn };
    return { sheetId: from.subUnitId, range: fromRange, target };
  }
  const [axis, sign] = kinds[command] ?? [];
  if (!axis || !sign) return;
  const { subUnitId, range } = params as Params;
  const [at, end] = axis === 'row' ? [range.startRow, range.endRow] : [range.startColumn, range.endColumn];
  return { sheetId: subUnitId, axis, at, count: sign * (end - at + 1) };
}
