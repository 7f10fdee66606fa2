import { mix, white } from '../colors.ts';
import type { Layout } from '../design.ts';
import { amountBox, closing } from '../closing.ts';
import { detailsOf, documentTitle, factList, titled } from '../facts.ts';
import { buyer, mark, sellerDetails } from '../parties.ts';
import { cards, columns, stack } from '../pieces.ts';

/** Serif letters on soft grounds with room around them. */
export const studio: Layout = {
  margins: { left: 46, right: 46 },
  top: 46,
  opening: (design) => {
    const { style, content } = design;
    const quiet = style.secondaryInk;
    return [
      columns([
        stack([mark(design), sellerDetails(design, { quiet })], 6),
        documentTitle(design, { size: 24, align: 'right', quiet })
      ]),
      cards(
        [
          titled(content.words.buyer, quiet, buyer(design, { quiet }), 5),
          factList(detailsOf(design), { quiet, isSpread: true, gap: 4, size: 8 })
        ],
        { fill: mix(style.secondary, white, 0.08), radius: 12 },
        { x: 16, y: 14, gap: 14 }
      )
    ];
  },
  table: ({ style }) => ({
    head: { fill: mix(style.secondary, white, 0.16), color: style.secondaryInk },
    row: { color: mix(style.secondary, white, 0.2), width: 0.5 },
    size: 8,
    padding: 7
  }),
  closing: (design) =>
    closing(
      design,
      amountBox(design, {
        ground: { fill: design.style.secondary, radius: 12 },
        color: design.style.onSecondary,
        size: 18,
        isStacked: true
      })
    )
};
