import {
  AFTER_CELL_EDIT,
  BEFORE_CELL_EDIT,
  InterceptCellContentPriority,
  INTERCEPTOR_POINT,
  ISheetClipboardService,
  LexerTreeBuilder,
  SetRangeValuesMutation,
  SetRangeValuesUndoMutationFactory,
  SheetInterceptorService,
  type IInsertTextCommandParams,
  type ISheetLocation
} from '@univerjs/preset-sheets-core';
import {
  CellValueType,
  InterceptorEffectEnum,
  IUniverInstanceService,
  ThemeService,
  type DocumentDataModel,
  type ICellData,
  type Injector,
  type IStyleData,
  type Nullable,
  type Workbook
} from '@univerjs/presets';
import { valueOf } from '#documents/sheets/change-cells.ts';
import { formatNumber } from '#core/format.ts';
import { readCellNumber } from './cell-number.ts';
import { readTypedFormula, signInFormula } from './typed-formula.ts';

const numeric = { p: null, f: null, t: CellValueType.NUMBER };

/** In cells, numbers are typed, pasted and shown as everywhere in the application, and formulas as in other programs. */
export function useTypedCells(injector: Injector, book: Workbook) {
  const interceptors = injector.get(SheetInterceptorService);
  const clipboard = injector.get(ISheetClipboardService);
  const formulas = injector.get(LexerTreeBuilder);
  const readNumber = (text: string) => readCellNumber(text, book.getDateSystem());
  const readFormula = (typed: string): ICellData => {
    const f = readTypedFormula(typed);
    // Other programs call a file damaged for a formula that isn't one, such as "=====".
    const isFormula = typeof formulas.treeBuilder(f) === 'object';
    return isFormula ? { f, v: null } : { f: null, v: f, t: CellValueType.STRING };
  };
  const decimalSign = formatNumber(0.5).charAt(1);
  const write = (value: unknown) => String(value).replace('.', decimalSign);
  const formatOf = ({ workbook, worksheet, row, col }: Omit<ISheetLocation, 'unitId' | 'subUnitId'>) =>
    workbook.getStyles().getStyleByCell(worksheet.getCellRaw(row, col))?.n;

  const usualColor = injector.get(ThemeService).getColorFromTheme('gray.900');
  interceptors.writeCellInterceptor.intercept(AFTER_CELL_EDIT, {
    // Before the library, which takes each point for a mark between thousands.
    priority: 1,
    handler: (typed: Nullable<ICellData>, place: ISheetLocation, next) => {
      const cell = withoutColor(typed, usualColor);
      if (cell?.f) return next({ ...cell, ...readFormula(cell.f) });
      // Only cells that hold texts have a kind before they are read.
      const number = cell?.t ? undefined : readNumber(String(valueOf(cell ?? undefined)));
      if (!number) return next(cell);
      const pattern = formatOf(place) ? undefined : number.pattern;
      return { ...cell, ...numeric, v: number.value, ...(pattern && { s: withFormat(cell, pattern) }) };
    }
  });
  interceptors.writeCellInterceptor.intercept(BEFORE_CELL_EDIT, {
    // Behind the library, which puts a point into what stands in the field.
    priority: -0.5,
    handler: (cell: Nullable<ICellData>, _place: ISheetLocation, next) => {
      const isFraction = cell?.t === CellValueType.NUMBER && /^-?\d*\.\d+%?$/.test(String(cell.v));
      return next(isFraction ? { ...cell, v: write(cell.v) } : cell);
    }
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

  clipboard.addClipboardHook({
    id: 'pasted-cells',
    // Before the library reads what comes from other programs.
    priority: -1,
    onPasteCells: (source, _target, cells) => {
      if (!source) {
        cells.forValue((_row, _column, cell) => {
          const text = String(cell.f ?? valueOf(cell));
          if (text.startsWith('=')) {
            // The library makes a formula of every value that begins so.
            const { f, v } = readFormula(text);
            return void Object.assign(cell, { v: f ?? ` ${v}` });
          }
          const number = readNumber(text);
          if (!number) return;
          const { value, pattern } = number;
          // Only with a format it is taken as it is; else the library reads it once more.
          Object.assign(
            cell,
            pattern ? { ...numeric, v: value, s: withFormat(cell, pattern) } : { v: write(value) }
          );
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
      const format = formatOf({ workbook: book, worksheet, row, col });
      const number = format?.pattern === '@' ? undefined : readNumber(text);
      const isFormula = format?.pattern !== '@' && /^=.+$/.test(text);
      if (!number && !isFormula) return { redos: [], undos: [] };
      const n = format ?? (number?.pattern ? { pattern: number.pattern } : null);
      const cell = number ? { ...numeric, v: number.value, s: { n } } : readFormula(text);
      const params = { unitId, subUnitId, cellValue: { [row]: { [col]: cell } } };
      const undo = SetRangeValuesUndoMutationFactory(injector, params);
      return {
        redos: [{ id: SetRangeValuesMutation.id, params }],
        undos: [{ id: SetRangeValuesMutation.id, params: undo }]
      };
    }
  });
}

/** Of a key that was pressed in a formula, before the editor writes its sign. */
export function writeAsInFiles(injector: Injector, { unitId, range, body }: IInsertTextCommandParams) {
  const editor = injector.get(IUniverInstanceService).getUnit<DocumentDataModel>(unitId);
  const before = editor?.getBody()?.dataStream.slice(0, range.startOffset) ?? '';
  body.dataStream = signInFormula(before, body.dataStream);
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
