import { createPdfiumEngine } from '@embedpdf/engines/pdfium-worker-engine';
import pdfiumUrl from '@embedpdf/pdfium/pdfium.wasm?url';

const address = () => new URL(pdfiumUrl, location.href).href;
let engine: ReturnType<typeof createPdfiumEngine> | undefined;

/** Reads and draws PDFs in a worker of its own; everything that shows some shares it. */
export const pdfEngine = () => (engine ??= createPdfiumEngine(address(), { fontFallback: null }));

/** Leaves the engine's large part in the browser's cache, where its worker finds it. */
export async function fetchPdfEngine() {
  if (!engine) await (await fetch(address(), { priority: 'low' })).arrayBuffer();
}
