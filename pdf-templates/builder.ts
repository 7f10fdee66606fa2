import PDFDocument from 'pdfkit';
import type { InvoiceStyle } from '#domain/invoice-style.ts';
import type { DocumentContent } from './content.ts';
import { readPaperNote, type PaperNote } from './despatch-note.ts';
import { drawDocument } from './draw-document.ts';
import { FontShelf, type ReadFile } from './fonts.ts';
import { classic } from './layouts/classic.ts';
import { layouts } from './layouts/index.ts';
import { Paper } from './paper.ts';
import type { PrintedInvoice, PrintedSeller } from './printed-invoice.ts';
import { readInvoice } from './read-invoice.ts';
import { resolveInvoiceStyle } from './style.ts';

/** Draws documents as PDF, in the page as in the service; only how they read the font files differs. */
export function createPdfBuilder(readFile: ReadFile) {
  const fonts = new FontShelf(readFile);

  async function build(
    family: string,
    content: DocumentContent,
    draw: (document: PDFKit.PDFDocument) => void
  ) {
    const document = new PDFDocument({
      size: 'A4',
      margin: 0,
      bufferPages: true,
      info: { Title: `${content.title} ${content.number}`.trim(), Author: content.seller.name },
      // No font at all until the family's own is there.
      font: null as unknown as string
    });
    const chunks: Uint8Array[] = [];
    const finished = new Promise<Uint8Array<ArrayBuffer>>((resolve, reject) => {
      document.on('data', (chunk: Uint8Array) => chunks.push(chunk));
      document.on('end', () => resolve(join(chunks)));
      document.on('error', reject);
    });
    await fonts.registerInvoiceFonts(document, family, JSON.stringify(content));
    draw(document);
    document.end();
    return finished;
  }

  return {
    generateInvoice(invoice: PrintedInvoice) {
      const style = resolveInvoiceStyle(invoice.style);
      const content = readInvoice(invoice);
      return build(style.fontFamily, content, (document) =>
        drawDocument(
          new Paper(document, style.scale),
          { content, style, logo: invoice.logo },
          layouts[style.variant]
        )
      );
    },

    /** A dispatch note looks the same in every company, but for its head of paper and its font. */
    generatePaperOtpremnica({ data, fontFamily, seller, style: stored }: PaperOtpremnicaOrder) {
      const style = {
        ...resolveInvoiceStyle({ ...stored, template_id: 'classic' }),
        showAmountBox: false,
        showSignatureLines: true
      };
      const content = readPaperNote(data, seller);
      return build(fontFamily, content, (document) =>
        drawDocument(new Paper(document, style.scale), { content, style }, classic)
      );
    }
  };
}

export type PaperOtpremnicaOrder = {
  data: PaperNote;
  fontFamily: string;
  seller: PrintedSeller;
  style?: InvoiceStyle | null;
};

function join(chunks: Uint8Array[]) {
  const bytes = new Uint8Array(chunks.reduce((size, chunk) => size + chunk.length, 0));
  let offset = 0;
  for (const chunk of chunks) {
    bytes.set(chunk, offset);
    offset += chunk.length;
  }
  return bytes;
}
