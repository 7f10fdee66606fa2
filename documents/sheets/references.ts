/** Rows and columns count from 0. */
export type Axis = 'row' | 'column';
export type Shift = {
  sheetId: string;
  axis: Axis;
  at: number;
  /** Below 0 for removed ones. */ count: number;
};

/** Cells that were cut or dragged, and where the first of them stands now. */
export type Move = {
  sheetId: string;
  range: { startRow: number; endRow: number; startColumn: number; endColumn: number };
  target: { sheetId: string; row: number; column: number };
};

/** Other programs call a file with more of them damaged. */
export const [mostRows, mostColumns] = [1_048_576, 16_384];

export function columnName(index: number): string {
  const rest = Math.floor(index / 26) - 1;
  return (rest < 0 ? '' : columnName(rest)) + String.fromCharCode(65 + (index % 26));
}

export const columnIndex = (name: string) =>
  [...name].reduce((index, letter) => index * 26 + letter.charCodeAt(0) - 64, 0) - 1;

export function cellPlace(address: string): { row: number; column: number } {
  const [, letters = 'A', digits = '1'] = /^([A-Z]+)(\d+)/.exec(address) ?? [];
  return { row: Number(digits) - 1, column: columnIndex(letters) };
}

export const cellAddress = (row: number, column: number) => columnName(column) + (row + 1);

/** Where a row or column stands after the shift; nothing when it was removed. */
export function shiftedIndex(index: number, { at, count }: Pick<Shift, 'at' | 'count'>): number | undefined {
  if (index < at) return index;
  return count < 0 && index < at - count ? undefined : index + count;
}

const word = String.raw`[\p{L}\p{N}_.]`;
const cell = String.raw`\$?[A-Z]{1,3}\$?\d+`;
/**
 * Finds references and passes over what only looks like one: texts, names of table columns and of functions, and
 * sheets of other files.
 */
const reference = new RegExp(
  String.raw`"(?:[^"]|"")*"|(?:'[^']*\[[^']*'|\[\d+\]${word}*)![$\w:]+|\[[^\]]*\]|` +
    String.raw`(?<![\p{L}\p{N}_.$])(?<sheet>(?:'(?:[^']|'')+'|${word}+)!)?` +
    String.raw`(?<range>${cell}(?::${cell})?|\$?[A-Z]{1,3}:\$?[A-Z]{1,3}|\$?\d+:\$?\d+)(?![\p{L}\p{N}_(.!])`,
  'gu'
);

/**
 * `change` gets each range and the sheet named before it, and answers the new range; one that lies in another sheet now
 * has its name before it.
 */
export const changeReferences = (
  formula: string,
  change: (range: string, sheet: string | undefined) => string | undefined
) =>
  formula.replace(reference, (whole, ...rest) => {
    const { sheet, range } = rest.at(-1) as { sheet?: string; range?: string };
    if (!range) return whole;
    const changed = change(range, sheet && sheetName(sheet));
    if (changed === undefined) return '#REF!';
    return (changed.includes('!') ? '' : (sheet ?? '')) + changed;
  });

const sheetName = (prefix: string) => prefix.slice(0, -1).replace(/^'|'$/g, '').replaceAll("''", "'");

export function quotedSheet(name: string): string {
  const isPlain = /^[\p{L}_][\p{L}\p{N}_.]*$/u.test(name) && !/^[A-Z]{1,3}\d+$|^R\d*C\d*$/i.test(name);
  return isPlain ? name : `'${name.replaceAll("'", "''")}'`;
}

/** A range such as "A1", "$A$1:B2", "A:C" or "2:4" after the shift; nothing when all of it was removed. */
export function shiftRange(range: string, shift: Pick<Shift, 'axis' | 'at' | 'count'>): string | undefined {
  const [start = '', end = start] = range.split(':');
  const [from, to] = [indexIn(start, shift.axis), indexIn(end, shift.axis)];
  if (from === undefined || to === undefined) return range;
  const [newFrom, newTo] = [shiftedIndex(from, shift), shiftedIndex(to, shift)];
  if (!range.includes(':')) return newFrom === undefined ? undefined : withIndex(start, shift.axis, newFrom);

  const first = newFrom ?? shift.at;
  const last = newTo ?? shift.at - 1;
  if (last < first) return;
  return `${withIndex(start, shift.axis, first)}:${withIndex(end, shift.axis, last)}`;
}

export const shiftFormula = (
  formula: string,
  ownSheet: string,
  shiftedSheet: string,
  shift: Pick<Shift, 'axis' | 'at' | 'count'>
) =>
  changeReferences(formula, (range, sheet = ownSheet) =>
    sheet === shiftedSheet ? shiftRange(range, shift) : range
  );

/** The same formula as it reads in a cell further down or to the right. */
export function moveFormula(formula: string, rows: number, columns: number): string {
  const move = (address: string) =>
    address.replace(/(\$?)([A-Z]+)|(\$?)(\d+)/g, (part, fixedColumn, letters, fixedRow, digits) => {
      if (letters) return fixedColumn ? part : columnName(columnIndex(letters as string) + columns);
      return fixedRow ? part : String(Number(digits) + rows);
    });
  return changeReferences(formula, (range) => range.split(':').map(move).join(':'));
}

/** `newName` gets each sheet that the formula names, and answers its new name where it has one. */
export const renameInFormula = (formula: string, newName: (sheet: string) => string | undefined) =>
  formula.replace(
    /"(?:[^"]|"")*"|('(?:[^']|'')+'|(?<![\p{L}\p{N}_.\]])[\p{L}\p{N}_.]+)!/gu,
    (whole, prefix: string | undefined) => {
      const name = prefix && newName(sheetName(whole));
      return name ? `${quotedSheet(name)}!` : whole;
    }
  );

/** What of a range such as "A1:B9" lies among other cells. Few programs write whole columns by their names. */
export function cellsAmong(range: string, others: Move['range']): string | undefined {
  const [start, end = start] = range.split(':').map(cellPlace);
  const [top, bottom] = [Math.max(start!.row, others.startRow), Math.min(end!.row, others.endRow)];
  const [left, right] = [
    Math.max(start!.column, others.startColumn),
    Math.min(end!.column, others.endColumn)
  ];
  if (!/\d/.test(range) || top > bottom || left > right) return;
  return `${cellAddress(top, left)}:${cellAddress(bottom, right)}`;
}

/** The first cell of several ranges: the formulas of their rule are written for it. */
function firstCell(ranges: string[]) {
  const places = ranges.map(cellPlace);
  return {
    row: Math.min(...places.map(({ row }) => row)),
    column: Math.min(...places.map(({ column }) => column))
  };
}

/** The formula of a rule as it reads where the rule is only for some of its cells. */
export function formulaForSome(formula: string, all: string[], some: string[]) {
  const [first, next] = [firstCell(all), firstCell(some)];
  return moveFormula(formula, next.row - first.row, next.column - first.column);
}

function indexIn(address: string, axis: Axis) {
  const [part] = (axis === 'row' ? /\d+/ : /[A-Z]+/).exec(address) ?? [];
  if (!part) return;
  return axis === 'row' ? Number(part) - 1 : columnIndex(part);
}

export const withIndex = (address: string, axis: Axis, index: number) =>
  axis === 'row' ? address.replace(/\d+/, String(index + 1)) : address.replace(/[A-Z]+/, columnName(index));
