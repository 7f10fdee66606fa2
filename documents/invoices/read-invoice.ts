import type { StatedTotals, TaxGroup } from '#domain/invoice-lines.ts';
import { readDocument, type DocumentText, type ReadPage } from '../reading/read-document.ts';
import type { UnreadableReason } from '../reading/unreadable.ts';
import { findAmounts } from './amounts.ts';
import { findDays } from './days.ts';
import { isWrittenByBuyer, readEInvoice } from './e-invoice.ts';
import { findLines, type LineReading } from './lines.ts';
import { findParties, findTaxIds, isNamedOn, isRecipient, isSameName, type Recipient } from './parties.ts';
import { findPayment } from './payment.ts';
import { layOut, type Place, type Reading, type Sheet } from './sheet.ts';
import { findKind, findNumber, type DocumentKind } from './title.ts';
import { findCurrency, findTotals } from './totals.ts';

/** What a machine has read of an invoice. Places are shares of their page, from 0 to 1. */
export type InvoiceReading = {
  /** Of what an invoice can't do without. */
  confidence: number;
  kind?: Reading<DocumentKind>;
  number?: Reading<string>;
  issueDate?: Reading<string>;
  dueDate?: Reading<string>;
  supplier?: Reading<string>;
  supplierTaxId?: Reading<string>;
  buyer?: Reading<string>;
  buyerTaxId?: Reading<string>;
  account?: Reading<string>;
  reference?: Reading<string>;
  currency?: Reading<string>;
  net?: Reading<number>;
  tax?: Reading<number>;
  gross?: Reading<number>;
  /** Only e-invoices tell them all. */
  totals?: StatedTotals;
  /** By the lists of the standards: only e-invoices name them. */
  type?: string;
  paymentMeans?: string;
  /** The numbers of the invoices that it corrects, or whose sums it takes off. */
  earlier?: Reading<string[]>;
  /** What it has taken of each advance, by its tax. */
  advances?: Reading<(TaxGroup & { number: string })[]>;
  /** A customer has written it in the recipient's name, whom it asks for nothing. */
  isOwnSale?: true;
  lines: LineReading[];
};

export type InvoiceFileReading =
  | {
      isRead: true;
      invoice: InvoiceReading;
      /** Where documents say what they are. */
      beginning: string;
      /** Pages that were pictures. */
      scans: number;
    }
  | { isRead: false; reason: UnreadableReason };

/** Made for a worker thread, as the reading of documents is. A picture without any text is an empty invoice. */
export async function readInvoiceFile({
  recipient,
  ...file
}: {
  file: Uint8Array;
  name: string;
  recipient?: Recipient;
}): Promise<InvoiceFileReading> {
  const document = await readDocument(file);
  if (!document.isRead) return { isRead: false, reason: document.reason };
  const scans = document.pages.filter(({ isScan }) => isScan).length;
  const beginning = document.text.slice(0, 1000);
  return { isRead: true, invoice: readInvoice(document, recipient), beginning, scans };
}

/** An e-invoice, alone or attached to a PDF, is believed before the printed text, unless that knows nothing of its sum. */
export function readInvoice({ xml, pages }: DocumentText, recipient?: Recipient): InvoiceReading {
  const sheet = layOut(pages);
  const printed = readPrintedInvoice(pages, recipient, sheet);
  for (const source of xml) {
    const invoice = readEInvoice(source);
    if (!invoice || !isPrintedOn(sheet, invoice.gross?.value)) continue;
    const settled = recipient
      ? settleParties(invoice, printed, recipient)
      : doubtParties(invoice, printed, sheet);
    return withPrinted(settled, printed);
  }
  return printed;
}

/** What an e-invoice leaves out may still stand on the paper, and is as sure as it could be read there. */
function withPrinted(invoice: InvoiceReading, printed: InvoiceReading): InvoiceReading {
  const said = Object.fromEntries(Object.entries(invoice).filter(([, reading]) => reading !== undefined));
  return {
    ...printed,
    ...said,
    lines: invoice.lines.length > 0 ? invoice.lines : printed.lines
  } as InvoiceReading;
}

