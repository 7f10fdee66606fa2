import { loadComparison, loadDocumentPreview, type Viewers } from '#features/documents/index.ts';
import { loadAdviceViewer } from '#features/despatch/index.ts';
import { loadReceiptViewer } from '#features/fiscal-receipts/index.ts';
import { loadDraftInvoiceViewer, loadInvoiceViewer } from '#features/invoices/index.ts';

/** Which viewer shows which kind of document. A feature that shows documents adds its loaders here. */
export const viewers: Viewers = {
  document: loadDocumentPreview,
  drive: loadDocumentPreview,
  internal_act: loadDocumentPreview,
  comparison: loadComparison,
  sales_invoice: loadInvoiceViewer,
  purchase_invoice: loadInvoiceViewer,
  draft_invoice: loadDraftInvoiceViewer,
  despatch_advice: loadAdviceViewer,
  despatch_advice_out: loadAdviceViewer,
  receipt_advice: loadAdviceViewer,
  fiscal_receipt: loadReceiptViewer
};
