import type { Rect } from '@embedpdf/models';
import { annotationsOf, fieldsOf, nameIn, numbersIn, openPdf, shownBox } from '#documents/pdf/pdf-objects.ts';

/** Where a signature shows, on the page as it is stored. */
export type SignatureLook = { pageIndex: number; rect: Rect };

export async function findSignatureLooks(pdf: Uint8Array): Promise<SignatureLook[]> {
  const document = await openPdf(pdf);
  const signatures = new Set(
    fieldsOf(document)
      .filter(({ dictionary }) => nameIn(dictionary, 'FT') === 'Sig')
      .flatMap(({ widgets }) => widgets.map(({ reference }) => reference))
  );
  return document.getPages().flatMap((page, pageIndex) => {
    const { x, y, height: pageHeight } = shownBox(page);
    return annotationsOf(document, pageIndex).flatMap(({ reference, dictionary }) => {
      const [left = 0, bottom = 0, right = 0, top = 0] = numbersIn(dictionary, 'Rect');
      const size = { width: Math.abs(right - left), height: Math.abs(top - bottom) };
      if (!signatures.has(reference) || size.width < 1 || size.height < 1) return [];
      const origin = { x: Math.min(left, right) - x, y: y + pageHeight - Math.max(bottom, top) };
      return [{ pageIndex, rect: { origin, size } }];
    });
  });
}
