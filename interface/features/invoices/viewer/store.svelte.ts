import {
  getInvoice,
  getInvoiceDocument,
  type InvoiceDetail,
  type InvoiceDocument
} from '#contract/invoices.ts';
import { companyStore } from '#core/company-store.svelte.ts';
import { coreApi } from '#core/core-api.ts';
import { failureText, isCancelled } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { documentPanels, documentTabs } from '#features/documents/index.ts';
import { invoiceRefetchStore } from '../refetch.svelte.ts';
import { InvoicePdf } from './invoice-pdf.ts';
import {
  isDraft,
  panelTypeOf,
  prepareForLists,
  readPanelInvoice,
  type PanelInvoice
} from './panel-invoice.ts';

const failures = { NOT_FOUND: 'errors.loadingInvoice' } as const;

/** What one panel shows of its invoice beside the record itself. */
export class InvoiceViewerStore {
  readonly #panelId: string;
  #detailLoad?: { key: string; answer: Promise<PanelInvoice | undefined> };
  readonly #pdf = new InvoicePdf();

  document = $state.raw<InvoiceDocument>();
  error = $state('');

  constructor(panelId: string) {
    this.#panelId = panelId;
  }

  async openInvoiceInViewer(record: PanelInvoice, signal: AbortSignal) {
    this.error = '';
    this.document = undefined;
    const detail = await this.loadStructuredInvoiceDetail(record);
    if (!detail || !this.#shows(record.id)) return;
    const invoice = readPanelInvoice(detail);
    if (invoice.status && isDraft({ ...invoice, status: invoice.status })) {
      documentTabs.updateTab(this.#panelId, { item: detail, type: 'draft_invoice' });
      return;
    }
    try {
      this.document = await apiClient.call(getInvoiceDocument, { params: { invoiceId: record.id }, signal });
      // Opening it told the sender that it was seen.
      const isNew = invoice.e_invoice_status === 'New' || invoice.e_invoice_status === 'Sent';
      if (invoice.sales_type === 'purchase' && isNew) await this.reload(record.id);
    } catch (error) {
      if (!isCancelled(error) && this.#shows(record.id)) this.error = failureText(error, failures);
    }
  }

  /**
   * Fetches what a list's row lacks and merges it into the panel's record. Nothing comes back when the panel
   * shows another record by then. A failure leaves the record as it was: the viewer shows what it has.
   */
  loadStructuredInvoiceDetail(record: PanelInvoice): Promise<PanelInvoice | undefined> {
    if (!record.id || record._structuredDetailLoaded) return Promise.resolve(record);
    const key = `${this.#panelId}:${record.id}`;
    if (this.#detailLoad?.key === key) return this.#detailLoad.answer;
    const answer = this.#mergeDetail(record).finally(() => {
      if (this.#detailLoad === load) this.#detailLoad = undefined;
    });
    const load = { key, answer };
    this.#detailLoad = load;
    return answer;
  }

  async #mergeDetail(record: PanelInvoice) {
    try {
      const detail = await apiClient.call(getInvoice, { params: { invoiceId: record.id } });
      // It has moved on since its list was loaded, which must not say something else beside it.
      if (record.version !== undefined && record.version !== detail.version)
        invoiceRefetchStore.triggerRefetch(record.id);
      return this.#merge(detail);
    } catch (error) {
      console.warn('[InvoiceViewer] Structured invoice detail could not be loaded:', error);
      return record;
    }
  }

  #merge(detail: InvoiceDetail) {
    const tab = this.#tabOf(detail.id);
    if (!tab) return undefined;
    // An answer may come after that of a later request.
    if (Number(tab.item.version) > detail.version) return tab.item as PanelInvoice;
    const merged = { ...tab.item, ...detail, _structuredDetailLoaded: true } as PanelInvoice;
    documentTabs.updateTab(this.#panelId, { item: merged });
    return merged;
  }

  /** Takes over what the exchange or somebody else has changed meanwhile; nothing moves when that is nothing. */
  async refresh({ id, version }: PanelInvoice, signal: AbortSignal) {
    const detail = await apiClient
      .call(getInvoice, { params: { invoiceId: id }, signal })
      .catch(() => undefined);
    if (detail && detail.version !== version) this.#merge(detail);
  }

  /** After the invoice has changed: the panel and the lists follow. */
  async reload(id: string) {
    invoiceRefetchStore.triggerRefetch(id);
    // What is under way was asked for before.
    this.#detailLoad = undefined;
    await this.loadStructuredInvoiceDetail({ id });
  }

  readPdf: InvoicePdf['read'] = (id, edition) => this.#pdf.read(id, edition);

  #tabOf = (recordId: string) =>
    documentTabs.tabs.find(({ id, item }) => id === this.#panelId && item.id === recordId);
  #shows = (recordId: string) => this.#tabOf(recordId) !== undefined;
}

/** Opens an invoice that another one, or an address, refers to, in a panel of its own. */
export async function openLinkedInvoice(id: string, signal?: AbortSignal) {
  const invoice = await apiClient.call(getInvoice, { params: { invoiceId: id }, signal });
  // Somebody may have sent the address: its company opens first, and then the page anew.
  if (invoice.company_id !== companyStore.id) return coreApi.setCompanyID(invoice.company_id);
  const type = panelTypeOf(invoice);
  const record = type === 'draft_invoice' ? invoice : prepareForLists(invoice);
  documentPanels.open({ ...record, _structuredDetailLoaded: true }, type, {});
}

/** After an invoice was changed outside its panel: lists and open panels follow. */
export async function refreshInvoice(id: string) {
  invoiceRefetchStore.triggerRefetch(id);
  const invoice = await apiClient.call(getInvoice, { params: { invoiceId: id } });
  documentPanels.updateItem(
    { ...prepareForLists(invoice), _structuredDetailLoaded: true },
    panelTypeOf(invoice)
  );
}
