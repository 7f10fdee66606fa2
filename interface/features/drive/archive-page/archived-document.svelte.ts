import { getDocumentFile } from '#contract/archive.ts';
import {
  getLibraryDocument,
  listDocumentHistory,
  listDocumentRelations,
  type LibraryDocument
} from '#contract/archive-documents.ts';
import type { Answer } from '#contract/endpoint.ts';
import { getFiscalReceipt } from '#contract/fiscal-receipts.ts';
import { apiClient } from '#core/http.ts';
import { readEnvelope } from '#features/documents/index.ts';
import { readAttachments, type Attachment } from './attachments.ts';

/** An archived document with all that its file holds. */
export class ArchivedDocument {
  readonly id: string;
  record = $state.raw<LibraryDocument>();
  history = $state.raw<Answer<typeof listDocumentHistory>>([]);
  /** As it was archived. */
  file = $state.raw<Blob>();
  /** What is shown in pages: the file, or the PDF that an electronic invoice holds. */
  pages = $state.raw<Blob>();
  xmlText = $state<string>();
  receiptText = $state<string>();
  attachments = $state.raw<Attachment[]>([]);

  constructor(id: string) {
    this.id = id;
  }

  load = async (signal: AbortSignal) => {
    const options = { params: { documentId: this.id }, signal };
    [this.record, this.history] = await Promise.all([
      apiClient.call(getLibraryDocument, options),
      apiClient.call(listDocumentHistory, options)
    ]);
    if (this.record.is_fiscal) await this.#loadReceipt(signal);
  };

  loadFile = async (signal: AbortSignal) => {
    const file = await apiClient.call(getDocumentFile, { params: { documentId: this.id }, signal });
    if (/\bxml\b/.test(file.type)) {
      const { xmlText, pdf } = await readEnvelope(file);
      this.xmlText = xmlText;
      this.attachments = readAttachments(xmlText);
      this.pages = pdf;
    } else this.pages = file;
    this.file = file;
  };

  async #loadReceipt(signal: AbortSignal) {
    const relations = await apiClient.call(listDocumentRelations, {
      params: { documentId: this.id },
      signal
    });
    const receipt = relations.find(({ kind }) => kind === 'fiscal_receipt');
    if (!receipt) return;
    const { journal } = await apiClient.call(getFiscalReceipt, { params: { receiptId: receipt.id }, signal });
    this.receiptText = journal;
  }
}
