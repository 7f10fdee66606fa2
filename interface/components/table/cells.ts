import type { Component } from 'svelte';

/** A cell that is more than text: usually a badge or a status. */
export type TableCell = {
  // Each component knows its own properties; the table only hands them on.
  // eslint-disable-next-line @typescript-eslint/no-explicit-any
  component?: Component<any>;
  text?: string;
  props?: Record<string, unknown>;
  /** Its place in the order of the column, where the text doesn't tell it. */
  rank?: number;
  /** More about the value, opened from the cell. Line breaks are kept. */
  popover?: string;
  /** The id of the element that opens the popover; the table finds one where there is none. */
  popover_id?: string;
};

export type RowId = string | number;

export function cellOf(row: object, column: string): unknown {
  return (row as Record<string, unknown>)[column];
}

export function idOf(row: object): RowId {
  return cellOf(row, 'id') as RowId;
}

export function isTableCell(value: unknown): value is TableCell {
  return typeof value === 'object' && value !== null && !(value instanceof Date);
}

/** What a cell says. A bare 0 says nothing, so numbers that count are handed over as formatted text. */
export function cellText(value: unknown): string {
  if (isTableCell(value)) return value.text ?? '';
  return value ? String(value) : '';
}

export const sortKeyOf = (value: unknown) =>
  isTableCell(value) && value.rank !== undefined ? value.rank : cellText(value);

/** Nothing is there, or a dash in its place. */
export const isEmpty = (value: unknown) => !value || value === '-';

/** What a column sorts by or is narrowed by: the text of a badge, else the value as it is. */
export function plainValue(row: object, column: string) {
  const value = cellOf(row, column);
  return isTableCell(value) ? value.text : value;
}

/** One key for each row, so that focus and open menus stay with their row when the list loads again. */
export function keysOf(rows: object[]) {
  const seen = new Set<unknown>();
  return rows.map((row) => {
    const id: unknown = idOf(row);
    const key = id === undefined || seen.has(id) ? row : id;
    seen.add(id);
    return key;
  });
}
