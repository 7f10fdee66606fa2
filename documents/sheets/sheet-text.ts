import type { IWorkbookData } from '@univerjs/presets';
import { fromBase64, toBase64 } from '../base64.ts';
import type { Move, Shift } from './references.ts';
import { readWorkbook } from './read-workbook.ts';
import { writeWorkbook } from './write-workbook.ts';

/**
 * The text in which workbooks travel between converter and editor. The workbook stands first, so that a long text can
 * be checked by its beginning. The original file goes along, since the editor doesn't know all that is in it.
 */
export type SheetText = { Workbook: IWorkbookData; Package: string; Shifts: (Shift | Move)[] };

export class InvalidSheetText extends Error {}

export function toSheetText(xlsx: Uint8Array): string {
  const text: SheetText = { Workbook: readWorkbook(xlsx), Package: toBase64(xlsx), Shifts: [] };
  return JSON.stringify(text);
}

/** The edited workbook as a file. */
export function fromSheetText(text: string): Uint8Array {
  let parsed: Partial<SheetText>;
  let original: Uint8Array;
  try {
    parsed = JSON.parse(text) as Partial<SheetText>;
    original = fromBase64(parsed.Package!);
  } catch {
    throw new InvalidSheetText('This is no text of the sheet editor');
  }
  if (!parsed.Workbook?.sheets) throw new InvalidSheetText('The text holds no workbook');
  return writeWorkbook(original, parsed.Workbook, parsed.Shifts ?? []);
}
