import { createPdfiumEngine } from '@embedpdf/engines/pdfium-worker-engine';
import pdfiumUrl from '@embedpdf/pdfium/pdfium.wasm?url';

type Engine = ReturnType<typeof createPdfiumEngine>;
type Measure = (pageWidth: number) => { scale: number; ratio: number };

/** Turns first pages of PDFs into pictures. */
export class PdfPages {
  readonly #engine: Engine = createPdfiumEngine(new URL(pdfiumUrl, location.href).href, {
    fontFallback: null
  });
  #documents = 0;

  /** Nothing comes back once `isWanted` says that nobody waits for the picture any more. */
  async drawFirstPage(
    pdf: Uint8Array,
    measure: Measure,
    isWanted = () => true
  ): Promise<ImageData | undefined> {
    const id = `page-${(this.#documents += 1)}`;
    const document = await this.#engine.openDocumentBuffer({ id, content: pdf.slice().buffer }).toPromise();
    try {
      const page = document.pages[0];
      if (!page || !isWanted()) return;
      const { scale, ratio } = measure(page.size.width);
      const { data, width, height } = await this.#engine
        .renderPageRaw(document, page, { scaleFactor: scale, dpr: ratio })
        .toPromise();
      return isWanted() ? new ImageData(new Uint8ClampedArray(data), width, height) : undefined;
    } finally {
      await this.#engine.closeDocument(document).toPromise();
    }
  }

  close() {
    this.#engine.destroy?.();
  }
}

/** Puts a picture on a canvas as it is, point by point. */
export function showPicture(canvas: HTMLCanvasElement, picture: ImageData) {
  canvas.width = picture.width;
  canvas.height = picture.height;
  canvas.getContext('2d')?.putImageData(picture, 0, 0);
}
