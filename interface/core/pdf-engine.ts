import { createPdfiumEngine } from '@embedpdf/engines/pdfium-worker-engine';
import { pdfEngineFile } from './pdf-engine-file.ts';

let engine: ReturnType<typeof createPdfiumEngine> | undefined;

/** Reads and draws PDFs in a worker of its own; everything that shows some shares it. */
export const pdfEngine = () => (engine ??= createPdfiumEngine(pdfEngineFile(), { fontFallback: null }));