/** Some programs name a person in place of his company, or one company twice: the paper tells. */
function doubtParties(invoice: InvoiceReading, printed: InvoiceReading, sheet: Sheet): InvoiceReading {
  const { supplier, buyer } = invoice;
  if (supplier && isSameName(supplier.value, buyer?.value)) {
    return { ...invoice, supplier: printed.supplier, buyer: printed.buyer };
  }
  const isSure = (party: Reading<string>) => sheet.cells.length === 0 || isNamedOn(sheet, party.value);
  const doubted = (party: Reading<string> | undefined) => (party && !isSure(party) ? unsure(party) : party);
  return { ...invoice, supplier: doubted(supplier), buyer: doubted(buyer) };
}

const unsure = (reading: Reading<string> | undefined) => reading && { ...reading, confidence: 0.6 };

/** Programs take the parties for one another: the company that got an invoice is its buyer, never its supplier. */
function settleParties(
  invoice: InvoiceReading,
  printed: InvoiceReading,
  recipient: Recipient
): InvoiceReading {
  const { supplier, supplierTaxId, buyer, buyerTaxId } = invoice;
  if (isRecipient(recipient, supplier, supplierTaxId)) {
    if (isWrittenByBuyer(invoice.type)) return { ...invoice, isOwnSale: true };
    return {
      ...invoice,
      supplier: printed.supplier,
      supplierTaxId: printed.supplierTaxId,
      buyer: { value: recipient.name, confidence: 0.6 },
      buyerTaxId: supplierTaxId
    };
  }
  if (isRecipient(recipient, buyer, buyerTaxId)) return invoice;
  // The e-invoice may name a person where the paper names the company.
  if (printed.buyer?.value === recipient.name) return { ...invoice, buyer: printed.buyer };
  return { ...invoice, supplier: unsure(supplier), buyer: unsure(buyer) };
}

/** Programs may round the tax in another way on paper. */
function isPrintedOn(sheet: Sheet, sum: number | undefined) {
  const printed = findAmounts(sheet);
  return !sum || printed.length === 0 || printed.some(({ value }) => Math.abs(Math.abs(value) - sum) < 0.05);
}

export function readPrintedInvoice(
  pages: ReadPage[],
  recipient?: Recipient,
  sheet = layOut(pages)
): InvoiceReading {
  const number = findNumber(sheet);
  const amounts = findAmounts(sheet);
  const totals = findTotals(sheet, amounts);
  const { lines, areProof } = findLines(sheet, amounts, totals);
  if (areProof) totals.gross!.confidence = Math.max(totals.gross!.confidence, 0.95);
  const parties = findParties(sheet, recipient);
  const fields = {
    kind: findKind(sheet),
    number,
    ...findDays(sheet, number),
    ...parties,
    ...findTaxIds(sheet, parties, recipient),
    ...findPayment(sheet),
    currency: findCurrency(sheet, totals.gross),
    ...totals
  };
  const needed = [fields.number, fields.issueDate, fields.supplier, fields.currency, fields.gross];
  const sum = needed.reduce((total, reading) => total + (reading?.confidence ?? 0), 0);

  const share = sharesOf(pages);
  const shared = Object.entries(fields).map(([key, reading]) => [
    key,
    reading && { ...reading, place: share(reading.place) }
  ]);
  return {
    ...(Object.fromEntries(shared) as typeof fields),
    confidence: Math.round((sum / needed.length) * 100) / 100,
    lines: lines.map((line) => ({ ...line, place: share(line.place) }))
  };
}

const sharesOf = (pages: ReadPage[]) => (place: Place | undefined) => {
  const page = pages.find(({ number }) => number === place?.page);
  if (!place || !page) return;
  const { width, height } = page;
  return {
    page: place.page,
    x: place.x / width,
    y: place.y / height,
    w: place.w / width,
    h: place.h / height
  };
};
