import PDFDocument from 'pdfkit';
import type { InvoiceStyle } from '#domain/invoice-style.ts';
import type { DocumentContent } from './content.ts';
import { readDelivery, type PrintedDelivery } from './delivery.ts';
import { readPaperNote, type PaperNote } from './despatch-note.ts';
import { drawDocument } from './draw-document.ts';
import { drawRegistry } from './draw-registry.ts';
import { FontShelf, type ReadFile } from './fonts.ts';
import { drawInternalAct, internalActTitle, type InternalActOrder } from './internal-act.ts';
import { classic } from './layouts/classic.ts';
import { layouts } from './layouts/index.ts';
import { joinBytes, Paper } from './paper.ts';
import type { PrintedInvoice, PrintedSeller } from './printed-invoice.ts';
import { readInvoice } from './read-invoice.ts';
import {
  readDisposal,
  readRegistryBook,
  type DisposalRecord,
  type RegistryBook,
  type RegistryContent
} from './registry-record.ts';
import { resolveInvoiceStyle } from './style.ts';

/** Draws documents as PDF, in the page as in the service; only how they read the font files differs. */
export function createPdfBuilder(readFile: ReadFile) {
  const fonts = new FontShelf(readFile);

  async function build(
    family: string,
    { title, author, content, layout }: Sheet,
    draw: (document: PDFKit.PDFDocument) => void
  ) {
    const document = new PDFDocument({
      size: 'A4',
      layout,
      margin: 0,
      bufferPages: true,
      info: { Title: title, Author: author },
      // No font at all until the family's own is there.
      font: null as unknown as string
    });
    const chunks: Uint8Array[] = [];
    const finished = new Promise<Uint8Array<ArrayBuffer>>((resolve, reject) => {
      document.on('data', (chunk: Uint8Array) => chunks.push(chunk));
      document.on('end', () => resolve(joinBytes(chunks)));
      document.on('error', reject);
    });
    await fonts.registerInvoiceFonts(document, family, JSON.stringify(content));
    draw(document);
    document.end();
    return finished;
  }

  const buildRegistry = (content: RegistryContent) =>
    build(
      resolveInvoiceStyle(null).fontFamily,
      { title: content.title, author: content.company.name, content, layout: 'landscape' },
      (document) => drawRegistry(new Paper(document), content)
    );

  function buildNote(content: DocumentContent, fontFamily: string, stored?: InvoiceStyle | null) {
    const style = {
      ...resolveInvoiceStyle({ ...stored, template_id: 'classic' }),
      showAmountBox: false,
      showSignatureLines: true
    };
    return build(fontFamily, sheetOf(content), (document) =>
      drawDocument(new Paper(document, style.scale), { content, style }, classic)
    );
  }

  return {
    generateInvoice(invoice: PrintedInvoice) {
      const style = resolveInvoiceStyle(invoice.style);
      const content = readInvoice(invoice);
      return build(style.fontFamily, sheetOf(content), (document) =>
        drawDocument(
          new Paper(document, style.scale),
          { content, style, logo: invoice.logo },
          layouts[style.variant]
        )
      );
    },

    /** A dispatch note looks the same in every company, but for its head of paper and its font. */
    generatePaperOtpremnica: ({ data, fontFamily, seller, style }: PaperOtpremnicaOrder) =>
      buildNote(readPaperNote(data, seller), fontFamily, style),

    /** What went through the exchange looks the same for both companies. */
    generateDelivery: (delivery: PrintedDelivery) =>
      buildNote(readDelivery(delivery), resolveInvoiceStyle(null).fontFamily),

    generateDisposal: (record: DisposalRecord) => buildRegistry(readDisposal(record)),
    generateRegistryBook: (book: RegistryBook) => buildRegistry(readRegistryBook(book)),

    generateInternalAct: (act: InternalActOrder) =>
      build(
        resolveInvoiceStyle(null).fontFamily,
        {
          title: `${internalActTitle} ${act.actNumber}`,
          author: act.company.name,
          content: { ...act, internalActTitle }
        },
        (document) => drawInternalAct(new Paper(document), act)
      )
  };
}
export type PdfBuilder = ReturnType<typeof createPdfBuilder>;

type Sheet = { title: string; author: string; content: object; layout?: 'landscape' };

const sheetOf = (content: DocumentContent): Sheet => ({
  title: `${content.title} ${content.number}`.trim(),
  author: content.seller.name,
  content
});

export type PaperOtpremnicaOrder = {
  data: PaperNote;
  fontFamily: string;
  seller: PrintedSeller;
  style?: InvoiceStyle | null;
};
