import type { DocumentKind } from '#contract/drive-search.ts';
import { readInvoice, type InvoiceReading } from '#documents/invoices/read-invoice.ts';
import type { Reading } from '#documents/invoices/sheet.ts';
import { readDocument, type DocumentText } from '#documents/reading/read-document.ts';
import { longestFileText, readFacts, type Facts } from './facts.ts';
import { packPages } from './scans.ts';
import { vocabularyOf } from './vocabulary.ts';

export type TextStatus = 'processing' | 'ready' | 'failed' | 'unsupported';
export type ReadText = {
  status: TextStatus;
  text: string;
  /** Its vocabulary, by which it is found. Older texts get theirs when they are next indexed. */
  words?: string | null;
  facts?: Facts;
  /** Pages that were recognised, which takes seconds each, with the places of their words. */
  scans?: { count: number; pages: Uint8Array };
  /** Without it some of the text, or all, could not be read: Tesseract for pictures, LibreOffice for old office files. */
  missing_program?: 'tesseract' | 'office' | '';
};

/** Made for a worker thread: strangers send files that keep a processor busy for ever. */
export async function readText({ file, name }: { file: Uint8Array; name: string }): Promise<ReadText> {
  const read = await readDocument({ file, name });
  if (!read.isRead) {
    const lacksProgram = read.reason === 'no-program';
    const missing = /\.(doc|xls|ppt|rtf)$/i.test(name) ? 'office' : 'tesseract';
    return {
      status: lacksProgram || read.reason === 'unsupported' ? 'unsupported' : 'failed',
      text: '',
      missing_program: lacksProgram ? missing : ''
    };
  }
  const text = read.text.normalize('NFC').slice(0, longestFileText);
  const scans = read.pages.filter(({ isScan }) => isScan);
  const facts = factsOf(name, text, read);
  return {
    status: 'ready',
    text,
    words: vocabularyOf(text),
    facts,
    scans: scans.length > 0 ? { count: scans.length, pages: packPages(scans) } : undefined,
    missing_program: read.pages.some(({ failure }) => failure === 'no-program') ? 'tesseract' : ''
  };
}

/** An e-invoice says itself what it is; of all others their words tell whether they may be invoices. */
function factsOf(name: string, text: string, read: DocumentText): Facts {
  const facts = readFacts(name, text);
  const isLikeInvoice = likeInvoices.includes(facts.doc_type);
  if (!isLikeInvoice && read.xml.length === 0) return facts;
  const invoice = readInvoice(read);
  if (!invoice.totals) return isLikeInvoice ? withInvoice(facts, invoice) : facts;
  return { ...withInvoice(facts, invoice), doc_type: eInvoiceKinds[invoice.kind!.value] ?? 'invoice' };
}

const eInvoiceKinds: Partial<Record<string, DocumentKind>> = {
  proforma: 'proforma',
  'credit-note': 'credit_note',
  'debit-note': 'debit_note'
};
const likeInvoices: DocumentKind[] = ['invoice', 'proforma', 'credit_note', 'debit_note', 'delivery_note'];
/** Below that it is rather a guess. */
const leastConfidence = 0.5;

/** On printed invoices the place of a word says more than the text around it. */
function withInvoice(facts: Facts, { confidence, ...read }: InvoiceReading): Facts {
  if (confidence < leastConfidence) return facts;
  const sure = <Value>(reading: Reading<Value> | undefined, said: Value) =>
    reading && reading.confidence >= leastConfidence ? reading.value : said;
  const vendor = sure(read.supplier, facts.vendor);
  const buyer = sure(read.buyer, facts.buyer);
  return {
    ...facts,
    number: sure(read.number, facts.number),
    amount: sure<number | null>(read.gross, facts.amount),
    currency: sure(read.currency, facts.currency),
    doc_date: sure(read.issueDate, facts.doc_date),
    due_date: sure(read.dueDate, facts.due_date),
    vendor,
    buyer,
    parties: [vendor, buyer].filter(Boolean),
    seller_tax_id: sure(read.supplierTaxId, facts.seller_tax_id),
    buyer_tax_id: sure(read.buyerTaxId, facts.buyer_tax_id)
  };
}
