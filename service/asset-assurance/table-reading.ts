import { read, type CellObject, type WorkSheet } from '@e965/xlsx';
import { decodeText } from '#documents/reading/plain-text.ts';
import { readSeparated } from '#documents/reading/separated.ts';
import { Refusal } from '../core/refusal.ts';

/** Beyond this nobody can look through what he is about to take in. */
const mostRows = 50_000;

/** Made for a worker thread. The first sheet or the lines of a CSV file, as texts: "0012" stays "0012". */
export function readTable({ file, name }: { file: Uint8Array; name: string }) {
  const rows = /\.(csv|txt|tsv)$/i.test(name) ? readLines(decodeText(file)) : readSheet(file);
  // By its number people find a line in their own program, which counts the empty ones, too.
  const filled = rows
    .map((cells, index) => ({ cells, number: index + 1 }))
    .filter(({ cells }) => cells.some((cell) => cell !== ''));
  const [{ cells: headers } = { cells: [] }, ...lines] = filled.slice(headingOf(filled));
  if (lines.length === 0) throw new Refusal(422, 'TABLE_EMPTY', 'The table has no lines');
  if (lines.length > mostRows)
    throw new Refusal(422, 'TOO_MANY_ROWS', `A table has ${mostRows} lines at most`);
  return { headers: headers.map((header) => header.trim()), lines };
}

/** Above its headings a sheet may have a title or a date, which fill few of its columns. */
function headingOf(rows: { cells: string[] }[]) {
  const widths = rows.slice(0, 20).map(({ cells }) => cells.filter((cell) => cell !== '').length);
  return widths.findIndex((width) => width >= Math.max(...widths) / 2);
}

function readLines(file: string) {
  // Spreadsheets name what parts the columns in a line of its own: "sep=;".
  const [, delimiter, text = ''] = /^\ufeff?(?:"?sep=(.)"?\r?\n)?([^]*)$/i.exec(file)!;
  return readSeparated(text, delimiter).map((row) => row.map((cell) => cell.trim()));
}

function readSheet(file: Uint8Array) {
  let sheet: WorkSheet | undefined;
  try {
    const book = read(file, { type: 'array', cellDates: true, cellNF: true, cellText: true, sheets: 0 });
    sheet = book.Sheets[book.SheetNames[0]!];
  } catch {
    throw new Refusal(422, 'FILE_UNREADABLE', 'This file is no table that can be read');
  }
  const end = /:([A-Z]+)(\d+)$/.exec(sheet?.['!ref'] ?? '');
  if (!sheet || !end) return [];
  const width = columnOf(end[1]!);
  const rows: string[][] = [];
  for (let row = 1; row <= Math.min(Number(end[2]), mostRows + 2); row++) {
    rows.push(
      Array.from({ length: width }, (_, column) => shown(sheet[`${lettersOf(column)}${row}`] as CellObject))
    );
  }
  return rows;
}

const columnOf = (letters: string) =>
  [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0);
const lettersOf = (column: number): string =>
  (column >= 26 ? lettersOf(Math.floor(column / 26) - 1) : '') + String.fromCharCode(65 + (column % 26));

/** Numbers as they are kept, unless the sheet shows them with zeros in front. */
function shown(cell: CellObject | undefined) {
  if (!cell || cell.v === undefined) return '';
  if (cell.v instanceof Date) {
    const [year, month, day] = [cell.v.getUTCFullYear(), cell.v.getUTCMonth() + 1, cell.v.getUTCDate()];
    return `${year}-${String(month).padStart(2, '0')}-${String(day).padStart(2, '0')}`;
  }
  if (cell.t === 'n' && /^0\d+$/.test(cell.w ?? '')) return cell.w!;
  return String(cell.v).trim();
}
