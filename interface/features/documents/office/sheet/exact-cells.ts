import type { ISheetClipboardService } from '@univerjs/preset-sheets-core';
import { CellValueType, numfmt, type ICellData, type Workbook } from '@univerjs/presets';

type Exact = Required<Pick<ICellData, 'v' | 't'>> & { pattern: string };
type TableReader = { _getMsoNumfmtForNode: (cell: Element) => string | undefined };

/** Stands in a pasted cell before its place in the list, until the library has read the table. */
const mark = '\uE000';

/**
 * In the clipboard, what a cell holds stands beside what it shows: 0.125 beside "13%". So it arrives in other workbooks
 * and windows, and so it comes from other programs. Answers what the text of a pasted cell stands for.
 */
export function useExactCells(clipboard: ISheetClipboardService, book: Workbook) {
  clipboard.addClipboardHook({
    id: 'exact-cells',
    onCopyCellStyle: (row, column) => {
      const cell = book.getActiveSheet().getCellRaw(row, column);
      if ((cell?.v ?? '') === '') return null;
      const pattern = book.getStyles().getStyleByCell(cell)?.n?.pattern ?? '';
      const format = cell!.t === CellValueType.BOOLEAN ? 'BOOLEAN' : pattern;
      return {
        ...(typeof cell!.v !== 'string' && { 'data-value': String(Number(cell!.v)) }),
        'data-format': format.replaceAll('&', '&amp;').replaceAll('"', '&quot;')
      };
    }
  });

  const found: Exact[] = [];
  const tables = (clipboard as unknown as { _htmlToUSM: TableReader })._htmlToUSM;
  const formatIn = tables._getMsoNumfmtForNode.bind(tables);
  tables._getMsoNumfmtForNode = (cell) => {
    const pattern = formatIn(cell);
    // An empty cell may hold a line break or a blank.
    if (!cell.textContent!.trim()) cell.replaceChildren();
    const texts = document.createTreeWalker(cell, NodeFilter.SHOW_TEXT);
    const text = texts.nextNode() as Text | null;
    // A cell that is a part of others is read twice.
    if (text?.data.startsWith(mark)) return undefined;
    const exact = text && !texts.nextNode() ? readExact(cell, pattern) : undefined;
    if (!exact) return pattern;
    text!.data = `${mark}${found.push(exact) - 1}`;
    return undefined;
  };
  return (text: string) => (text.startsWith(mark) ? found[Number(text.slice(mark.length))] : undefined);
}

function readExact(cell: Element, pattern: string | undefined): Exact | undefined {
  const value = cell.getAttribute('data-value') ?? cell.getAttribute('sdval')?.replace(',', '.');
  const code = cell.getAttribute('data-format') ?? readFormat(cell.getAttribute('sdnum'));
  if (value && /^(?:boolean|logisch)$/i.test(code ?? ''))
    return { v: Number(value), t: CellValueType.BOOLEAN, pattern: 'General' };
  const format = code && numfmt.isValidFormat(code) ? code : 'General';
  if (value) return { v: Number(value), t: CellValueType.NUMBER, pattern: format };
  // Numbers have a value there; what has none is a text, such as "1/2027".
  if (pattern === '@' || code !== undefined || cell.closest('table')?.querySelector('[sdval]'))
    return { v: cell.textContent!.trim(), t: CellValueType.FORCE_STRING, pattern: pattern ?? format };
}

const signs: Record<string, string> = { '.': ',', ',': '.' };
const germanDays: Record<string, string> = { T: 'd', J: 'y' };

/** Other programs write formats as people do in their country: "1031;0;#.##0,00" and "1031;0;TT.MM.JJJJ". */
function readFormat(written: string | null) {
  const code = written?.split(';').slice(2).join(';');
  const isTurned = /#\.##0|0,0/.test(code ?? '');
  const isNumber = /[0#]/.test(code ?? '');
  return code?.replace(/"[^"]*"|\[[^\]]*\]|AM\/PM|[.,A-Z]/g, (sign) => {
    if (sign.length > 1) return sign;
    return (isTurned ? signs[sign] : isNumber ? undefined : germanDays[sign]) ?? sign.toLowerCase();
  });
}
