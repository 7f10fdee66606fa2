import { mix, white } from '../colors.ts';
import type { Layout } from '../design.ts';
import { amountBox, closing } from '../closing.ts';
import { detailsOf, documentTitle, factList, titled } from '../facts.ts';
import { buyer, mark, sellerDetails } from '../parties.ts';
import { columns, nothing, rule, stack } from '../pieces.ts';

/** As many lines to a page as can still be read with ease. */
export const compact: Layout = {
  margins: { left: 32, right: 32 },
  top: 28,
  opening: (design) => {
    const { style, content } = design;
    const quiet = style.accentInk;
    return [
      stack(
        [
          columns([mark(design), documentTitle(design, { size: 16, align: 'right', quiet })], {
            align: 'bottom'
          }),
          rule({ color: style.secondary, width: 1 }),
          columns(
            [
              titled(content.words.seller, quiet, sellerDetails(design, { quiet }), 1),
              titled(content.words.buyer, quiet, buyer(design, { quiet, nameSize: 9 }), 1),
              factList(detailsOf(design), { quiet, isSpread: true, size: 8, gap: 0 })
            ].filter((piece) => piece !== nothing),
            { gap: 18 }
          )
        ],
        6
      )
    ];
  },
  table: ({ style }) => ({
    head: { fill: style.secondary, color: style.onSecondary },
    row: { color: mix(style.secondary, white, 0.18), width: 0.35 },
    end: { color: style.secondary, width: 0.75 },
    size: 7.5,
    padding: 1.8
  }),
  closing: (design) =>
    closing(
      design,
      amountBox(design, {
        ground: { fill: mix(design.style.secondary, white, 0.12) },
        color: design.style.secondaryInk,
        size: 13
      })
    )
};
