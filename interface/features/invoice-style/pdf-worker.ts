import { createPdfBuilder, type PaperOtpremnicaOrder } from '#pdf-templates/builder.ts';
import type { PrintedInvoice } from '#pdf-templates/printed-invoice.ts';

export type PdfOrder =
  | { id: number; kind: 'invoice'; order: PrintedInvoice }
  | { id: number; kind: 'paper-despatch'; order: PaperOtpremnicaOrder };
export type PdfAnswer = { id: number; pdf: Uint8Array<ArrayBuffer> } | { id: number; error: string };

const builder = createPdfBuilder(async (file) => {
  const answer = await fetch(file);
  if (!answer.ok) throw new Error(`${file.pathname} could not be loaded.`);
  return new Uint8Array(await answer.arrayBuffer());
});

addEventListener('message', async ({ data }: MessageEvent<PdfOrder>) => {
  try {
    const pdf = await (data.kind === 'invoice'
      ? builder.generateInvoice(data.order)
      : builder.generatePaperOtpremnica(data.order));
    postMessage({ id: data.id, pdf } satisfies PdfAnswer);
  } catch (error) {
    postMessage({ id: data.id, error: String(error) } satisfies PdfAnswer);
  }
});
