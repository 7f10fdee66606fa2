import { ink, mix, white } from './colors.ts';
import type { Column, Line } from './content.ts';
import type { Design, TableHead, TableLook } from './design.ts';
import type { Letters, Paper } from './paper.ts';
import type { Placed } from './pieces.ts';

type MeasuredColumn = Column & { x: number; width: number; cell: number };

const gap = 9;
const smallestNameWidth = 118;
const leading = 1.35;
/** A longer description goes on in further rows, so that it can go on on the next page. */
const maxRowLines = 16;

/** The document's lines, laid out for a width. Where the figures would crowd out the names, all letters shrink. */
export function layTable(paper: Paper, width: number, design: Design, look: TableLook) {
  const { lines } = design.content;
  let size = (look.size ?? 8.5) * paper.scale;
  let columns = measure(paper, width, design, look, size);
  while (nameOf(columns).width < smallestNameWidth && size > 5.5) {
    size -= 0.5;
    columns = measure(paper, width, design, look, size);
  }
  const table = { paper, width, design, look, size, columns };
  return { head: layHead(table), rows: lines.flatMap((line, index) => layRow(table, line, index)) };
}
type Table = {
  paper: Paper;
  width: number;
  design: Design;
  look: TableLook;
  size: number;
  columns: MeasuredColumn[];
};

/** Each column is as wide as its longest text; the names get the rest. */
function measure(
  paper: Paper,
  width: number,
  { content }: Design,
  { detailed }: TableLook,
  size: number
): MeasuredColumn[] {
  const shown = content.columns
    .map((column, cell) => ({ ...column, cell }))
    .filter(({ isDetail }) => detailed || !isDetail)
    .map((column) => {
      const texts = content.lines.map(({ cells }) =>
        paper.widthOf(cells[column.cell] ?? '', { size, isFigure: !column.isText })
      );
      const needed = Math.max(paper.widthOf(column.title, headLetters(size)), ...texts);
      return { ...column, width: column.isName ? 0 : Math.ceil(needed) };
    });
  const free = width - shown.reduce((sum, column) => sum + column.width + gap, 0);
  let x = gap / 2;
  return shown.map((column) => {
    const measured = { ...column, x, width: column.isName ? free : column.width };
    x += measured.width + gap;
    return measured;
  });
}

const nameOf = (columns: MeasuredColumn[]) => columns.find(({ isName }) => isName)!;
const headLetters = (size: number): Letters => ({ size: size * 0.94, bold: true });

/** The template's own head, unless the company prefers a quieter one. */
function headOf({ style }: Design, look: TableLook): TableHead {
  if (style.tableHeaderStyle === 'light') {
    return { fill: mix(style.secondary, white, 0.1), color: style.secondaryInk };
  }
  if (style.tableHeaderStyle === 'plain') {
    return { color: style.secondaryInk, below: { color: style.secondaryInk, width: 0.75 } };
  }
  return look.head;
}

function layHead({ paper, width, design, look, size, columns }: Table): Placed {
  const letters = headLetters(size);
  const { fill, color, above, below } = headOf(design, look);
  const lineHeight = letters.size * leading;
  const height = lineHeight + 11 * paper.scale;
  return {
    height,
    draw(x, y) {
      paper.ground(x, y, width, height, { fill });
      if (above) paper.line(x, y, x + width, y, above);
      if (below) paper.line(x, y + height, x + width, y + height, below);
      drawColumnLines(paper, columns, x, y, width, height, look);
      for (const column of columns) {
        const free = column.isText ? 0 : column.width - paper.widthOf(column.title, letters);
        const top = y + (height - lineHeight) / 2;
        paper.write(column.title, x + column.x + free, top, { ...letters, lineHeight, color });
      }
    }
  };
}

/** Figures stand on the first line of the name. */
function layRow(table: Table, line: Line, index: number): Placed[] {
  const { paper, width, design, look, size, columns } = table;
  const detailLetters = { size: size * 0.88 };
  const name = nameOf(columns);
  const written = [
    ...paper
      .wrap(line.cells[name.cell] ?? '', name.width, { size })
      .map((text) => ({ text, size, color: ink })),
    ...(line.details ? paper.wrap(line.details, name.width, detailLetters) : []).map((text) => ({
      text,
      ...detailLetters,
      color: design.style.accentInk
    }))
  ];
  const padding = (look.padding ?? 5) * paper.scale;
  const fill =
    design.style.stripedRows && index % 2 === 1 ? mix(design.style.secondary, white, 0.05) : undefined;
  const isLast = index === design.content.lines.length - 1;

  const parts = Array.from({ length: Math.ceil(written.length / maxRowLines) }, (_, part) =>
    written.slice(part * maxRowLines, (part + 1) * maxRowLines)
  );
  return parts.map((texts, part) => {
    const isStart = part === 0;
    const isEnd = part === parts.length - 1;
    const above = isStart ? padding : 0;
    const height = above + texts.reduce((sum, text) => sum + text.size * leading, 0) + (isEnd ? padding : 0);
    const below = isEnd ? (isLast ? (look.end ?? look.row) : look.row) : undefined;
    return {
      height,
      draw(x, y) {
        paper.ground(x, y, width, height, { fill });
        // Within the row: the next one's ground would cover half of it.
        const edge = y + height - (below?.width ?? 0) / 2;
        if (below) paper.line(x, edge, x + width, edge, below);
        drawColumnLines(paper, columns, x, y, width, height, look);
        let top = y + above;
        const lineHeight = size * leading;
        for (const column of isStart ? columns : []) {
          if (column.isName) continue;
          const text = line.cells[column.cell] ?? '';
          const letters = { size, isFigure: !column.isText };
          const free = column.isText ? 0 : column.width - paper.widthOf(text, letters);
          paper.write(text, x + column.x + free, top, { ...letters, lineHeight, color: ink });
        }
        for (const { text, ...letters } of texts) {
          paper.write(text, x + name.x, top, { ...letters, lineHeight: letters.size * leading });
          top += letters.size * leading;
        }
      }
    };
  });
}

function drawColumnLines(
  paper: Paper,
  columns: MeasuredColumn[],
  x: number,
  y: number,
  width: number,
  height: number,
  { column: stroke }: TableLook
) {
  if (!stroke) return;
  for (const edge of [...columns.map((column) => column.x - gap / 2), width]) {
    paper.line(x + edge, y, x + edge, y + height, stroke);
  }
}
