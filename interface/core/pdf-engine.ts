import { createPdfiumEngine } from '@embedpdf/engines/pdfium-worker-engine';
import pdfiumUrl from '@embedpdf/pdfium/pdfium.wasm?url';

let engine: ReturnType<typeof createPdfiumEngine> | undefined;

/** Reads and draws PDFs in a worker of its own; everything that shows some shares it. */
export const pdfEngine = () =>
  (engine ??= createPdfiumEngine(new URL(pdfiumUrl, location.href).href, { fontFallback: null }));
