import {
  ISheetClipboardService,
  SetRangeValuesMutation,
  SetRangeValuesUndoMutationFactory,
  type IDiscreteRange
} from '@univerjs/preset-sheets-core';
import {
  CellValueType,
  numfmt,
  Tools,
  type ICellData,
  type Injector,
  type Workbook
} from '@univerjs/presets';
import { valueOf } from '#documents/sheets/change-cells.ts';
import { cellPlace, changeReferences } from '#documents/sheets/references.ts';
import { formatOf, namesIn, readFormula, readText, withFormat } from './cell-entry.ts';

/** What is pasted is read as if somebody had typed it, unless the clipboard says exactly what the cells hold. */
export function usePastedCells(injector: Injector, book: Workbook) {
  const clipboard = injector.get(ISheetClipboardService);
  const exactIn = useExactCells(clipboard, book);
  clipboard.addClipboardHook({
    id: 'pasted-cells',
    // Before the library reads what comes from other programs.
    priority: -1,
    // A search or an address leads also into rows that a filter hides. The library finds no place there.
    onBeforePaste: ({ range }) => Number.isInteger(range.rows[0]),
    onPasteCells: (source, { subUnitId, range }, cells, { copyId }) => {
      const worksheet = book.getSheetBySheetId(subUnitId)!;
      // It has one where it was copied in this workbook. Of others the library knows the formulas, but all else only as
      // it was shown.
      if (!copyId) {
        cells.forValue((row, column, cell) => {
          const exact = exactIn(String(valueOf(cell)));
          // Without an exact value, such a formula showed nothing.
          if (source && cell.f && !isWhole(cell.f, source.range)) Object.assign(cell, { f: null, v: null });
          if (exact) {
            const { pattern, v, t } = exact;
            // The library makes a formula of every value that begins so.
            const kept = String(v).startsWith('=') ? ` ${v}` : v;
            return void Object.assign(cell, { v: kept, t, p: null, s: withFormat(cell, pattern) });
          }
          if (source && cell.f) return;
          const text = String(cell.f ?? valueOf(cell));
          // To formulas, an empty text would be one that isn't a number.
          if (!text) return void Object.assign(cell, { v: null, t: null });
          if (text.startsWith('=')) {
            const { f, v } = readFormula(text);
            return void Object.assign(cell, { v: f ?? ` ${v}` });
          }
          // Where the other program says how it shows a number, the library has read it by that.
          if (!/\d/.test(text) || (typeof cell.s === 'object' && cell.s?.n?.pattern)) return;
          const place = { workbook: book, worksheet, row: range.rows[row]!, col: range.cols[column]! };
          const { pattern = formatOf(place) ?? 'General', ...read } = readText(text, place);
          // With a format it is taken as it is, also where tags stood around it, as in Word and on web pages.
          Object.assign(cell, read, { s: withFormat(cell, pattern) });
        });
      }
      return { redos: [], undos: [] };
    }
  });
  clipboard.addClipboardHook({
    id: 'pasted-text',
    // Behind the library, which has a way of its own for a single text.
    priority: 1,
    onPastePlainText: ({ unitId, subUnitId, range }, text) => {
      const [row, col] = [range.rows[0]!, range.cols[0]!];
      const worksheet = book.getSheetBySheetId(subUnitId)!;
      const place = { workbook: book, worksheet, row, col };
      const isFormula = formatOf(place) !== '@' && /^=.+$/.test(text);
      const isNumber = /^[^\n\r]*\d[^\n\r]*$/.test(text) && !Tools.isLegalUrl(text);
      if (!isFormula && !isNumber) return { redos: [], undos: [] };
      const { pattern = formatOf(place), ...read } = isFormula
        ? { ...readFormula(text), pattern: undefined }
        : readText(text, place);
      const cell = { p: null, f: null, ...read, s: { n: pattern ? { pattern } : null } };
      const params = { unitId, subUnitId, cellValue: { [row]: { [col]: cell } } };
      const undo = SetRangeValuesUndoMutationFactory(injector, params);
      return {
        redos: [{ id: SetRangeValuesMutation.id, params }],
        undos: [{ id: SetRangeValuesMutation.id, params: undo }]
      };
    }
  });
}

/** Whether all that a formula names was copied with it. The rest stays behind in the other workbook. */
function isWhole(formula: string, { rows, cols }: IDiscreteRange) {
  let isThere = namesIn(formula).every((name) => /^(?:true|false)$/i.test(name));
  changeReferences(formula, (cells, sheet) => {
    const ends = cells.replaceAll('$', '').split(':');
    const isCopied = (end: string) => {
      const { row, column } = cellPlace(end);
      return /[A-Z]\d/.test(end) && rows.includes(row) && cols.includes(column);
    };
    isThere &&= !sheet && ends.every(isCopied);
    return cells;
  });
  return isThere;
}

type Exact = Required<Pick<ICellData, 'v' | 't'>> & { pattern: string };
type TableReader = { _getMsoNumfmtForNode: (cell: Element) => string | undefined };

/** Stands in a pasted cell before its place in the list, until the library has read the table. */
const mark = '\uE000';

/**
 * In the clipboard, what a cell holds stands beside what it shows: 0.125 beside "13%". So it arrives in other workbooks
 * and windows, and so it comes from other programs. Answers what the text of a pasted cell stands for.
 */
function useExactCells(clipboard: ISheetClipboardService, book: Workbook) {
  clipboard.addClipboardHook({
    id: 'exact-cells',
    // Before the library, which writes the formula of a cell that shows nothing.
    priority: -1,
    onCopyCellContent: (row, column) =>
      valueOf(book.getActiveSheet().getCellRaw(row, column) ?? undefined) === '' ? '<br>' : '',
    onCopyCellStyle: (row, column) => {
      const cell = book.getActiveSheet().getCellRaw(row, column);
      const value = valueOf(cell ?? undefined);
      if (value === '') return null;
      const pattern = book.getStyles().getStyleByCell(cell)?.n?.pattern ?? '';
      const format = cell!.t === CellValueType.BOOLEAN ? 'BOOLEAN' : pattern;
      const isText = typeof value === 'string';
      return {
        ...(!isText && { 'data-value': String(Number(value)) }),
        'data-format': format.replaceAll('&', '&amp;').replaceAll('"', '&quot;'),
        // So that other programs take neither a phone for a number nor an amount for a text. Days they would show as numbers.
        ...(isText
          ? { sdnum: '1033;0;@' }
          : !numfmt.isDateFormat(pattern) && { sdval: String(Number(value)), sdnum: '1033;' })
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
