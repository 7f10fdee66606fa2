import { ink, white } from './colors.ts';
import type { Party } from './content.ts';
import type { Design } from './design.ts';
import { nothing, picture, stack, text, type Colors, type Piece } from './pieces.ts';

const marks = {
  none: { letters: 11, picture: 0 },
  small: { letters: 14, picture: 34 },
  medium: { letters: 18, picture: 50 },
  large: { letters: 23, picture: 70 }
};

export const hasLetterhead = ({ style }: Design) =>
  style.headerMode === 'letterhead' && style.headerImage !== '';
const hasLogo = ({ style, logo }: Design) => Boolean(logo) && style.logoSize !== 'none';

/** The company's own head of paper, in place of the mark that a template would draw. */
export const letterhead = (design: Design): Piece =>
  hasLetterhead(design) ? picture(design.style.headerImage, { maxHeight: 100 }) : nothing;

/** The company's logo, or its name where it has none. */
export function mark(design: Design, { color = design.style.secondaryInk, align }: Colors = {}): Piece {
  if (hasLetterhead(design)) return nothing;
  const size = marks[design.style.logoSize] ?? marks.small;
  if (hasLogo(design)) {
    // Logos are made for white paper; most of them can't be seen on a dark ground.
    const margin = color === white ? 7 : 0;
    return picture(design.logo, { maxHeight: size.picture, maxWidth: 220, align, margin });
  }
  const { name } = design.content.seller;
  const letters = name.length > 40 ? size.letters * 0.8 : size.letters;
  return text(name, { size: letters, bold: true, color, align, leading: 1.2, maxLines: 7 });
}

const particulars = ({ lines, ids }: Party, { color = ink, quiet = color, align }: Colors): Piece[] => [
  ...lines.map((line) => text(line, { size: 8.5, color, align, maxLines: 3 })),
  ...ids.map(({ label, value }) =>
    text(`${label}: ${value}`, { size: 8.5, color: quiet, align, maxLines: 2 })
  )
];

/** Address and numbers of the seller, and his name unless his mark has told it. */
export function sellerDetails(design: Design, colors: Colors = {}): Piece {
  const { seller } = design.content;
  if (!design.style.showCompanyDetails) return nothing;
  const isNamed = !hasLetterhead(design) && !hasLogo(design);
  const { color, align } = colors;
  return stack([
    isNamed ? nothing : text(seller.name, { size: 8.5, bold: true, color, align, maxLines: 5 }),
    ...particulars(seller, colors)
  ]);
}

export function buyer(
  { content }: Design,
  { nameSize = 11, ...colors }: Colors & { nameSize?: number } = {}
): Piece {
  const { color, align } = colors;
  return stack([
    text(content.buyer.name, { size: nameSize, bold: true, color, align, maxLines: 7 }),
    ...particulars(content.buyer, colors)
  ]);
}
