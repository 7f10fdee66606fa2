/** How large a visible electronic signature is, in points. */
export const signatureBox = { width: 190, height: 48 };

/** Counted from 1, and measured from the upper left corner of the page. */
export type SignaturePlace = { page: number; x: number; y: number };

/** A document tells whoever signs it where it has kept a place free. */
export const signaturePlaceKey = 'SignaturePlace';
export const writeSignaturePlace = ({ page, x, y }: SignaturePlace) =>
  [page, Math.floor(x), Math.floor(y)].join(' ');

export function readSignaturePlace(text: string | undefined): SignaturePlace | undefined {
  const [, page, x, y] = /^(\d+) (\d+) (\d+)$/.exec(text ?? '') ?? [];
  return page ? { page: Number(page), x: Number(x), y: Number(y) } : undefined;
}
