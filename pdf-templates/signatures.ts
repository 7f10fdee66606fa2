import { ink } from './colors.ts';
import type { Design } from './design.ts';
import { columns, nothing, picture, rule, space, stack, text, type Piece } from './pieces.ts';

/** Where both sides sign. The issuer's side may carry the stored signature and stamp. */
export function signatures({ content, style }: Design): Piece {
  const { words } = content;
  if (!style.showSignatureLines && !style.useFacsimile) return nothing;
  const quiet = { size: 7.5, color: style.accentInk };

  const side = (title: string, signed: Piece, name: string, date: string) =>
    stack(
      [
        signed,
        rule({ color: ink, width: 0.5 }),
        text(title, { size: 8.5, bold: true }),
        style.showSignatureName ? text(`${words.name}: ${name}`, quiet) : nothing,
        style.showSignatureDate ? text(`${words.date}: ${date}`, quiet) : nothing
      ],
      2
    );
  const facsimile = style.useFacsimile
    ? columns(
        [
          picture(style.signatureImage, { maxHeight: 38 }),
          picture(style.stampImage, { maxHeight: 54, align: 'right' })
        ],
        { align: 'bottom', gap: 8 }
      )
    : nothing;
  const blank = '_'.repeat(16);
  const issuer: Piece = (paper, width) => {
    const signed = facsimile(paper, width);
    return signed.height ? signed : space(34)(paper, width);
  };
  return columns(
    [
      side(words.issuedBy, issuer, content.author || blank, content.issuedOn),
      style.showSignatureLines ? side(words.receivedBy, space(34), blank, blank) : nothing
    ],
    { gap: 60, align: 'bottom' }
  );
}
