import { ink } from './colors.ts';
import type { Design } from './design.ts';
import { factList, titled } from './facts.ts';
import type { Ground } from './paper.ts';
import {
  columns,
  doubleRule,
  framed,
  nothing,
  qrCode,
  space,
  stack,
  text,
  title,
  type Piece
} from './pieces.ts';

/** The side of the page on which the sums stand. */
export const sumsWidth = 236;

/** Where and how to pay, with the code for the buyer's phone. */
export function payment({ content, style }: Design): Piece {
  const { words, payment: facts, qr } = content;
  const quiet = style.accentInk;
  const account = titled(words.payment, quiet, factList(facts, { quiet }));
  const code = columns([qrCode(qr, 74), text(qr && words.scan, { size: 7, color: quiet })], {
    widths: [74, 'rest'],
    gap: 8,
    align: 'bottom'
  });
  return facts.length ? stack([account, code], 8) : nothing;
}

/** The way from the lines to the amount, which closes it where no box shows it. */
export function sums(design: Design, { isClosed = !design.style.showAmountBox } = {}): Piece {
  const { content } = design;
  const rows = stack(
    content.sums.map(({ label, value }) =>
      columns([text(label, { size: 8.5 }), title(value, { size: 8.5, align: 'right', leading: 1.4 })], {
        widths: ['rest', 100],
        gap: 8
      })
    ),
    2
  );
  if (!isClosed || !content.payable) return rows;
  const last = columns(
    [text(content.payableLabel, { size: 10.5, bold: true }), amount(design, { size: 10.5, color: ink })],
    { widths: ['rest', 130], gap: 8 }
  );
  return stack([rows, space(4), last, space(2), doubleRule(ink)]);
}

/** The amount that matters, on one line however long it is. */
export const amount = ({ content }: Design, { size, color }: { size: number; color: string }): Piece =>
  title(content.payable, {
    size,
    bold: true,
    color,
    align: 'right',
    leading: 1.25
  });

type BoxLook = { ground: Ground; color: string; size?: number; isStacked?: boolean };

/** The amount on a ground of its own, its word beside it or above it. */
export function amountBox(design: Design, { ground, color, size = 16, isStacked }: BoxLook): Piece {
  if (!design.style.showAmountBox || !design.content.payable) return nothing;
  const label = text(design.content.payableLabel, {
    size: 8.5,
    bold: true,
    color,
    align: isStacked ? 'right' : 'left'
  });
  const figures = amount(design, { size, color });
  const inner = isStacked
    ? stack([label, figures], 1)
    : columns([label, figures], { widths: [80, 'rest'], align: 'middle', gap: 8 });
  return framed(inner, ground, { x: 12, y: 9 });
}

/** Payment on the left; sums and amount on the right. */
export const closing = (design: Design, box = nothing): Piece =>
  columns([payment(design), stack([sums(design), box], 10)], { widths: ['rest', sumsWidth], gap: 28 });

/** Only the sums, where payment stands elsewhere. */
export const closingSums = (design: Design, box: Piece): Piece =>
  columns([nothing, stack([sums(design), box], 10)], { widths: ['rest', sumsWidth] });
