/** One sheet as it is shown: the texts of its cells. */
export type ShownSheet = {
  name: string;
  rows: string[][];
  /** How long the longest row is. */
  maxCol: number;
  /** In pixels, where the file says so. */
  widths?: (number | undefined)[];
  /** Cells that hold numbers, as "row:column". */
  numbers?: Set<string>;
};

export type SheetOrder = { bytes: ArrayBuffer; hasDecimalComma: boolean };

/** "A", "B" … "AA". */
export function columnName(index: number): string {
  const before = Math.floor(index / 26) - 1;
  return (before >= 0 ? columnName(before) : '') + String.fromCharCode(65 + (index % 26));
}
