import type { PaperOtpremnicaOrder } from '#pdf-templates/builder.ts';
import type { PrintedInvoice } from '#pdf-templates/printed-invoice.ts';
import type { PdfAnswer, PdfOrder } from './pdf-worker.ts';

type Pdf = Uint8Array<ArrayBuffer>;
type Waiting = { resolve: (pdf: Pdf) => void; reject: (error: Error) => void };

/** The templates' builder beside the page: reading fonts takes long enough to be felt while typing. */
class PdfWorker {
  #worker?: Worker;
  #lastId = 0;
  readonly #waiting = new Map<number, Waiting>();

  order(order: PdfOrder extends infer Each ? (Each extends PdfOrder ? Omit<Each, 'id'> : never) : never) {
    const id = (this.#lastId += 1);
    return new Promise<Pdf>((resolve, reject) => {
      this.#waiting.set(id, { resolve, reject });
      this.#start().postMessage({ ...order, id });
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
  generateInvoice: (order: PrintedInvoice) => worker.order({ kind: 'invoice', order }),
  generatePaperOtpremnica: (order: PaperOtpremnicaOrder) => worker.order({ kind: 'paper-despatch', order })
};
