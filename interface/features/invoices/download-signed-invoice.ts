import { downloadInvoiceXml } from '#contract/invoices.ts';
import { companyStore } from '#core/company-store.svelte.ts';
import { apiClient } from '#core/http.ts';
import { saveToComputer } from './viewer/save-to-computer.ts';

/** The e-invoice itself, with the signatures that it carries. Answers false when the user backed out. */
export async function downloadSignedInvoice({
  id,
  invoice_number: number
}: {
  id: string;
  invoice_number?: string;
}) {
  const params = { companyId: companyStore.id ?? '', invoiceId: id };
  return saveToComputer(await apiClient.call(downloadInvoiceXml, { params }), `${number || id}.xml`);
}
