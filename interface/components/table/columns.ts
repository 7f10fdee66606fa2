import { amountWidth } from '../amount-width.ts';
import { cellOf, cellText, isTableCell, plainValue } from './cells.ts';
import type { SortValue } from './row-handler.ts';
import { dateSortKey, numberSortKey } from './sort-keys.ts';

/** How a column sorts and lies: amounts and numbers right; dates and statuses give way in a narrow list. */
export type ColumnType = 'number' | 'money' | 'datetime' | 'status';
export type Column = {
  key: string;
  label: string;
  type?: ColumnType;
  width?: string;
  /** In pixels; nobody can draw it narrower. */
  leastWidth?: number;
  /** About how many pixels its longest text asks for, where it isn't an amount or a date. */
  textWidth?: number;
};

/** Below it a list shows cards unless its names are easy to read. */
export const cardWidth = 480;
const narrowWidth = 720;
const leastAutoWidth = 120;
/** Names are easy to read from here on. */
const easyAutoWidth = 200;
/** Minor columns give way to a longer one, too. */
const longAutoWidth = 280;
const leastStatusWidth = 48;
export const pageMargin = 16;

/** The value by which a typed column sorts; other columns sort by their text. */
export function sortValueOf(
  column: string,
  type: ColumnType | undefined,
  currentLocale: () => string
): ((row: object) => SortValue) | undefined {
  if (type === 'datetime') return (row) => dateSortKey(plainValue(row, column));
  if (type === 'number' || type === 'money') {
    return (row) => numberSortKey(plainValue(row, column), currentLocale());
  }
  return undefined;
}

/**
 * What a list shows in the room it has: to names that would be cut, minor columns give way, in their order;
 * then the dates go, the last one first, then the statuses' words, and then long names take a second line.
 */
export function fitColumns(
  columns: Column[],
  room: number,
  minor: string[] = [],
  /** Of the whole list. */
  width = room
): { columns: Column[]; iconOnly: boolean } {
  let shown = columns;
  for (const key of minor) {
    if (widthWithNames(shown, easyAutoWidth, longAutoWidth) <= room) break;
    shown = shown.filter((column) => column.key !== key);
  }
  // On a phone a row becomes a card, where a date costs no name its room.
  const isCut = () =>
    (width < cardWidth ? leastWidth(shown) : widthWithNames(shown, leastAutoWidth, easyAutoWidth)) > room;
  while (isCut()) {
    const lastDate = shown.findLast((column, index) => index > 0 && column.type === 'datetime');
    if (!lastDate) return { columns: withStatusIcons(shown), iconOnly: true };
    shown = shown.filter((column) => column !== lastDate);
  }
  return { columns: shown, iconOnly: false };
}

const nameOf = (columns: Column[]) => columns.find(({ type, width }) => !type && !pixels(width));

/**
 * As `leastWidth`, but names get what they ask for, within these bounds. Columns without a width share evenly what is
 * left, so each gets as much. Before the first rows are there, names are taken to be of usual length.
 */
function widthWithNames(columns: Column[], shortest: number, longest: number) {
  const textWidth = nameOf(columns)?.textWidth || easyAutoWidth;
  return leastWidth(columns, Math.min(Math.max(textWidth, shortest), longest));
}

const withStatusIcons = (columns: Column[]) =>
  columns.map((column) =>
    column.type === 'status' ? { ...column, width: `${leastStatusWidth}px`, textWidth: undefined } : column
  );

/**
 * Room goes where text is cut: what the columns without a width leave empty, those take whose text is longer than their
 * own. Where nothing is cut, all stay as they are, and so does what somebody has drawn himself.
 */
export function shareRoom(columns: Column[], room: number, drawn: Record<string, string> = {}): Column[] {
  const set = columns.map(({ key, width }) => pixels(drawn[key]) ?? pixels(width));
  const rest = room - set.reduce<number>((sum, width) => sum + (width ?? 0), 0);
  const share = rest / set.filter((width) => width === undefined).length;
  /** Below 0 where text is cut. Names stay easy to read: some say more than their text. */
  const spare = columns.map(({ key, textWidth }, index) => {
    if (!textWidth || pixels(drawn[key])) return 0;
    const left = (set[index] ?? share) - textWidth;
    if (left < 0) return left;
    return set[index] === undefined ? Math.max(share - Math.max(textWidth, easyAutoWidth), 0) : 0;
  });
  const given = spare.reduce((sum, width) => sum + Math.max(width, 0), 0);
  const asked = spare.reduce((sum, width) => sum - Math.min(width, 0), 0);
  const moved = Math.min(given, asked);
  if (moved < 1) return columns;

  const name = nameOf(columns);
  return columns.map((column, index) => {
    const left = spare[index]!;
    if (column === name || (left === 0 && set[index] !== undefined)) return column;
    const change = (left * moved) / (left > 0 ? given : asked);
    return { ...column, width: `${Math.floor((set[index] ?? share) - change)}px` };
  });
}

