import { mix, white } from '../colors.ts';
import type { Layout } from '../design.ts';
import { amountBox, closingSums } from '../closing.ts';
import { detailsOf, documentTitle, factGrid, heading, titled } from '../facts.ts';
import { buyer, mark, sellerDetails } from '../parties.ts';
import { Paper } from '../paper.ts';
import { framed, nothing, qrCode, stack, text, type Placed } from '../pieces.ts';

const railWidth = 150;
const railPadding = 18;
const railTop = 40;
const codeMargin = 7;
const codeSize = railWidth - 2 * (railPadding + codeMargin);

/** A rail carries the company, the dates and the payment; the page beside it belongs to the buyer and the lines. */
export const sidebar: Layout = {
  margins: { left: railWidth + 26, right: 32 },
  paint(paper, design, isFirst) {
    const { style, content } = design;
    const color = style.onSecondary;
    paper.ground(0, 0, railWidth, paper.height, { fill: style.secondary });
    if (!isFirst) return;
    const rail = stack(
      [
        mark(design, { color }),
        sellerDetails(design, { color }),
        factGrid(detailsOf(design), { most: 1, color, size: 8.5 }),
        content.payment.length
          ? titled(content.words.payment, color, factGrid(content.payment, { most: 1, color, size: 7.5 }))
          : nothing,
        content.qr
          ? stack(
              [
                framed(
                  qrCode(content.qr, codeSize),
                  { fill: white, radius: 4 },
                  { x: codeMargin, y: codeMargin }
                ),
                text(content.words.scan, { size: 7, color })
              ],
              4
            )
          : nothing
      ],
      20
    );
    // It can't go on on the next page, so what is too long gets smaller letters.
    const place = (scale: number): Placed => {
      const placed = rail(new Paper(paper.document, scale), railWidth - 2 * railPadding);
      return placed.height > paper.height - 2 * railTop && scale > 0.5 ? place(scale * 0.95) : placed;
    };
    place(paper.scale).draw(railPadding, railTop);
  },
  opening: (design) => {
    const quiet = design.style.accentInk;
    return [
      documentTitle(design, { size: 28, quiet }),
      stack([heading(design.content.words.buyer, quiet), buyer(design, { quiet, nameSize: 13 })], 3)
    ];
  },
  table: ({ style }) => ({
    head: { fill: mix(style.secondary, white, 0.12), color: style.secondaryInk },
    row: { color: mix(style.secondary, white, 0.25), width: 0.5 },
    end: { color: style.secondary, width: 1 },
    size: 8
  }),
  closing: (design) =>
    closingSums(
      design,
      amountBox(design, { ground: { fill: design.style.secondary }, color: design.style.onSecondary })
    )
};
