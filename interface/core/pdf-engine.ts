import { createPdfiumEngine } from '@embedpdf/engines/pdfium-worker-engine';
import { pdfEngineFile } from './pdf-engine-file.ts';

const startEngine = () => createPdfiumEngine(pdfEngineFile(), { fontFallback: null });

let engine: ReturnType<typeof startEngine> | undefined;

/** Reads and draws PDFs in a worker of its own; everything that shows some shares it. */
export const pdfEngine = () => (engine ??= startEngine());

/** Another one for a longer work, which would wait until the first has drawn each field of a large form. */
export async function withOwnEngine<Result>(work: (own: ReturnType<typeof startEngine>) => Promise<Result>) {
  const own = startEngine();
  try {
    return await work(own);
  } finally {
    own.destroy();
  }
}
