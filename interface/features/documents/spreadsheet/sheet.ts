/** One sheet as it is shown: the texts of its cells. */
export type ShownSheet = {
  name: string;
  rows: string[][];
  /** There are more rows than these. */
  isCut: boolean;
  /** How long the longest row is. */
  maxCol: number;
  /** In pixels, where the file says so. */
  widths?: (number | undefined)[];
  /** Cells that hold numbers, as "row:column". */
  numbers?: Set<string>;
};

export type SheetOrder = { bytes: ArrayBuffer; hasDecimalComma: boolean };
