import { mix, white } from '../colors.ts';
import type { Layout } from '../design.ts';
import { amount, closing } from '../closing.ts';
import { detailsOf, documentTitle, factGrid, heading, titled } from '../facts.ts';
import { buyer, mark, sellerDetails } from '../parties.ts';
import { columns, nothing, rule, stack } from '../pieces.ts';

/** Room, fine lines, and one large figure. */
export const minimal: Layout = {
  margins: { left: 54, right: 54 },
  top: 54,
  opening: (design) => {
    const { style, content } = design;
    const quiet = style.accentInk;
    const hairline = rule({ color: mix(style.secondary, white, 0.35), width: 0.4 });
    return [
      mark(design),
      documentTitle(design, { size: 30, quiet }),
      stack([hairline, factGrid(detailsOf(design), { most: 5, quiet })], 10),
      stack(
        [
          hairline,
          columns([
            titled(content.words.buyer, quiet, buyer(design, { quiet, nameSize: 9.5 })),
            titled(content.words.seller, quiet, sellerDetails(design, { quiet }))
          ])
        ],
        10
      )
    ];
  },
  table: ({ style }) => ({
    head: { color: style.secondaryInk, below: { color: style.secondaryInk, width: 0.75 } },
    row: { color: mix(style.secondary, white, 0.2), width: 0.4 },
    end: { color: style.secondaryInk, width: 0.75 },
    padding: 7
  }),
  closing: (design) => {
    const { style, content } = design;
    const large = stack([
      heading(content.payableLabel, style.accentInk, 'right'),
      amount(design, { size: 26, color: style.secondaryInk })
    ]);
    return closing(design, style.showAmountBox ? large : nothing);
  }
};
