import { mix, white } from '../colors.ts';
import type { Layout } from '../design.ts';
import { amountBox, closing } from '../closing.ts';
import { detailsOf, documentTitle, factList, titled } from '../facts.ts';
import { buyer, hasLetterhead, mark, sellerDetails } from '../parties.ts';
import { band, columns, stack } from '../pieces.ts';

/** The company's colour runs across the page, and again in table and total. */
export const branded: Layout = {
  top: 0,
  opening: (design) => {
    const { style, content } = design;
    const color = style.onSecondary;
    const quiet = style.accentInk;
    return [
      // One head is enough.
      hasLetterhead(design)
        ? sellerDetails(design, { quiet })
        : band(
            columns([mark(design, { color }), sellerDetails(design, { color, align: 'right' })], {
              align: 'middle'
            }),
            style.secondary,
            { y: 26 }
          ),
      columns(
        [
          stack(
            [
              documentTitle(design, { size: 24, quiet }),
              titled(content.words.buyer, quiet, buyer(design, { quiet }))
            ],
            12
          ),
          factList(detailsOf(design), { quiet, isSpread: true, gap: 4 })
        ],
        { widths: ['rest', 230], align: 'bottom', gap: 28 }
      )
    ];
  },
  table: ({ style }) => ({
    head: { fill: style.secondary, color: style.onSecondary },
    row: { color: mix(style.secondary, white, 0.2), width: 0.5 },
    end: { color: style.secondary, width: 1 }
  }),
  closing: (design) =>
    closing(
      design,
      amountBox(design, {
        ground: { fill: design.style.secondary },
        color: design.style.onSecondary
      })
    )
};
