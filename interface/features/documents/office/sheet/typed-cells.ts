import {
  AFTER_CELL_EDIT,
  BEFORE_CELL_EDIT,
  InterceptCellContentPriority,
  INTERCEPTOR_POINT,
  ISheetClipboardService,
  LexerTreeBuilder,
  SetRangeValuesMutation,
  SetRangeValuesUndoMutationFactory,
  sequenceNodeType,
  SheetInterceptorService,
  type IInsertTextCommandParams,
  type ISheetLocation
} from '@univerjs/preset-sheets-core';
import {
  CellValueType,
  DOCS_NORMAL_EDITOR_UNIT_ID_KEY,
  InterceptorEffectEnum,
  IUniverInstanceService,
  ThemeService,
  Tools,
  type DocumentDataModel,
  type ICellData,
  type Injector,
  type IStyleData,
  type Nullable,
  type Workbook
} from '@univerjs/presets';
import { valueOf } from '#documents/sheets/change-cells.ts';
import { decimalSign } from '#core/typed-number.ts';
import { readCellNumber, unitOf } from './cell-number.ts';
import { useExactCells } from './exact-cells.ts';
import './shown-formula.ts';
import './shown-numbers.ts';
import { readTypedFormula, showFormula, signInFormula } from './typed-formula.ts';

type Place = Omit<ISheetLocation, 'unitId' | 'subUnitId'>;

