import { encode } from 'uqr';
import { ink, white } from './colors.ts';
import type { Ground, Paper, Stroke } from './paper.ts';

/** A piece of a page: it learns how wide it may be, tells how high it is then, and can be drawn there. */
export type Piece = (paper: Paper, width: number) => Placed;
export type Placed = { height: number; draw: (x: number, y: number) => void };

const placedNothing: Placed = { height: 0, draw: () => {} };
export const nothing: Piece = () => placedNothing;

export const space =
  (height: number): Piece =>
  (paper) => ({ ...placedNothing, height: height * paper.scale });

export type TextStyle = {
  size?: number;
  bold?: boolean;
  color?: string;
  align?: 'left' | 'center' | 'right';
  leading?: number;
  /** What doesn't fit ends in "…". */
  maxLines?: number;
};

/** A text's own colour, a quieter one for the words around it, and where it stands. */
export type Colors = { color?: string; quiet?: string; align?: TextStyle['align'] };

const figures = /^[\d\s.,%/+-]+$/;

export const text =
  (
    content: string | undefined,
    { size = 9, bold, color = ink, align = 'left', leading = 1.4, maxLines }: TextStyle = {}
  ): Piece =>
  (paper, width) => {
    if (!content?.trim()) return placedNothing;
    const letters = { size: size * paper.scale, bold, isFigure: figures.test(content) };
    const lineHeight = letters.size * leading;
    const lines = paper.wrap(content, width, letters, maxLines);
    return {
      height: lines.length * lineHeight,
      draw(x, y) {
        for (const [index, line] of lines.entries()) {
          const free = align === 'left' ? 0 : width - paper.widthOf(line, letters);
          const start = x + (align === 'center' ? free / 2 : free);
          paper.write(line, start, y + index * lineHeight, { ...letters, lineHeight, color });
        }
      }
    };
  };

/** Large words that rather shrink than break in two. */
export const title =
  (content: string, style: TextStyle & { size: number }): Piece =>
  (paper, width) => {
    const letters = { size: style.size * paper.scale, bold: style.bold, isFigure: figures.test(content) };
    const longest = Math.max(...content.split(/[ \n]/).map((word) => paper.widthOf(word, letters)));
    const size = style.size * Math.min(1, (width * 0.995) / longest);
    return text(content, { leading: 1.15, ...style, size })(paper, width);
  };

/** Pieces below each other. Those that turn out empty take no gap either. */
export const stack =
  (pieces: Piece[], gap = 0): Piece =>
  (paper, width) => {
    const placed = pieces.map((piece) => piece(paper, width)).filter(({ height }) => height > 0);
    const between = gap * paper.scale;
    return {
      height: placed.reduce((sum, { height }) => sum + height + between, placed.length ? -between : 0),
      draw(x, y) {
        for (const piece of placed) {
          piece.draw(x, y);
          y += piece.height + between;
        }
      }
    };
  };

type Columns = {
  gap?: number;
  /** In points, or "rest" for an equal share of what the others leave. */
  widths?: (number | 'rest')[];
  align?: 'top' | 'middle' | 'bottom';
};

function divide(width: number, widths: (number | 'rest')[], gap: number) {
  const fixed = widths.reduce<number>((sum, own) => sum + (own === 'rest' ? 0 : own), 0);
  const sharers = widths.filter((own) => own === 'rest').length;
  const share = (width - fixed - gap * (widths.length - 1)) / sharers;
  let start = 0;
  return widths.map((own) => {
    const place = { start, width: own === 'rest' ? share : own };
    start += place.width + gap;
    return place;
  });
}

/** Pieces beside each other. */
export const columns =
  (pieces: Piece[], { gap = 16, widths = pieces.map(() => 'rest'), align = 'top' }: Columns = {}): Piece =>
  (paper, width) => {
    const places = divide(width, widths, gap);
    const placed = pieces.map((piece, index) => {
      const { start, width: own } = places[index]!;
      return { ...piece(paper, own), start };
    });
    const height = Math.max(0, ...placed.map((column) => column.height));
    const drop = { top: 0, middle: 0.5, bottom: 1 }[align];
    return {
      height,
      draw(x, y) {
        for (const column of placed) column.draw(x + column.start, y + (height - column.height) * drop);
      }
    };
  };

type Padding = { x?: number; y?: number; bottom?: number };

/** A piece on a ground of its own, with room around it. An empty piece leaves no ground behind. */
export const framed =
  (piece: Piece, ground: Ground, { x: sides = 0, y: above = 0, bottom = above }: Padding = {}): Piece =>
  (paper, width) => {
    const inner = piece(paper, width - 2 * sides);
    if (inner.height === 0) return placedNothing;
    const height = inner.height + above + bottom;
    return {
      height,
      draw(x, y) {
        paper.ground(x, y, width, height, ground);
        inner.draw(x + sides, y + above);
      }
    };
  };

