import { read, SSF, type CellObject, type WorkSheet } from '@e965/xlsx';
import type { SheetOrder, ShownSheet } from './sheet.ts';

const mostRows = 10_000;

/** The visible sheets of an xlsx, xls or ods file, each cell as the spreadsheet shows it. */
export function readSheets({ bytes, hasDecimalComma }: SheetOrder): ShownSheet[] {
  if (isRubbish(bytes)) throw new Error('This is no workbook');
  const book = read(bytes, {
    type: 'array',
    dense: true,
    sheetRows: mostRows,
    cellHTML: false,
    bookVBA: false,
    // The library gives up on "dd.mm.yyyy"; with the format at hand we can write it ourselves.
    cellNF: true
  });
  const properties = book.Workbook?.Sheets ?? [];
  return book.SheetNames.filter((_, index) => !properties[index]?.Hidden).map((name) =>
    readSheet(name, book.Sheets[name]!, hasDecimalComma)
  );
}

/** The library takes all that it doesn't know for a table of text, also a damaged file. */
function isRubbish(bytes: ArrayBuffer) {
  const head = new TextDecoder('latin1').decode(bytes.slice(0, 1024));
  const isWorkbook = /^(PK|\xd0\xcf|\t|\xff\xfe|\xfe\xff)/.test(head);
  // eslint-disable-next-line no-control-regex
  return !isWorkbook && /[\0-\x08\x0e-\x1a]/.test(head);
}

function readSheet(name: string, sheet: WorkSheet, hasDecimalComma: boolean): ShownSheet {
  const cells = (sheet['!data'] ?? []) as (CellObject | undefined)[][];
  const numbers = new Set<string>();
  const rows = Array.from({ length: Math.min(cells.length, mostRows) }, (_, row) =>
    Array.from(cells[row] ?? [], (cell, column) => {
      if (cell?.t === 'n') numbers.add(`${row}:${column}`);
      return cell ? textOf(cell, hasDecimalComma) : '';
    })
  );
  return {
    name,
    rows,
    // The library then also says how far the whole sheet goes, for which it takes columns that only have a look, too.
    isCut: rows.length === mostRows && sheet['!fullref'] !== undefined,
    maxCol: rows.reduce((most, row) => Math.max(most, row.length), 0),
    widths: sheet['!cols']?.map((column) => (column?.hidden ? 0 : column?.wpx)),
    numbers
  };
}

function textOf({ t: type, v: value, w: written, z: format }: CellObject, hasDecimalComma: boolean) {
  if (type !== 'n') return written ?? String(value ?? '');
  const isDate = typeof format === 'string' && SSF.is_date(format);
  const text = written ?? writeNumber(value as number, format);
  // The library writes numbers the American way.
  return isDate || !hasDecimalComma ? text : text.replace(/[.,]/g, (sign) => (sign === '.' ? ',' : '.'));
}

function writeNumber(value: number, format: CellObject['z']) {
  try {
    return SSF.format(String(format ?? 'General').replace(/([dmy])\./gi, '$1\\.'), value) as string;
  } catch {
    return String(value);
  }
}
