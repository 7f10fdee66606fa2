import type { ICellData, IWorksheetData } from '@univerjs/presets';
import { cellAddress, cellPlace } from './references.ts';
import { withPrefixes } from './function-names.ts';
import { arrayFormula, cellKinds, fillsMany } from './read-workbook.ts';
import { piecesOf, writePieces } from './rich-text.ts';
import {
  attributeOf,
  editCells,
  editRows,
  encodeText,
  encodeXml,
  formulaPattern,
  withAttribute
} from './sheet-xml.ts';
import { withOwnFormulas } from './shift-sheet.ts';

type Sheet = Partial<IWorksheetData>;
type StyleNumber = (style: ICellData['s'], before: number) => number;
type Change = { now: ICellData | undefined; was: ICellData | undefined };

/** Rewrites the cells of a sheet that differ from what the editor got. */
export function changeCells(xml: string, was: Sheet, now: Sheet, styleNumber: StyleNumber): string {
  const changes = findChanges(was, now);
  if (!changes.size) return xml;
  const plain = withoutTouchedArrays(withOwnFormulas(xml), changes).replace(/<dimension\b[^>]*\/>/, '');
  return editRows(plain, changes.keys(), (row, attributes, before) => [
    withAttribute(attributes, 'spans', undefined),
    editCells(before, (cells) => {
      for (const [column, cell] of changes.get(row) ?? []) {
        const written = writeCell(cellAddress(row, column), cell, cells.get(column), styleNumber);
        if (written) cells.set(column, written);
        else cells.delete(column);
      }
    })
  ]);
}

function findChanges(was: Sheet, now: Sheet) {
  const changes = new Map<number, Map<number, Change>>();
  const keysOf = (...records: (object | undefined)[]) =>
    new Set(records.flatMap((record) => Object.keys(record ?? {})).map(Number));
  for (const row of keysOf(was.cellData, now.cellData)) {
    const [before, after] = [was.cellData?.[row], now.cellData?.[row]];
    for (const column of keysOf(before, after)) {
      const change = { was: before?.[column], now: after?.[column] };
      if (isSameContent(change) && isSameStyle(change)) continue;
      const inRow = changes.get(row) ?? new Map<number, Change>();
      changes.set(row, inRow.set(column, change));
    }
  }
  return changes;
}

/** Rich text of the editor is a document of its own. */
export function valueOf(cell: ICellData | undefined) {
  const rich = cell?.p?.body?.dataStream;
  return rich === undefined ? (cell?.v ?? '') : rich.replace(/\r\n$/, '').replaceAll(/\r\n?/g, '\n');
}

const isSameStyle = ({ was, now }: Change) =>
  JSON.stringify(was?.s ?? null) === JSON.stringify(now?.s ?? null);
const isSameFormula = ({ was, now }: Change) => (was?.f ?? '') === (now?.f ?? '');

/** What a cell holds without a formula. "2027" can be a text, and 1 mean true. */
function kindOf(cell: ICellData | undefined) {
  const value = valueOf(cell);
  if (value === '') return;
  if (cell?.t === cellKinds.boolean) return cellKinds.boolean;
  const isNumber =
    typeof value === 'number' ||
    // The library finds a number in a text that is bold in part, such as "007".
    (!cell?.p && cell?.t === cellKinds.number && Number.isFinite(Number(value)));
  return isNumber ? cellKinds.number : cellKinds.text;
}

function isSameContent(change: Change) {
  const [before, after] = [valueOf(change.was), valueOf(change.now)];
  if (!isSameFormula(change)) return false;
  if (JSON.stringify(piecesOf(change.was)) !== JSON.stringify(piecesOf(change.now))) return false;
  // A pivot table isn't calculated here, so what a cell takes from it stays.
  const isFromPivot = /^=GETPIVOTDATA\([^()]*\)$/i.test(change.now?.f ?? '');
  if (isFromPivot) return true;
  if (String(before) === String(after))
    return Boolean(change.now?.f) || kindOf(change.was) === kindOf(change.now);
  // Programs differ in the last figures of a result.
  const [one, other] = [Number(before), Number(after)];
  return Boolean(change.was?.f) && before !== '' && Math.abs(one - other) <= Math.abs(one) * 1e-12;
}

