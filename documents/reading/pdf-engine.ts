import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { init, type WrappedPdfiumModule } from '@embedpdf/pdfium';

let engine: Promise<WrappedPdfiumModule> | undefined;

/** The engine that also draws the PDFs of the page, for programs without one. */
export const loadPdfEngine = () => (engine ??= load());

async function load() {
  const program = createRequire(import.meta.url).resolve('@embedpdf/pdfium/pdfium.wasm');
  const bytes = await readFile(program);
  const loaded = await init({ wasmBinary: new Uint8Array(bytes).buffer });
  loaded.PDFiumExt_Init();
  return loaded;
}
