import type { PDFPage } from '@cantoo/pdf-lib';

/** In points from the top-left corner of the page as it is shown. */
export type SignatureBox = { x: number; y: number; width: number; height: number };

/**
 * Where the box lies on the page as it is stored, which may be turned and cut: [left, bottom, right, top],
 * and the turn that its content needs to stand upright.
 */
export function placeOnPage(page: PDFPage, { x, y, width, height }: SignatureBox) {
  const { x: left, y: bottom, width: pageWidth, height: pageHeight } = page.getCropBox();
  const right = left + pageWidth;
  const top = bottom + pageHeight;

  switch (((page.getRotation().angle % 360) + 360) % 360) {
    case 90:
      return {
        rectangle: [left + y, bottom + x, left + y + height, bottom + x + width],
        turn: [0, 1, -1, 0, 0, 0] as Matrix
      };
    case 180:
      return {
        rectangle: [right - x - width, bottom + y, right - x, bottom + y + height],
        turn: [-1, 0, 0, -1, 0, 0] as Matrix
      };
    case 270:
      return {
        rectangle: [right - y - height, top - x - width, right - y, top - x],
        turn: [0, -1, 1, 0, 0, 0] as Matrix
      };
    default:
      return {
        rectangle: [left + x, top - y - height, left + x + width, top - y],
        turn: [1, 0, 0, 1, 0, 0] as Matrix
      };
  }
}

type Matrix = [number, number, number, number, number, number];
