import { drawPdf, type PdfOrder } from './pdf-drawing.ts';

addEventListener('message', ({ data }: MessageEvent<PdfOrder>) => {
  drawPdf(data).then(postMessage, (error: unknown) => postMessage(String(error)));
});
