import { openPdf } from './pdf-engine.ts';
import { Unreadable } from './unreadable.ts';

export type Pixels = { data: Uint8ClampedArray; width: number; height: number };

type Limits = { largestSide: number; mostPages: number };

/** The first pages of a PDF on white paper, with what is written into its forms. Nothing of what can't be opened or drawn. */
export async function* drawPages(
  bytes: Uint8Array,
  { largestSide, mostPages }: Limits
): AsyncGenerator<Pixels> {
  const { engine, document, failed, close } = await openPdf(bytes);
  try {
    const count = document ? engine.FPDF_GetPageCount(document) : 0;
    for (let index = 0; index < Math.min(count, mostPages); index += 1) {
      const page = engine.FPDF_LoadPage(document, index);
      if (!page) continue;
      const size = [engine.FPDF_GetPageWidthF(page), engine.FPDF_GetPageHeightF(page)] as const;
      const scale = Math.min(3, largestSide / Math.max(...size));
      const [width, height] = [
        Math.max(1, Math.round(size[0] * scale)),
        Math.max(1, Math.round(size[1] * scale))
      ];
      const bitmap = engine.FPDFBitmap_Create(width, height, 0);
      engine.FPDFBitmap_FillRect(bitmap, 0, 0, width, height, 0xffffffff);
      // Colours in the order of a picture, with what is written on the page.
      engine.FPDF_RenderPageBitmap(bitmap, page, 0, 0, width, height, 0, 0x10 | 0x01);
      const start = engine.FPDFBitmap_GetBuffer(bitmap);
      const data = new Uint8ClampedArray(engine.pdfium.HEAPU8.slice(start, start + width * height * 4));
      engine.FPDFBitmap_Destroy(bitmap);
      engine.FPDF_ClosePage(page);
      for (let alpha = 3; alpha < data.length; alpha += 4) data[alpha] = 255;
      yield { data, width, height };
    }
  } catch (error) {
    if (!(failed(error) instanceof Unreadable)) throw error;
  } finally {
    close();
  }
}
