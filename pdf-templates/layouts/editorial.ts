import type { Layout } from '../design.ts';
import { amount, closing } from '../closing.ts';
import { detailsOf, documentTitle, factGrid, heading, titled } from '../facts.ts';
import { buyer, mark, sellerDetails } from '../parties.ts';
import { columns, nothing, rule, stack } from '../pieces.ts';

/** Set like the first page of a magazine: a huge title over a grid of strong rules. */
export const editorial: Layout = {
  top: 34,
  opening: (design) => {
    const { style, content } = design;
    const quiet = style.accentInk;
    const strong = rule({ color: style.secondary, width: 2 });
    return [
      columns([mark(design), sellerDetails(design, { quiet, align: 'right' })]),
      documentTitle(design, { size: 52, quiet }),
      factGrid(detailsOf(design), { most: 5, quiet, size: 10, cell: (cell) => stack([strong, cell], 5) }),
      stack([strong, titled(content.words.buyer, quiet, buyer(design, { quiet, nameSize: 16 }))], 5)
    ];
  },
  table: ({ style }) => ({
    head: {
      color: style.secondaryInk,
      above: { color: style.secondary, width: 2 },
      below: { color: style.secondary, width: 0.5 }
    },
    row: { color: style.secondary, width: 0.25 },
    end: { color: style.secondary, width: 2 },
    padding: 6
  }),
  closing: (design) => {
    const { style, content } = design;
    const huge = stack([
      heading(content.payableLabel, style.accentInk, 'right'),
      amount(design, { size: 32, color: style.secondaryInk })
    ]);
    return closing(design, style.showAmountBox ? huge : nothing);
  }
};
