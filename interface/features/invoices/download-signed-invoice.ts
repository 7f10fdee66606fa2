import { downloadInvoiceXml } from '#contract/invoices.ts';
import { apiClient } from '#core/http.ts';
import { saveToComputer } from '#core/save-to-computer.ts';

/** The e-invoice itself, with the signatures that it carries. Answers false when the user backed out. */
export async function downloadSignedInvoice({
  id,
  invoice_number: number
}: {
  id: string;
  invoice_number?: string;
}) {
  const xml = await apiClient.call(downloadInvoiceXml, { params: { invoiceId: id } });
  return saveToComputer(xml, `${number || id}.xml`);
}