export const padded = (piece: Piece, padding: Padding) => framed(piece, {}, padding);

export const rule =
  (stroke: Stroke): Piece =>
  (paper, width) => ({
    height: stroke.width ?? 0.5,
    draw: (x, y) => {
      const middle = y + (stroke.width ?? 0.5) / 2;
      paper.line(x, middle, x + width, middle, stroke);
    }
  });

/** Closes a sum. */
export const doubleRule = (color: string): Piece =>
  stack([rule({ color, width: 0.75 }), rule({ color, width: 0.75 })], 1.5);

type PictureBounds = {
  maxWidth?: number;
  maxHeight: number;
  align?: 'left' | 'center' | 'right';
  /** So much white paper shows around it. */
  margin?: number;
};

/** A stored image, as large as its bounds let it be. One that can't be read is left out, not the whole document. */
export const picture =
  (
    source: string | undefined,
    { maxWidth = Infinity, maxHeight, align = 'left', margin = 0 }: PictureBounds
  ): Piece =>
  (paper, width) => {
    const image = source && openImage(paper, source);
    if (!image) return placedNothing;
    const room = Math.min(width, maxWidth) - 2 * margin;
    const scale = Math.min(room / image.width, maxHeight / image.height);
    const size = { width: image.width * scale, height: image.height * scale };
    const [outerWidth, outerHeight] = [size.width + 2 * margin, size.height + 2 * margin];
    const indent = { left: 0, center: 0.5, right: 1 }[align] * (width - outerWidth);
    return {
      height: outerHeight,
      draw: (x, y) => {
        if (margin) paper.ground(x + indent, y, outerWidth, outerHeight, { fill: white, radius: 4 });
        paper.document.image(image as unknown as string, x + indent + margin, y + margin, size);
      }
    };
  };

function openImage({ document }: Paper, source: string) {
  try {
    // Known to the library, though not to its types; an opened image can be drawn in place of its source.
    const { openImage: open } = document as unknown as {
      openImage: (source: string) => { width: number; height: number };
    };
    return open.call(document, source);
  } catch (error) {
    console.warn('A stored image could not be read and is left out:', (error as Error).message);
  }
}

/** A QR code of vectors, sharp on every printer. */
export const qrCode =
  (content: string | undefined, size: number): Piece =>
  (paper) => {
    if (!content) return placedNothing;
    const { data } = encode(content, { ecc: 'M', border: 0 });
    const module = size / data.length;
    return {
      height: size,
      draw(x, y) {
        for (const [row, modules] of data.entries()) {
          for (let from = 0; from < modules.length; from += 1) {
            const start = from;
            while (modules[from]) from += 1;
            if (from > start)
              paper.document.rect(x + start * module, y + row * module, (from - start) * module, module);
          }
        }
        paper.document.fill('#000000');
      }
    };
  };

/** Reaches across the whole page, whatever its margins. */
export const band =
  (piece: Piece, fill: string, { y: above = 0, bottom = above }: Padding = {}): Piece =>
  (paper, width) => {
    const inner = piece(paper, width);
    const height = inner.height + above + bottom;
    return {
      height,
      draw(x, y) {
        paper.ground(0, y, paper.width, height, { fill });
        inner.draw(x, y + above);
      }
    };
  };

/** Pieces beside each other, each on a ground of its own and all of one height. */
export const cards =
  (pieces: Piece[], ground: Ground, { gap, ...padding }: Padding & { gap: number }): Piece =>
  (paper, width) => {
    const inner = pieces.map((piece) => padded(piece, padding));
    const { height, draw } = columns(inner, { gap })(paper, width);
    const places = divide(
      width,
      pieces.map(() => 'rest'),
      gap
    );
    return {
      height,
      draw(x, y) {
        for (const { start, width: own } of places) paper.ground(x + start, y, own, height, ground);
        draw(x, y);
      }
    };
  };

type CellLook = { stroke: Stroke; padding?: number; widths?: (number | 'rest')[] };

/** Pieces beside each other in one frame, with lines between them. */
export const cells =
  (pieces: Piece[], { stroke, padding = 10, widths = pieces.map(() => 'rest') }: CellLook): Piece =>
  (paper, width) => {
    const inner = pieces.map((piece) => padded(piece, { x: padding, y: padding }));
    const { height, draw } = columns(inner, { gap: 0, widths })(paper, width);
    return {
      height,
      draw(x, y) {
        draw(x, y);
        paper.ground(x, y, width, height, { stroke });
        for (const { start } of divide(width, widths, 0).slice(1)) {
          paper.line(x + start, y, x + start, y + height, stroke);
        }
      }
    };
  };
