import { mix, white } from '../colors.ts';
import type { Layout } from '../design.ts';
import { amountBox, closing } from '../closing.ts';
import { detailsOf, documentTitle, factList, titled } from '../facts.ts';
import { buyer, mark, sellerDetails } from '../parties.ts';
import { cells, columns, stack } from '../pieces.ts';

/** Frames group what belongs together. */
export const business: Layout = {
  opening: (design) => {
    const { style, content } = design;
    const quiet = style.accentInk;
    return [
      columns(
        [
          stack([mark(design), sellerDetails(design, { quiet })], 5),
          documentTitle(design, { size: 22, align: 'right', quiet })
        ],
        { widths: ['rest', 220] }
      ),
      cells(
        [
          titled(content.words.buyer, quiet, buyer(design, { quiet })),
          factList(detailsOf(design), { quiet, isSpread: true, gap: 3 })
        ],
        { stroke: { color: mix(style.secondary, white, 0.3), width: 0.75 } }
      )
    ];
  },
  table: ({ style }) => {
    const line = { color: mix(style.secondary, white, 0.3), width: 0.75 };
    return {
      head: { fill: style.secondary, color: style.onSecondary },
      row: { ...line, width: 0.4 },
      column: line,
      end: line
    };
  },
  closing: (design) =>
    closing(
      design,
      amountBox(design, {
        ground: { stroke: { color: design.style.secondary, width: 1.25 } },
        color: design.style.secondaryInk
      })
    )
};
