import { mix, white } from '../colors.ts';
import type { Layout } from '../design.ts';
import { amountBox, closing } from '../closing.ts';
import { detailsOf, documentTitle, factList, titled } from '../facts.ts';
import { buyer, mark, sellerDetails } from '../parties.ts';
import { columns, rule, stack } from '../pieces.ts';

/** Company left, document right, buyer below: where everybody looks for them. */
export const classic: Layout = {
  opening: (design) => {
    const { style, content } = design;
    const quiet = style.accentInk;
    return [
      columns([
        stack([mark(design), sellerDetails(design, { quiet })], 5),
        stack(
          [
            documentTitle(design, { size: 22, align: 'right', quiet }),
            factList(detailsOf(design), { quiet, isSpread: true, gap: 2 })
          ],
          10
        )
      ]),
      stack(
        [
          rule({ color: style.secondary, width: 1.5 }),
          titled(content.words.buyer, quiet, buyer(design, { quiet, nameSize: 12 }))
        ],
        10
      )
    ];
  },
  table: ({ style }) => ({
    head: {
      fill: mix(style.secondary, white, 0.12),
      color: style.secondaryInk,
      below: { color: style.secondary, width: 1 }
    },
    row: { color: mix(style.secondary, white, 0.22), width: 0.5 },
    end: { color: style.secondary, width: 1 }
  }),
  closing: (design) =>
    closing(
      design,
      amountBox(design, {
        ground: { fill: mix(design.style.secondary, white, 0.12) },
        color: design.style.secondaryInk
      })
    )
};