/** In cells, numbers are typed, pasted and shown as everywhere in the application, and formulas as in other programs. */
export function useTypedCells(injector: Injector, book: Workbook) {
  const interceptors = injector.get(SheetInterceptorService);
  const clipboard = injector.get(ISheetClipboardService);
  const formulas = injector.get(LexerTreeBuilder);
  const readFormula = (typed: string, shown = typed): ICellData => {
    const f = readTypedFormula(typed);
    // The library takes "5,10,20" for a name.
    const isUnclear = formulas
      .sequenceNodesBuilder(f)
      ?.some(
        (part) =>
          typeof part === 'object' && part.nodeType === sequenceNodeType.FUNCTION && /^\d/.test(part.token)
      );
    // Other programs call a file damaged for a formula that isn't one, such as "=====".
    const isFormula = typeof formulas.treeBuilder(f) === 'object' && !isUnclear;
    return isFormula ? { f, v: null } : { f: null, v: shown, t: CellValueType.STRING };
  };
  const editors = injector.get(IUniverInstanceService);
  /** From the cell's field: the library has shortened "2.50", and then takes the words behind it from the wrong places. */
  const typedFormula = () => {
    const editor = editors.getUnit<DocumentDataModel>(DOCS_NORMAL_EDITOR_UNIT_ID_KEY);
    const typed = editor!.getBody()!.dataStream.replace(/\r\n$/, '');
    const parts = formulas.sequenceNodesBuilder(typed) ?? [typed.slice('='.length)];
    const formula = parts.map((part) => (typeof part === 'string' ? part : nameAsInFiles(part))).join('');
    return `=${formula}${')'.repeat(formulas.checkIfAddBracket(`=${formula}`))}`;
  };
  const write = (value: unknown) => String(value).replace('.', decimalSign());
  const formatOf = ({ workbook, worksheet, row, col }: Place) => {
    const pattern = workbook.getStyles().getStyleByCell(worksheet.getCellRaw(row, col))?.n?.pattern;
    return pattern === 'General' ? undefined : pattern;
  };
  /** What somebody wrote into a cell. The library must not read it once more: it makes 4152 of "4.15.2". */
  const readText = (text: string, place: Place): ICellData & { pattern?: string } => {
    const own = formatOf(place);
    const number = own === '@' ? undefined : readCellNumber(text, book.getDateSystem());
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
  };

  const usualColor = injector.get(ThemeService).getColorFromTheme('gray.900');
  interceptors.writeCellInterceptor.intercept(AFTER_CELL_EDIT, {
    // Before the library.
    priority: 1,
    handler: (typed: Nullable<ICellData>, place: ISheetLocation, next) => {
      const cell = withoutColor(typed, usualColor);
      if (cell?.f) {
        const formula = typedFormula();
        return next({ ...cell, ...readFormula(formula, showFormula(formula)) });
      }
      const text = String(valueOf(cell ?? undefined));
      // Only cells that hold texts have a kind before they are read.
      if (!/\d/.test(text) || cell?.t) return next(cell);
      const { pattern, ...read } = readText(text, place);
      // Words in it may be bold, or stand on lines of their own.
      if (cell?.p && read.t !== CellValueType.NUMBER) return cell;
      const isNew = pattern && pattern !== formatOf(place);
      return { ...cell, ...read, ...(isNew && { s: withFormat(cell, pattern) }) };
    }
  });
  interceptors.writeCellInterceptor.intercept(BEFORE_CELL_EDIT, {
    // Behind the library, which puts a point into what stands in the field.
    priority: -0.5,
    handler: (cell: Nullable<ICellData>, _place: ISheetLocation, next) => {
      // A text that begins like a formula stays one.
      if (!cell?.f && !cell?.si && String(cell?.v).startsWith('='))
        return next({ ...cell, v: `'${cell!.v}` });
      const isFraction = cell?.t === CellValueType.NUMBER && /^-?\d*\.\d+%?$/.test(String(cell.v));
      return next(isFraction ? { ...cell, v: write(cell.v) } : cell);
    }
  });
  interceptors.intercept(INTERCEPTOR_POINT.CELL_CONTENT, {
    displayOnly: true,
    effect: InterceptorEffectEnum.Value,
    // Before the library, which would write a phone as the day or the amount that its cell is formatted for.
    priority: InterceptCellContentPriority.NUMFMT + 1,
    handler: (cell, _place, next) =>
      next(cell?.t === CellValueType.STRING ? { ...cell, t: CellValueType.FORCE_STRING } : cell)
  });
  interceptors.intercept(INTERCEPTOR_POINT.CELL_CONTENT, {
    displayOnly: true,
    effect: InterceptorEffectEnum.Value,
    // Behind the library, which leaves numbers without a format as they are.
    priority: InterceptCellContentPriority.NUMFMT - 1,
    handler: (cell, _place, next) => {
      const isFraction = cell?.t === CellValueType.NUMBER && typeof cell.v === 'number' && cell.v % 1 !== 0;
      return next(isFraction ? { ...cell, v: write(cell.v) } : cell);
    }
  });

  const exactIn = useExactCells(clipboard, book);
  clipboard.addClipboardHook({
    id: 'pasted-cells',
    // Before the library reads what comes from other programs.
    priority: -1,
    // A search or an address leads also into rows that a filter hides. The library finds no place there.
    onBeforePaste: ({ range }) => Number.isInteger(range.rows[0]),
    onPasteCells: (source, { subUnitId, range }, cells) => {
      const worksheet = book.getSheetBySheetId(subUnitId)!;
      // Of another workbook that is open here, the library knows the formulas, but all else only as it was shown.
      const isFromHere = source && 'copyId' in source && source.copyId;
      if (!isFromHere) {
        cells.forValue((row, column, cell) => {
          const exact = exactIn(String(valueOf(cell)));
          if (exact) {
            const { pattern, v, t } = exact;
            // The library makes a formula of every value that begins so.
            const kept = String(v).startsWith('=') ? ` ${v}` : v;
            // The sheets that a formula names stay behind in the other workbook.
            const f = cell.f?.includes('!') ? null : cell.f;
            return void Object.assign(cell, { v: kept, t, f, p: null, s: withFormat(cell, pattern) });
          }
          if (source && cell.f) return;
          const text = String(cell.f ?? valueOf(cell));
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

/** "sum(a1)" is written as "SUM(A1)"; sheets keep their names. */
const nameAsInFiles = ({ token, nodeType }: { token: string; nodeType: sequenceNodeType }) =>
  nodeType === sequenceNodeType.FUNCTION ||
  nodeType === sequenceNodeType.REFERENCE ||
  /^(?:true|false)$/i.test(token)
    ? token.replace(/[^!]*$/, (name) => name.toUpperCase())
    : token;

/** A cell keeps its format, unless what was typed would look like something else in it. */
const fits = (typed: string | undefined, own: string) =>
  !typed?.startsWith('[h]') && (!unitOf(typed) || unitOf(typed) === unitOf(own));

/** Of a key that was pressed in a formula, before the editor writes its sign. */
export function writeAsInFiles(injector: Injector, { unitId, range, body }: IInsertTextCommandParams) {
  const editor = injector.get(IUniverInstanceService).getUnit<DocumentDataModel>(unitId);
  const before = editor?.getBody()?.dataStream.slice(0, range.startOffset) ?? '';
  body.dataStream = signInFormula(before, body.dataStream);
}

/** The library loses a cell with one of these words, unless it begins with an apostrophe. */
export function keepWords(injector: Injector) {
  const editor = injector
    .get(IUniverInstanceService)
    .getUnit<DocumentDataModel>(DOCS_NORMAL_EDITOR_UNIT_ID_KEY);
  const body = editor?.getBody();
  if (body && /^(?:constructor|__proto__)\r\n$/i.test(body.dataStream))
    body.dataStream = `'${body.dataStream}`;
}

/** The library gives typed letters the colour of its own texts. */
function withoutColor(cell: Nullable<ICellData>, color: string): Nullable<ICellData> {
  if (typeof cell?.s !== 'object' || cell.s?.cl?.rgb !== color) return cell;
  const { cl: _color, ...style } = cell.s;
  const { s: _style, ...rest } = cell;
  return Object.keys(style).length ? { ...rest, s: style } : rest;
}

const withFormat = (cell: Nullable<ICellData>, pattern: string): IStyleData => ({
  ...(typeof cell?.s === 'object' ? cell.s : undefined),
  n: { pattern }
});
