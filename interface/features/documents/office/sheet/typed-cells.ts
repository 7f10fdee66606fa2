import {
  AFTER_CELL_EDIT,
  BEFORE_CELL_EDIT,
  InterceptCellContentPriority,
  INTERCEPTOR_POINT,
  LexerTreeBuilder,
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
  type DocumentDataModel,
  type ICellData,
  type Injector,
  type Nullable
} from '@univerjs/presets';
import { valueOf } from '#documents/sheets/change-cells.ts';
import { piecesOf } from '#documents/sheets/rich-text.ts';
import { decimalSign } from '#core/typed-number.ts';
import { formatOf, readFormula, readText, withFormat } from './cell-entry.ts';
import './shown-formula.ts';
import './shown-numbers.ts';
import { showFormula, signInFormula } from './typed-formula.ts';

/** In cells, numbers are typed and shown as everywhere in the application, and formulas as in other programs. */
export function useTypedCells(injector: Injector) {
  const interceptors = injector.get(SheetInterceptorService);
  const formulas = injector.get(LexerTreeBuilder);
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

  const usualColor = injector.get(ThemeService).getColorFromTheme('gray.900');
  interceptors.writeCellInterceptor.intercept(AFTER_CELL_EDIT, {
    // Before the library.
    priority: 1,
    handler: (typed: Nullable<ICellData>, place: ISheetLocation, next) => {
      const cell = withoutUsualLook(withoutColor(typed, usualColor));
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
    handler: (cell: Nullable<ICellData>, { worksheet, row, col }: ISheetLocation, next) => {
      // A text that begins like a formula stays one, and one that begins with an apostrophe keeps it.
      if (!cell?.f && !cell?.si && /^[=']/.test(String(cell?.v)))
        return next({ ...cell, v: `'${cell!.v}`, t: CellValueType.STRING });
      // The library writes an apostrophe before what has to be shown as a text.
      if (worksheet.getCellRaw(row, col)?.t === CellValueType.STRING)
        return next({ ...cell, t: CellValueType.STRING });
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
}

/** "sum(a1)" is written as "SUM(A1)"; sheets keep their names. */
const nameAsInFiles = ({ token, nodeType }: { token: string; nodeType: sequenceNodeType }) =>
  nodeType === sequenceNodeType.FUNCTION ||
  nodeType === sequenceNodeType.REFERENCE ||
  /^(?:true|false)$/i.test(token)
    ? token.replace(/[^!]*$/, (name) => name.toUpperCase())
    : token;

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

/** At each typed letter it notes the usual font and colour, as if words in the cell looked different from each other. */
function withoutUsualLook(cell: Nullable<ICellData>): Nullable<ICellData> {
  const text = cell?.p && String(valueOf(cell));
  const [first, second] = cell?.p?.body?.textRuns ?? [];
  // The key that begins a text writes its letter without the look of the cell.
  if (first && second && !first.ts?.ff) first.ts = second.ts;
  if (!text || text.includes('\n') || piecesOf(cell)) return cell;
  // Who makes all words bold means the cell.
  const { bl, it, ul, st } = first?.ts ?? {};
  const look = Object.entries({ bl, it, ul, st }).filter(([, mark]) => mark !== undefined);
  const style = typeof cell.s === 'object' ? cell.s : undefined;
  return {
    ...cell,
    p: null,
    v: text,
    ...(look.length > 0 && { s: { ...style, ...Object.fromEntries(look) } })
  };
}
