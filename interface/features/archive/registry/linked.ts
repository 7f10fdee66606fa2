/*
 * Opens what a registry entry is linked to in a panel. find takes the first link it meets, in the
 * order invoice, receipt, document, drive node, and returns a record with the type of its panel.
 * openLinked then shows it, unless a newer opening has begun in the meantime.
 */
import { getLibraryDocument } from '#contract/archive-documents.ts';
import { getDriveNode } from '#contract/drive.ts';
import { getInvoice } from '#contract/invoices.ts';
import type { DelovodnikEntry } from '#contract/registry-book.ts';
import { reportFailedDeed } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { createRequestScope, requestScopeKey } from '#core/request-scope.ts';
import { documentPanels, type DocumentPanelType, type DocumentRecord } from '#features/documents/index.ts';
import { prepareForLists } from '#features/invoices/index.ts';

/** Of two that are opened quickly one after the other, the second one stays. */
const opening = createRequestScope(requestScopeKey);

/** Shows what an entry is about beside the book. */
export async function openLinked(entry: Partial<DelovodnikEntry>) {
  const { signal, isCurrent } = opening.begin();
  try {
    const found = await find(entry, signal);
    // Asked after the wait, because a later opening may have begun during it. An entry without a
    // link opens nothing.
    if (found && isCurrent()) documentPanels.open(found.record, found.type, {});
  } catch (error) {
    // A failure of an earlier opening stays quiet, as somebody already looks at another entry.
    if (isCurrent()) reportFailedDeed('delovodnik.notOpened', error);
  }
}

type Found = { record: DocumentRecord; type: DocumentPanelType };

async function find(entry: Partial<DelovodnikEntry>, signal: AbortSignal): Promise<Found | undefined> {
  // The order counts when an entry has several links: with an invoice and a document, the invoice
  // opens.
  const { invoice_id: invoiceId, receipt_id: id, document_id: documentId, drive_node_id: nodeId } = entry;
  if (invoiceId) {
    const invoice = await apiClient.call(getInvoice, { params: { invoiceId }, signal });
    // The panel has no need to fetch it again.
    const record = { ...prepareForLists(invoice), _structuredDetailLoaded: true };
    return { record, type: invoice.sales_type === 'purchase' ? 'purchase_invoice' : 'sales_invoice' };
  }
  // Made from the entry alone, without a request.
  if (id) return { record: { id, name: entry.sadrzaj, kind: 'fiscal-receipt' }, type: 'fiscal_receipt' };
  if (documentId) {
    const document = await apiClient.call(getLibraryDocument, { params: { documentId }, signal });
    return { record: { ...document, name: document.original_name || document.name }, type: 'document' };
  }
  if (!nodeId) return;
  const { node } = await apiClient.call(getDriveNode, { params: { nodeId }, signal });
  // A drive file that belongs to a document opens as one, though its record is still the node.
  return { record: { ...node, workspace: null }, type: node.document_id ? 'document' : 'drive' };
}
