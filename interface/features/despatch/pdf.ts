import { getDespatchPdf, type DespatchAdvice, type PaperDespatchForm } from '#contract/despatch-advices.ts';
import { Action } from '#core/action.svelte.ts';
import { apiClient } from '#core/http.ts';
import { PaperOtpremnica } from '#features/invoice-style/index.ts';
import { saveToComputer } from '#core/save-to-computer.ts';

/** A note on paper is drawn from its form, since it may not be stored yet. */
export function readAdvicePdf(advice: DespatchAdvice): Promise<Blob> {
  if (advice.status === 'Paper' && advice.form_data) {
    return new PaperOtpremnica().createInvoiceBlob(JSON.parse(advice.form_data) as PaperDespatchForm);
  }
  return apiClient.call(getDespatchPdf, {
    query: {
      document_id: advice.api_document_id || advice.id,
      document_type: advice.doc_kind === 'RECEIPT' ? 'receipt' : 'despatch',
      customer_type: advice.direction === 'OUT' ? 'customers' : 'suppliers'
    }
  });
}

export const savePdf = new Action<DespatchAdvice>({
  label: 'preview.downloadPdf',
  icon: 'lucide:download',
  run: async (advice) =>
    saveToComputer(await readAdvicePdf(advice), `${advice.external_id || 'otpremnica'}.pdf`)
});
