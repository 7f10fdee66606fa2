import { getInvoice, searchInvoices, type Invoice } from '#contract/invoices.ts';
import { coreApi } from '#core/core-api.ts';
import { reportFailedDeed } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { parseContents } from '#features/invoices/index.ts';

const offeredStatuses = ['', 'Approved', 'Sent', 'Seen', 'New', 'Sending'];

/** Goods leave for invoices that stand: those outside the exchange, and those that nobody there has refused. */
export const canFillDespatch = ({ type, status, e_invoice_status: exchange }: Invoice) =>
  type === '380' && (status === 'not_sef' || (status === 'sent' && offeredStatuses.includes(exchange ?? '')));

/** The company's issued invoices, from which a dispatch advice can be filled. */
export class InvoiceSource {
  isOpen = $state(false);
  isLoading = $state(false);
  search = $state('');
  invoices = $state.raw<Invoice[]>([]);
  /** The invoice that is being read. */
  applying = $state<string>();

  openInvoicePicker = async () => {
    this.isOpen = true;
    this.search = '';
    if (this.invoices.length > 0 || this.isLoading) return;
    this.isLoading = true;
    try {
      const { data } = await apiClient.call(searchInvoices, {
        params: { companyId: coreApi.getCompanyID() ?? '' },
        query: {
          sales_type: 'sales',
          type: '380',
          per_page: 100,
          page: 1,
          sort_by: 'invoice_date',
          sort_dir: 'desc'
        }
      });
      this.invoices = data.filter(canFillDespatch);
    } catch (error) {
      reportFailedDeed('despatch.fromInvoice.errorLoading', error);
    } finally {
      this.isLoading = false;
    }
  };

  /** Answers what the invoice holds, or nothing when it can't be read. */
  async read({ id }: Invoice) {
    this.applying = id;
    try {
      const contents = parseContents(await apiClient.call(getInvoice, { params: { invoiceId: id } }));
      // What an invoice takes off is no goods.
      return { ...contents, items: contents.items.filter(({ quantity }) => quantity > 0) };
    } catch (error) {
      reportFailedDeed('despatch.fromInvoice.errorLoading', error);
    } finally {
      this.applying = undefined;
    }
  }
}
