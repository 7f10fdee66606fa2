import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { init, type WrappedPdfiumModule } from '@embedpdf/pdfium';
import { Unreadable } from './unreadable.ts';

export type PdfEngine = WrappedPdfiumModule;

/** Far more than real documents need; a small file can unpack to any size. */
const mostMemory = 512 * 1024 ** 2;
/** The engine never gives any back: one that has grown beyond this isn't kept. */
const usualMemory = 128 * 1024 ** 2;
const pageOfMemory = 64 * 1024;

let idle: PdfEngine | undefined;

/** The engine that also draws the PDFs of the page, for programs without one. */
async function load() {
  const program = createRequire(import.meta.url).resolve('@embedpdf/pdfium/pdfium.wasm');
  const bytes = await readFile(program);
  const settings = {
    wasmBinary: new Uint8Array(bytes).buffer,
    // Its environment names the program, by its path if by nothing else, and takes no letter beyond Latin-1.
    thisProgram: 'velmora',
    // What is wrong with a file is thrown, too.
    printErr: () => {}
  };
  const loaded = await init(settings);
  const { memory } = loaded.pdfium.wasmExports as unknown as { memory: WebAssembly.Memory };
  memory.grow = (pages) => {
    if (memory.buffer.byteLength + pages * pageOfMemory > mostMemory) throw new RangeError('Too much memory');
    return WebAssembly.Memory.prototype.grow.call(memory, pages);
  };
  loaded.PDFiumExt_Init();
  return loaded;
}

/**
 * A PDF in an engine of its own until it is closed; `document` is 0 where it can't be opened. What goes wrong meanwhile is
 * thrown as `failed` says: a file that breaks the engine must not break it for the next one.
 */
export async function openPdf(bytes: Uint8Array) {
  const engine = idle ?? (await load());
  idle = undefined;
  const { malloc, free } = engine.pdfium.wasmExports;
  const file = malloc(bytes.length);
  if (!file) throw new Unreadable('too-large');
  engine.pdfium.HEAPU8.set(bytes, file);
  let isSound = true;
  const failed = (error: unknown) => {
    if (error instanceof Unreadable) return error;
    isSound = false;
    const isBroken = error instanceof WebAssembly.RuntimeError || error instanceof RangeError;
    return isBroken ? new Unreadable('damaged', error.message) : error;
  };
  const close = () => {
    if (!isSound) return;
    if (document) engine.FPDF_CloseDocument(document);
    free(file);
    if (engine.pdfium.HEAPU8.length <= usualMemory) idle = engine;
  };
  let document = 0;
  try {
    document = engine.FPDF_LoadMemDocument(file, bytes.length, '');
  } catch (error) {
    if (!(failed(error) instanceof Unreadable)) throw error;
  }
  return { engine, document, failed, close };
}
