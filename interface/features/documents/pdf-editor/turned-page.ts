import type { PdfPageObject, Size } from '@embedpdf/models';

type Page = Pick<PdfPageObject, 'size' | 'rotation'>;

/** The viewer works on pages as they are stored; many a scan is turned only to be looked at. */
export const shownSize = ({ size, rotation }: Page): Size =>
  rotation % 2 === 0 ? size : { width: size.height, height: size.width };

/** Turns a stored page around so that it stands as it is read. */
export function turnFor({ size: { width, height }, rotation }: Page, zoom: number) {
  const [across, down] = (
    [
      [0, 0],
      [height, 0],
      [width, height],
      [0, width]
    ] as const
  )[rotation];
  return `translate(${across * zoom}px, ${down * zoom}px) rotate(${rotation * 90}deg)`;
}
