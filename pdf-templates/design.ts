import type { DocumentContent } from './content.ts';
import type { Paper, Stroke } from './paper.ts';
import type { Piece } from './pieces.ts';
import type { ResolvedInvoiceStyle } from './style.ts';

/** What a layout works with: the words and figures, and how the company wants to see them. */
export type Design = { content: DocumentContent; style: ResolvedInvoiceStyle; logo?: string };

export type TableHead = { fill?: string; color: string; above?: Stroke; below?: Stroke };

export type TableLook = {
  head: TableHead;
  /** Below each row. */
  row?: Stroke;
  /** Between the columns and around them. */
  column?: Stroke;
  /** Below the last row. */
  end?: Stroke;
  size?: number;
  /** Above and below the text of a row. */
  padding?: number;
  /** Also the tax and the gross amount of each line. */
  detailed?: boolean;
};

/** One template. Pages, table and order of the parts are the same for all. */
export type Layout = {
  margins?: { left?: number; right?: number };
  /** Where the first page begins; templates with a band across the page begin at its edge. */
  top?: number;
  /** Drawn on every page before anything else. */
  paint?: (paper: Paper, design: Design, isFirst: boolean) => void;
  /** From the letterhead to the table. */
  opening: (design: Design) => Piece[];
  table: (design: Design) => TableLook;
  /** Sums and payment. */
  closing: (design: Design) => Piece;
};
