import { createPdfBuilder, type PdfBuilder } from '#pdf-templates/builder.ts';

export type PdfKind = keyof PdfBuilder;
export type PdfOrder = { id: number; kind: PdfKind; order: unknown };
export type PdfAnswer = { id: number; pdf: Uint8Array<ArrayBuffer> } | { id: number; error: string };

const builder = createPdfBuilder(async (file) => {
  const answer = await fetch(file);
  if (!answer.ok) throw new Error(`${file.pathname} could not be loaded.`);
  return new Uint8Array(await answer.arrayBuffer());
});

addEventListener('message', async ({ data: { id, kind, order } }: MessageEvent<PdfOrder>) => {
  try {
    const pdf = await builder[kind](order as never);
    postMessage({ id, pdf } satisfies PdfAnswer);
  } catch (error) {
    postMessage({ id, error: String(error) } satisfies PdfAnswer);
  }
});