/** In pixels; a column without a width of its own in pixels takes what is left, but not less than it needs. */
export function leastWidth(columns: Column[], autoWidth = leastAutoWidth) {
  return columns.reduce((sum, { width }) => sum + (pixels(width) ?? autoWidth), 0);
}

/** On a narrow page a list shows cards where even the columns that are left would be cut. */
export function needsCards(columns: Column[], room: number, width: number) {
  if (width >= narrowWidth) return false;
  return leastWidth(columns, width < cardWidth ? easyAutoWidth : leastAutoWidth) > room;
}

/** A card begins with the name and the amount; what matters less, its record says. */
export function columnsOfCard(columns: Column[], minor: string[]) {
  const shown = columns.filter(({ key }) => !minor.includes(key));
  const name = nameOf(shown) ?? shown[0];
  const amount = shown.findLast(({ type }) => type === 'money');
  const first = [name, amount].filter((column) => column !== undefined);
  return [...new Set([...first, ...shown])];
}

const cellPadding = 16;

const startsWithDate = /^\d{1,2}[./] ?\d{1,2}[./] ?\d{4}/;

/** A column holds its longest amount or date, which languages write differently: without its end it is another one. */
export function holdValues(column: Column, rows: object[]): Column {
  const isMoney = column.type === 'money';
  const cells = rows.map((row) => cellOf(row, column.key));
  const texts = cells.map(cellText);
  const icon = pixels(column.width) && cells.some(isTableCell) ? iconWidth : 0;
  const textWidth = hasWords(column) ? widthOfTexts(texts) + icon : 0;
  if (!isMoney && !pixels(column.width)) return { ...column, textWidth };
  const own = pixels(column.width) ?? leastAutoWidth;
  const widths = texts
    .filter((text) => isMoney || startsWithDate.test(text))
    .map((text) => amountWidth(text) + cellPadding);
  const leastWidth = Math.max(0, ...widths);
  return { ...column, textWidth, leastWidth, width: leastWidth > own ? `${leastWidth}px` : column.width };
}

/** A number ends where the next column begins: words behind it stand so much farther that nobody reads them as one. */
const afterNumber = 16;

export function spaceNumbers(columns: Column[]): Column[] {
  return columns.map((column, index) => {
    const width = pixels(column.width);
    const isSpaced = isNumber(columns[index - 1]) && !isNumber(column) && width !== undefined;
    return isSpaced ? { ...column, width: `${width + afterNumber}px` } : column;
  });
}

const isNumber = (column?: Column) => column?.type === 'number' || column?.type === 'money';

const hasWords = ({ type }: Column) => !type || type === 'status';

/** With each page or search other names come: columns that came and went with them would move under the pointer. */
export class LongestTexts {
  readonly #widths = new Map<string, number>();

  keep(column: Column): Column {
    const known = this.#widths.get(column.key);
    const textWidth = Math.max(known ?? 0, column.textWidth ?? 0) || undefined;
    if (textWidth) this.#widths.set(column.key, textWidth);
    return { ...column, textWidth };
  }
}

const letterWidth = 8;
/** With the distance to its word. */
const iconWidth = 24;

function widthOfTexts(texts: string[]) {
  if (texts.length === 0) return 0;
  return Math.max(...texts.map(({ length }) => length)) * letterWidth + cellPadding;
}

/** Gives each column the width that the user drew, else its own; the outer ones hold the page's margin besides. */
export function setWidths(
  columns: Column[],
  drawn: Record<string, string>,
  margin: { before: boolean; after: boolean }
): Column[] {
  return columns.map((column, index) => {
    const margins =
      Number(margin.before && index === 0) + Number(margin.after && index === columns.length - 1);
    const own = pixels(column.width);
    const width = own === undefined ? column.width : `${own + margins * pageMargin}px`;
    const least = (column.leastWidth ?? 0) + margins * pageMargin;
    const wanted = pixels(drawn[column.key]);
    return { ...column, width: wanted === undefined ? width : `${Math.max(wanted, least)}px` };
  });
}

export function pixels(width: string | undefined) {
  return width?.endsWith('px') ? Number.parseFloat(width) : undefined;
}

/** A menu needs the room of its button; a single action that of its name. */
export function widthOfActions(count: number, percent: number | undefined) {
  if (count === 0) return undefined;
  if (percent) return `${percent}%`;
  return count === 1 ? '160px' : '72px';
}
