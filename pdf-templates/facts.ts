import { ink } from './colors.ts';
import type { Fact } from './content.ts';
import type { Design } from './design.ts';
import { columns, nothing, stack, text, title, type Colors, type Piece, type TextStyle } from './pieces.ts';

/** The small word above a part of the page. */
export const heading = (words: string, color: string, align?: TextStyle['align']): Piece =>
  text(words, { size: 7.5, bold: true, color, align });

export const titled = (title: string, color: string, piece: Piece, gap = 3): Piece =>
  piece === nothing ? nothing : stack([heading(title, color), piece], gap);

/** Title and number. The company may prefer the number among the details. */
export function documentTitle(
  { content, style }: Design,
  { size, color = style.secondaryInk, quiet = color, align }: Colors & { size: number }
): Piece {
  return stack([
    title(content.title, { size, bold: true, color, align }),
    style.numberPosition === 'header'
      ? text(content.number, { size: Math.max(10, size * 0.5), color: quiet, align, maxLines: 2 })
      : nothing
  ]);
}

export const detailsOf = ({ content, style }: Design): Fact[] =>
  style.numberPosition === 'details' && content.number
    ? [{ label: content.words.number, value: content.number }, ...content.facts]
    : content.facts;

type ListLook = Colors & { size?: number; isSpread?: boolean; gap?: number };

/** Words left, values beside them, or at the far edge where the list is spread. */
export const factList =
  (
    facts: readonly Fact[],
    { color = ink, quiet = color, size = 8.5, isSpread, gap = 1.5 }: ListLook = {}
  ): Piece =>
  (paper, width) => {
    const needed = facts.map(({ label }) => paper.widthOf(label, { size: size * paper.scale }));
    const labelWidth = Math.min(Math.max(...needed) + 2, width * 0.6);
    const rows = facts.map(({ label, value }) =>
      columns(
        [
          text(label, { size, color: quiet }),
          text(value, { size, bold: true, color, align: isSpread ? 'right' : 'left', maxLines: 6 })
        ],
        { gap: 12, widths: [labelWidth, 'rest'] }
      )
    );
    return stack(rows, gap)(paper, width);
  };

type GridLook = Colors & { size?: number; most: number; cell?: (piece: Piece) => Piece };

/** Each value below its word, in as few rows as they need and all rows about equally full. */
export function factGrid(
  facts: readonly Fact[],
  { most, color = ink, quiet = color, size = 9, cell = (piece) => piece }: GridLook
): Piece {
  const perRow = Math.ceil(facts.length / Math.ceil(facts.length / most));
  const rows = Array.from({ length: Math.ceil(facts.length / perRow) }, (_, row) =>
    facts.slice(row * perRow, (row + 1) * perRow)
  );
  return stack(
    rows.map((row) =>
      columns(
        Array.from({ length: perRow }, (_, index) => {
          const fact = row[index];
          if (!fact) return nothing;
          const value = text(fact.value, { size, bold: true, color, maxLines: 5 });
          return cell(titled(fact.label, quiet, value, 1));
        }),
        { gap: 14 }
      )
    ),
    9
  );
}
