import { createPdfiumEngine } from '@embedpdf/engines/pdfium-worker-engine';
import type { PdfEngine } from '@embedpdf/models';
import { pdfEngineFile } from './pdf-engine-file.ts';

const startEngine = () =>
  placeByPaper(workInOrder(createPdfiumEngine(pdfEngineFile(), { fontFallback: null })));

/**
 * Of equally urgent tasks the engine does that one first whose name begins with the lower number. By itself it names them at
 * random, and now and then writes a note after the file that should hold it.
 */
export function workInOrder<Engine>(engine: Engine): Engine {
  const { workerQueue } = engine as { workerQueue: { generateId: () => string } };
  let count = 0;
  workerQueue.generateId = () => String((count += 1));
  return engine;
}

/**
 * Some files crop a page to more than its paper. The engine draws the paper, but would place notes and marks as if all of the
 * other were to be seen.
 */
export function placeByPaper<Engine extends Pick<PdfEngine, 'openDocumentBuffer'>>(engine: Engine): Engine {
  const open = engine.openDocumentBuffer.bind(engine);
  engine.openDocumentBuffer = (...file) => {
    const opening = open(...file);
    opening.wait(
      ({ pages }) => {
        for (const { boxes } of pages) {
          if (!boxes) continue;
          const { crop, media } = boxes;
          crop.left = Math.max(crop.left, media.left);
          crop.bottom = Math.max(crop.bottom, media.bottom);
        }
      },
      () => {}
    );
    return opening;
  };
  return engine;
}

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
