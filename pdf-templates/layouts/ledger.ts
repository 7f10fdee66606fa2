import { mix, white } from '../colors.ts';
import type { Design, Layout } from '../design.ts';
import { payment, sums, sumsWidth } from '../closing.ts';
import { detailsOf, documentTitle, factList, titled } from '../facts.ts';
import { buyer, mark, sellerDetails } from '../parties.ts';
import { cells, columns, doubleRule, nothing, stack, text, type Piece } from '../pieces.ts';

const lineOf = ({ style }: Design) => ({ color: mix(style.secondary, white, 0.45), width: 0.5 });

/** What the tax authority asks for: base and tax at each rate. */
function taxSummary(design: Design): Piece {
  const { words, taxGroups } = design.content;
  const row = (texts: string[], bold?: boolean) =>
    columns(
      texts.map((words, index) => text(words, { size: 8, bold, align: index ? 'right' : 'left' })),
      { widths: [44, 'rest', 'rest'], gap: 8 }
    );
  return stack(
    [
      row([words.tax, words.net, words.taxAmount], true),
      ...taxGroups.map((group) => row([group.rate, group.base, group.tax]))
    ],
    2
  );
}

/** Precise columns, and every sum closed as in the books. */
export const ledger: Layout = {
  margins: { left: 34, right: 34 },
  top: 34,
  opening: (design) => {
    const { style, content } = design;
    const quiet = style.accentInk;
    return [
      stack(
        [
          columns([mark(design), documentTitle(design, { size: 18, align: 'right', quiet })], {
            align: 'bottom'
          }),
          doubleRule(style.secondary)
        ],
        8
      ),
      cells(
        [
          titled(content.words.seller, quiet, sellerDetails(design, { quiet })),
          titled(content.words.buyer, quiet, buyer(design, { quiet, nameSize: 8.5 })),
          factList(detailsOf(design), { quiet, isSpread: true, size: 8 })
        ].filter((piece) => piece !== nothing),
        { stroke: lineOf(design), padding: 8 }
      )
    ];
  },
  table: (design) => {
    const line = lineOf(design);
    const strong = { color: design.style.secondary, width: 1 };
    return {
      head: {
        fill: mix(design.style.secondary, white, 0.1),
        color: design.style.secondaryInk,
        above: strong,
        below: strong
      },
      row: { ...line, width: 0.3 },
      column: line,
      end: strong,
      size: 7.5,
      padding: 3.5,
      detailed: true
    };
  },
  closing: (design) =>
    columns(
      [
        stack(
          [
            payment(design),
            titled(design.content.words.taxSummary, design.style.accentInk, taxSummary(design))
          ],
          12
        ),
        sums(design, { isClosed: true })
      ],
      { widths: ['rest', sumsWidth], gap: 28 }
    )
};
