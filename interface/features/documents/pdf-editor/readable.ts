import { PageChangeRefused } from '#documents/pdf/change-pages.ts';
import { pdfEngine } from '#core/pdf-engine.ts';
import { RedactionRefused } from './redact.ts';

export type Read = (pdf: Uint8Array) => Promise<Uint8Array>;

/** Does something with PDFs of which some may be damaged so that only the engine can read them: then its copies serve. */
export async function withReadable<Result>(work: (read: Read) => Promise<Result>): Promise<Result> {
  try {
    return await work(async (pdf) => pdf);
  } catch (error) {
    const isRefused = error instanceof PageChangeRefused || error instanceof RedactionRefused;
    if (isRefused && error.code !== 'UNREADABLE') throw error;
    return work(writeAnew);
  }
}

async function writeAnew(pdf: Uint8Array) {
  const engine = pdfEngine();
  try {
    const file = { id: crypto.randomUUID(), content: pdf.slice().buffer };
    const document = await engine.openDocumentBuffer(file).toPromise();
    const copy = await engine.saveAsCopy(document).toPromise();
    await engine.closeDocument(document).toPromise();
    return new Uint8Array(copy);
  } catch {
    // Neither can the engine read it, and the work will say what is wrong.
    return pdf;
  }
}
