import type { PdfBuilder } from '#pdf-templates/builder.ts';
import type { PdfAnswer, PdfKind, PdfOrder } from './pdf-worker.ts';

type Pdf = Uint8Array<ArrayBuffer>;
type Waiting = { resolve: (pdf: Pdf) => void; reject: (error: Error) => void };

/** The templates' builder beside the page: reading fonts takes long enough to be felt while typing. */
class PdfWorker {
  #worker?: Worker;
  #lastId = 0;
  readonly #waiting = new Map<number, Waiting>();

  order<Kind extends PdfKind>(kind: Kind, order: Parameters<PdfBuilder[Kind]>[0]) {
    const id = (this.#lastId += 1);
    return new Promise<Pdf>((resolve, reject) => {
      this.#waiting.set(id, { resolve, reject });
      this.#start().postMessage({ id, kind, order } satisfies PdfOrder);
    });
  }

  /** It stays, and with it the fonts that it has read. */
  #start() {
    if (this.#worker) return this.#worker;
    const worker = new Worker(new URL('./pdf-worker.ts', import.meta.url), { type: 'module' });
    worker.onmessage = ({ data }: MessageEvent<PdfAnswer>) => {
      const waiting = this.#waiting.get(data.id);
      this.#waiting.delete(data.id);
      if ('pdf' in data) waiting?.resolve(data.pdf);
      else waiting?.reject(new Error(data.error));
    };
    worker.onerror = ({ message }) => {
      worker.terminate();
      this.#worker = undefined;
      for (const { reject } of this.#waiting.values()) {
        reject(new Error(message || 'The PDF builder could not be started.'));
      }
      this.#waiting.clear();
    };
    return (this.#worker = worker);
  }
}

const worker = new PdfWorker();

export const pdfBuilder = {
  generateInvoice: (order) => worker.order('generateInvoice', order),
  generatePaperOtpremnica: (order) => worker.order('generatePaperOtpremnica', order),
  generateDisposal: (order) => worker.order('generateDisposal', order),
  generateRegistryBook: (order) => worker.order('generateRegistryBook', order),
  generateInternalAct: (order) => worker.order('generateInternalAct', order)
} satisfies Partial<PdfBuilder>;
