import { pdfEngine } from '#core/pdf-engine.ts';

type Measure = (pageWidth: number) => { scale: number; ratio: number };

/** Nothing comes back once `isWanted` says that nobody waits for the picture any more. */
export async function drawFirstPage(
  pdf: Uint8Array,
  measure: Measure,
  isWanted: () => boolean
): Promise<ImageData | undefined> {
  const engine = pdfEngine();
  const document = await engine
    .openDocumentBuffer({ id: crypto.randomUUID(), content: pdf.slice().buffer })
    .toPromise();
  try {
    const page = document.pages[0];
    if (!page || !isWanted()) return;
    const { scale, ratio } = measure(page.size.width);
    const { data, width, height } = await engine
      .renderPageRaw(document, page, { scaleFactor: scale, dpr: ratio })
      .toPromise();
    return isWanted() ? new ImageData(new Uint8ClampedArray(data), width, height) : undefined;
  } finally {
    await engine.closeDocument(document).toPromise();
  }
}

/** Puts a picture on a canvas as it is, point by point. */
export function showPicture(canvas: HTMLCanvasElement, picture: ImageData) {
  canvas.width = picture.width;
  canvas.height = picture.height;
  canvas.getContext('2d')?.putImageData(picture, 0, 0);
}
