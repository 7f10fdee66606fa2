import type { Fact } from './content.ts';
import type { Design, Layout } from './design.ts';
import { Pages } from './pages.ts';
import type { Paper } from './paper.ts';
import { letterhead } from './parties.ts';
import { columns, nothing, padded, stack, text, type Piece } from './pieces.ts';
import { signatureBox, signaturePlaceKey, writeSignaturePlace } from './signature-place.ts';
import { signatures } from './signatures.ts';
import { layTable } from './table.ts';

const margin = 40;
/** Between the document and an electronic signature below it. */
const signatureGap = 10;

/** All templates tell the same things in the same order; a layout says how they look. */
export function drawDocument(paper: Paper, design: Design, layout: Layout) {
  const { content, style } = design;
  const { left = margin, right = margin } = layout.margins ?? {};
  const footer = text(style.footerText, { size: 7.5, color: style.accentInk, align: 'center', maxLines: 4 })(
    paper,
    paper.width - left - right
  );
  const footerTop = paper.height - 26 - footer.height;
  const head = letterhead(design);
  const continued = `${content.title} ${content.number}`.trim();
  const pages = new Pages(paper, {
    left,
    right,
    tops: [head === nothing ? (layout.top ?? margin) : 28, 30],
    bottom: paper.height - footerTop + 12,
    continued: padded(
      columns([
        text(continued, { size: 8, bold: true, color: style.secondaryInk, maxLines: 1 }),
        text(content.seller.name, { size: 8, color: style.accentInk, align: 'right', maxLines: 1 })
      ]),
      { bottom: 12 }
    ),
    paint: (isFirst) => layout.paint?.(paper, design, isFirst)
  });

  const below = (gap: number, piece: Piece) => padded(piece, { y: gap * paper.scale, bottom: 0 });
  const heightOf = (piece: Piece) => piece(paper, pages.width).height;
  const closing = below(14, layout.closing(design));
  const tail = [
    closing,
    ...content.remarks.flatMap((remark) => {
      const [first = nothing, ...rest] = remarkLines(paper, pages.width, remark);
      return [below(12, first), ...rest];
    }),
    below(18, signatures(design))
  ];
  const table = layTable(paper, pages.width, design, layout.table(design));
  const all = heightOf(stack(tail));

  const opening = [head, ...layout.opening(design)].filter((piece) => heightOf(piece) > 0);
  const placed = [
    ...opening.map(heightOf),
    table.head.height,
    ...table.rows.map(({ height }) => height),
    all
  ];
  // What is hardly too long for one page rather moves closer together; a point is left for rounding.
  const free = pages.room - 1 - placed.reduce((sum, height) => sum + height);
  // An electronic signature gets its place on the page if that can be had by moving closer, too.
  const signed = signatureBox.height + signatureGap;
  const gap =
    [free - signed, free]
      .map((room) => Math.min(room / opening.length / paper.scale, 18))
      .find((fitting) => fitting >= 9) ?? 18;
  for (const [index, piece] of opening.entries()) pages.place(piece, index ? gap : 0);
  pages.placeTable(table, { sums: heightOf(closing), all }, gap);
  for (const piece of tail) pages.place(piece);

  const { count } = paper.document.bufferedPageRange();
  if (pages.room >= signed) {
    const place = {
      page: count,
      x: paper.width - right - signatureBox.width,
      y: footerTop - 12 - signatureBox.height
    };
    Object.assign(paper.document.info, { [signaturePlaceKey]: writeSignaturePlace(place) });
  }
  for (let page = 0; page < count; page += 1) {
    paper.document.switchToPage(page);
    footer.draw(left, footerTop);
    if (count === 1) continue;
    const words = `${content.words.page} ${page + 1} / ${count}`;
    const letters = { size: 7.5, color: style.accentInk, lineHeight: 10 };
    paper.write(words, paper.width - right - paper.widthOf(words, letters), paper.height - 24, letters);
  }
}

/** A remark may be longer than a page, so its lines are placed one by one. */
function remarkLines(paper: Paper, width: number, { label, value }: Fact): Piece[] {
  const size = 8.5;
  const [first = '', ...rest] = paper.wrap(value, width, { size: size * paper.scale });
  return [
    stack([text(label, { size, bold: true }), text(first, { size })]),
    ...rest.map((line) => text(line, { size }))
  ];
}
