import { mix, white } from '../colors.ts';
import type { Layout } from '../design.ts';
import { amountBox, closing } from '../closing.ts';
import { detailsOf, documentTitle, factList, heading } from '../facts.ts';
import { buyer, hasLetterhead, mark, sellerDetails } from '../parties.ts';
import { band, cards, columns, nothing, stack } from '../pieces.ts';

/** Dark blocks from head to total. */
export const executive: Layout = {
  top: 0,
  opening: (design) => {
    const { style, content } = design;
    const color = style.onSecondary;
    const quiet = style.accentInk;
    return [
      stack([
        band(
          columns(
            [
              stack([mark(design, { color }), sellerDetails(design, { color })], 6),
              documentTitle(design, { size: 28, color, align: 'right' })
            ],
            { align: 'middle', widths: ['rest', 240] }
          ),
          style.secondary,
          { y: hasLetterhead(design) ? 18 : 30 }
        ),
        band(nothing, style.accent, { y: 2.5 })
      ]),
      stack([
        cards(
          [heading(content.words.buyer, color), heading(content.title, color)],
          { fill: style.secondary },
          { x: 12, y: 5, gap: 16 }
        ),
        cards(
          [buyer(design, { quiet }), factList(detailsOf(design), { quiet, isSpread: true, gap: 3 })],
          { fill: mix(style.secondary, white, 0.06) },
          { x: 12, y: 11, gap: 16 }
        )
      ])
    ];
  },
  table: ({ style }) => ({
    head: { fill: style.secondary, color: style.onSecondary },
    row: { color: mix(style.secondary, white, 0.15), width: 0.5 },
    end: { color: style.secondary, width: 1.5 },
    padding: 6
  }),
  closing: (design) =>
    stack(
      [
        closing(design),
        amountBox(design, {
          ground: { fill: design.style.secondary },
          color: design.style.onSecondary,
          size: 22
        })
      ],
      14
    )
};
