import { mix, white } from '../colors.ts';
import type { Layout } from '../design.ts';
import { amountBox, closing } from '../closing.ts';
import { detailsOf, documentTitle, factGrid, heading } from '../facts.ts';
import { buyer, mark, sellerDetails } from '../parties.ts';
import { columns, framed, rule, stack, type Piece } from '../pieces.ts';

/** One banner in the company's colour, and clear sections below it. */
export const modern: Layout = {
  opening: (design) => {
    const { style, content } = design;
    const quiet = style.accentInk;
    const section = (title: string, piece: Piece) =>
      stack([heading(title, style.secondaryInk), rule({ color: style.accent, width: 1.5 }), piece], 4);
    return [
      columns([mark(design), sellerDetails(design, { quiet, align: 'right' })], { align: 'middle' }),
      framed(
        columns(
          [
            documentTitle(design, { size: 26, color: style.onSecondary }),
            factGrid(detailsOf(design), { most: 3, color: style.onSecondary, size: 8.5 })
          ],
          { widths: [190, 'rest'], align: 'middle' }
        ),
        { fill: style.secondary, radius: 8 },
        { x: 18, y: 18 }
      ),
      section(content.words.buyer, buyer(design, { quiet, nameSize: 12 }))
    ];
  },
  table: ({ style }) => ({
    head: { color: style.secondaryInk, below: { color: style.accent, width: 1.5 } },
    row: { color: mix(style.secondary, white, 0.15), width: 0.5 },
    padding: 6
  }),
  closing: (design) =>
    closing(
      design,
      amountBox(design, {
        ground: { fill: design.style.secondary, radius: 8 },
        color: design.style.onSecondary
      })
    )
};
