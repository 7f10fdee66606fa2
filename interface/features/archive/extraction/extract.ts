/*
 * Reads a chosen file in the browser. The text of a PDF is taken here by the PDF engine and handed
 * to a worker; of another file the worker gets the raw bytes. A failure on the way becomes an
 * unread result, so a caller gets an answer instead of an exception.
 */
import { unread, type ExtractionResult } from '#documents/extraction/extract.ts';
import { pdfEngine } from '#core/pdf-engine.ts';
import type { ExtractionOrder } from './extraction-worker.ts';

/** What a document is stands on its first pages. */
const mostPages = 40;
/**
 * 60 MiB, checked before the bytes are loaded into memory.
 */
const largestFile = 60 * 1024 * 1024;

/** Reads what the page can of a file. One that can't be read says why. */
export async function extract(file: File): Promise<ExtractionResult> {
  if (file.size > largestFile) return unread('too-large');
  try {
    const bytes = new Uint8Array(await file.arrayBuffer());
    // The content decides, not the name. Latin1 gives one character for each byte, so binary data
    // can't upset the search.
    const isPdf = new TextDecoder('latin1').decode(bytes.subarray(0, 1024)).includes('%PDF-');
    // Without this await a rejection would slip past the catch.
    return await runWorker(isPdf ? await readPdf(bytes) : { bytes });
  } catch (error) {
    console.warn('A file could not be read', error);
    return unread(error);
  }
}

async function readPdf({ buffer: content }: Uint8Array<ArrayBuffer>) {
  const engine = pdfEngine();
  const document = await engine.openDocumentBuffer({ id: crypto.randomUUID(), content }).toPromise();
  try {
    const { pageCount } = document;
    // A PDF of 100 pages gives the indexes 0 to 39, while pageCount still says 100.
    const pages = Array.from({ length: Math.min(pageCount, mostPages) }, (_, index) => index);
    return { pdfText: await engine.extractText(document, pages).toPromise(), pageCount };
  } finally {
    const ignore = () => {};
    // Isn't waited for, and its failure can't replace the result.
    engine.closeDocument(document).wait(ignore, ignore);
  }
}

async function runWorker(order: ExtractionOrder) {
  const worker = new Worker(new URL('./extraction-worker.ts', import.meta.url), { type: 'module' });
  try {
    return await new Promise<ExtractionResult>((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<ExtractionResult>) => resolve(data);
      worker.onerror = ({ message }) => reject(new Error(message || 'The file could not be read.'));
      worker.postMessage(order);
    });
  } finally {
    worker.terminate();
  }
}