function writeCell(address: string, change: Change, old: string | undefined, styleNumber: StyleNumber) {
  const { now } = change;
  const [tag = '', attributes = ` r="${address}"`, end = ''] = /^<c\b([^>]*?)\s*(\/?>)/.exec(old ?? '') ?? [];
  const before = Number(attributeOf(attributes, 's') ?? 0);
  const style = isSameStyle(change) ? before : styleNumber(now?.s, before);
  const styled = `<c${withAttribute(attributes, 's', style ? String(style) : undefined)}`;
  if (old && isSameContent(change)) return styled + end + old.slice(tag.length);

  const value = valueOf(now);
  // A formula that only has a new result keeps what else the file says of it.
  const isOwn = isSameFormula(change) && isArray(change.was) === isArray(now);
  const own = now?.f && isOwn ? formulaPattern.exec(old ?? '')?.[0] : undefined;
  const untyped = withAttribute(styled, 't', undefined);
  const head = own ? untyped : withAttribute(untyped, 'cm', undefined);
  if (now?.f) {
    const array = isArray(now) ? ` t="array" ref="${address}"` : '';
    const text = encodeXml(withPrefixes(now.f.replace(/^=/, '')));
    const result = now.t === cellKinds.boolean && value !== '' ? Boolean(value) : value;
    return writeFormula(head, own ?? `<f${array}>${text}</f>`, result);
  }
  if (value === '') return style ? `${head}/>` : '';
  const kind = kindOf(now);
  if (kind === cellKinds.boolean) return `${head} t="b"><v>${Number(Boolean(value))}</v></c>`;
  if (kind === cellKinds.number) return `${head}><v>${value}</v></c>`;
  const pieces = piecesOf(now);
  if (pieces) return `${head} t="inlineStr"><is>${writePieces(pieces)}</is></c>`;
  return `${head} t="inlineStr"><is><t xml:space="preserve">${encodeText(String(value))}</t></is></c>`;
}

/** Programs calculate with each cell of a range only where the file asks for it; these functions do so anyway. */
const isArray = (cell: ICellData | undefined) =>
  cell?.ft === arrayFormula && !/^=(?:SUMPRODUCT|LOOKUP)\(/i.test(cell.f ?? '');

function writeFormula(head: string, text: string, value: string | number | boolean) {
  // The editor doesn't know every function. Without a result the next program calculates it.
  const isUnknown = value === '' || /^#[A-Z/0!?]+/.test(String(value));
  if (isUnknown) return `${head}>${text}</c>`;
  if (typeof value === 'boolean') return `${head} t="b">${text}<v>${Number(value)}</v></c>`;
  return `${head}${typeof value === 'string' ? ' t="str"' : ''}>${text}<v>${encodeXml(String(value))}</v></c>`;
}

/** Where the user overwrites one of the cells that a formula fills, the others keep their results. */
function withoutTouchedArrays(xml: string, changes: Map<number, Map<number, Change>>) {
  return xml.replace(/<f\b[^>]*\bt="array"[^>]*(?:\/>|>[\s\S]*?<\/f>)/g, (formula) => {
    if (!fillsMany(formula)) return formula;
    const [first = 'A1', last = first] = (attributeOf(formula, 'ref') ?? 'A1').split(':');
    const [start, end] = [cellPlace(first), cellPlace(last)];
    const isTouched = [...changes].some(
      ([row, columns]) =>
        row >= start.row &&
        row <= end.row &&
        [...columns].some(
          ([column, change]) => column >= start.column && column <= end.column && !isSameContent(change)
        )
    );
    return isTouched ? '' : formula;
  });
}
