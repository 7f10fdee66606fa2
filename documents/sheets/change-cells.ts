import type { ICellData, IWorksheetData } from '@univerjs/presets';
import { cellAddress, cellPlace } from './references.ts';
import { cellKinds } from './read-workbook.ts';
import { attributeOf, cellPattern, encodeXml, rowPattern, withAttribute } from './sheet-xml.ts';
import { withOwnFormulas } from './shift-sheet.ts';

type Sheet = Partial<IWorksheetData>;
type StyleNumber = (style: ICellData['s'], before: number) => number;
type Change = { now: ICellData | undefined; was: ICellData | undefined };

/** Rewrites the cells of a sheet that differ from what the editor got. */
export function changeCells(xml: string, was: Sheet, now: Sheet, styleNumber: StyleNumber): string {
  const changes = findChanges(was, now);
  if (!changes.size) return xml;
  const plain = withoutTouchedArrays(withOwnFormulas(xml), changes).replace(
    /<sheetData\s*\/>/,
    '<sheetData></sheetData>'
  );

  const change = (row: number, attributes: string, body: string) => {
    const cells = new Map(
      Array.from(body.matchAll(cellPattern), ([cell, cellAttributes = '']) => [
        cellPlace(attributeOf(cellAttributes, 'r') ?? 'A1').column,
        cell
      ])
    );
    for (const [column, cell] of changes.get(row) ?? []) {
      const written = writeCell(cellAddress(row, column), cell, cells.get(column), styleNumber);
      if (written) cells.set(column, written);
      else cells.delete(column);
    }
    const inOrder = [...cells].sort(([one], [other]) => one - other).map(([, cell]) => cell);
    return `<row${withAttribute(attributes, 'spans', undefined)}>${inOrder.join('')}</row>`;
  };

  return plain
    .replace(/(<sheetData>)([\s\S]*)(<\/sheetData>)/, (_data, start: string, body: string, end: string) => {
      const rows = new Map<number, string>();
      for (const [row, attributes = '', cells = ''] of body.matchAll(rowPattern)) {
        const index = Number(attributeOf(attributes, 'r')) - 1;
        rows.set(index, changes.has(index) ? change(index, attributes, cells) : row);
      }
      for (const index of changes.keys()) {
        if (!rows.has(index)) rows.set(index, change(index, ` r="${index + 1}"`, ''));
      }
      const inOrder = [...rows].sort(([one], [other]) => one - other).map(([, row]) => row);
      return start + inOrder.join('') + end;
    })
    .replace(/<dimension\b[^>]*\/>/, '');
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
  return rich === undefined ? (cell?.v ?? '') : rich.replace(/\r\n$/, '').replaceAll('\r', '\n');
}

const isSameStyle = ({ was, now }: Change) =>
  JSON.stringify(was?.s ?? null) === JSON.stringify(now?.s ?? null);
const isSameFormula = ({ was, now }: Change) => (was?.f ?? '') === (now?.f ?? '');

function isSameContent(change: Change) {
  const [before, after] = [valueOf(change.was), valueOf(change.now)];
  if (!isSameFormula(change)) return false;
  if (String(before) === String(after)) return true;
  // Programs differ in the last figures of a result.
  const [one, other] = [Number(before), Number(after)];
  return Boolean(change.was?.f) && Math.abs(one - other) <= Math.abs(one) * 1e-12;
}

function writeCell(address: string, change: Change, old: string | undefined, styleNumber: StyleNumber) {
  const { now } = change;
  const before = Number(attributeOf(old?.slice(0, old.indexOf('>')) ?? '', 's') ?? 0);
  const style = styleNumber(now?.s, before);
  const head = `<c r="${address}"${style ? ` s="${style}"` : ''}`;
  if (old && isSameContent(change)) {
    const [tag, attributes = '', end = '>'] = /^<c\b([^>]*?)(\/?>)/.exec(old)!;
    const kind = attributeOf(attributes, 't');
    return `${head}${kind ? ` t="${kind}"` : ''}${end}${old.slice(tag.length)}`;
  }
  const value = valueOf(now);
  if (now?.f) return writeFormula(head, now.f, value);
  if (value === '') return style ? `${head}/>` : '';
  if (now?.t === cellKinds.boolean) return `${head} t="b"><v>${Number(Boolean(value))}</v></c>`;
  const isNumber =
    typeof value === 'number' || (now?.t === cellKinds.number && Number.isFinite(Number(value)));
  if (isNumber) return `${head}><v>${value}</v></c>`;
  return `${head} t="inlineStr"><is><t xml:space="preserve">${encodeXml(String(value))}</t></is></c>`;
}

function writeFormula(head: string, formula: string, value: string | number | boolean) {
  const text = `<f>${encodeXml(formula.replace(/^=/, ''))}</f>`;
  // The editor doesn't know every function. Without a result the next program calculates it.
  const isUnknown = value === '' || /^#[A-Z/0!?]+/.test(String(value));
  if (isUnknown) return `${head}>${text}</c>`;
  if (typeof value === 'boolean') return `${head} t="b">${text}<v>${Number(value)}</v></c>`;
  return `${head}${typeof value === 'string' ? ' t="str"' : ''}>${text}<v>${encodeXml(String(value))}</v></c>`;
}

/** One formula can fill many cells. Where the user overwrites one of them, the others keep their results. */
function withoutTouchedArrays(xml: string, changes: Map<number, Map<number, Change>>) {
  return xml.replace(/<f\b[^>]*\bt="array"[^>]*(?:\/>|>[\s\S]*?<\/f>)/g, (formula) => {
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
