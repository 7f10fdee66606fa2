import type { IRange } from '@univerjs/presets';
import type { Shift } from '#documents/sheets/references.ts';

const kinds: Record<string, [axis: Shift['axis'], sign: 1 | -1]> = {
  'sheet.mutation.insert-row': ['row', 1],
  'sheet.mutation.remove-rows': ['row', -1],
  'sheet.mutation.insert-col': ['column', 1],
  'sheet.mutation.remove-col': ['column', -1]
};

/** Rows and columns that came or went, also by undoing: what lies in the file beside the cells has to follow them. */
export function shiftOf(command: string, params: unknown): Shift | undefined {
  const [axis, sign] = kinds[command] ?? [];
  if (!axis || !sign) return;
  const { subUnitId, range } = params as { subUnitId: string; range: IRange };
  const [at, end] = axis === 'row' ? [range.startRow, range.endRow] : [range.startColumn, range.endColumn];
  return { sheetId: subUnitId, axis, at, count: sign * (end - at + 1) };
}
