/*
 * Does the extraction off the page's thread: one order comes in, and one result goes back, a
 * failure included, as an unread one.
 */
import { extractBytes, extractPdfText, unread } from '#documents/extraction/extract.ts';

export type ExtractionOrder = { bytes: Uint8Array } | { pdfText: string; pageCount: number };

// Beside the page: a large workbook takes seconds.
addEventListener('message', ({ data }: MessageEvent<ExtractionOrder>) => {
  try {
    postMessage('bytes' in data ? extractBytes(data.bytes) : extractPdfText(data.pdfText, data.pageCount));
  } catch (error) {
    postMessage(unread(error));
  }
});
