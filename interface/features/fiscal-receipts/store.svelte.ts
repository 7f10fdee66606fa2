import {
  getFiscalReceipt,
  listFiscalReceipts,
  listFiscalVendors,
  setFiscalReceiptWarranty,
  type FiscalReceipt,
  type FiscalVendorOption,
  type receiptSorts
} from '#contract/fiscal-receipts.ts';
import { ServerList } from '#components/table/server-list.svelte.ts';
import { reportFailedDeed } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { translate } from '#core/language.svelte.ts';
import { documentPanels } from '#features/documents/index.ts';
import { receiptChanges } from './changes.svelte.ts';
import { fiscalPeriodRange, type FiscalPeriod } from './period.ts';

type Filters = {
  period: FiscalPeriod;
  vendorTin: string;
  category: string;
  warrantyOnly: boolean;
  validOnly: boolean;
};
const noFilters: Filters = {
  period: 'this_month',
  vendorTin: '',
  category: '',
  warrantyOnly: false,
  validOnly: false
};

const keysOf = (filters: Filters) => Object.keys(filters) as (keyof Filters)[];

/** The table's columns by which the service sorts. */
const sorts: Record<string, (typeof receiptSorts)[number]> = {
  date: 'issued_at',
  vendor: 'vendor_name',
  category: 'ai_category',
  amount: 'total_amount'
};

/** The receipts of a period. */
export class ReceiptList {
  sums = $state.raw<{ currency: string; amount: string }[]>([]);
  vendors = $state.raw<FiscalVendorOption[]>([]);
  categories = $state.raw<string[]>([]);

  readonly list = new ServerList<FiscalReceipt, Filters>({
    name: 'fiscal-receipts',
    noFilters,
    sorts: Object.keys(sorts),
    start: { sort: { column: 'date', direction: 'desc' } },
    load: async ({ page, perPage, search, sort, filters }, signal) => {
      const { from, to } = fiscalPeriodRange(filters.period);
      const column = sorts[sort?.column ?? ''] ?? 'issued_at';
      const { data } = await apiClient.call(listFiscalReceipts, {
        query: {
          vendor_tin: filters.vendorTin || undefined,
          category: filters.category || undefined,
          warranty_only: filters.warrantyOnly || undefined,
          valid_only: filters.validOnly || undefined,
          date_from: from,
          date_to: to,
          q: search.trim() || undefined,
          sort: sort?.direction === 'asc' ? column : `-${column}`,
          limit: perPage,
          offset: (page - 1) * perPage
        },
        signal
      });
      this.sums = data.sums;
      return { rows: data.receipts, total: data.total };
    }
  });

  /** Apart from the period, which every list has. */
  get isFiltered() {
    const { filters, query } = this.list;
    return (
      query.search !== '' ||
      keysOf(noFilters).some((key) => key !== 'period' && filters[key] !== noFilters[key])
    );
  }

  clearFilters = () => this.list.reset({ filters: { ...noFilters, period: this.list.filters.period } });

  loadOptions = async (signal: AbortSignal) => {
    const { vendors, categories } = await apiClient.call(listFiscalVendors, { signal });
    this.vendors = vendors;
    this.categories = categories;
  };

  /** The row shows its new mark at once, and the old one again where that fails. */
  toggleWarranty = async (receipt: FiscalReceipt) => {
    const isWarranty = !receipt.is_warranty;
    this.#mark(receipt.id, isWarranty);
    try {
      await receiptChanges.send(() =>
        apiClient.call(setFiscalReceiptWarranty, {
          params: { receiptId: receipt.id },
          body: { is_warranty: isWarranty, warranty_years: receipt.warranty_years }
        })
      );
      const marked = receipt.warranty_years ? 'fiscal.markedWarranty' : 'fiscal.markedWithoutYears';
      reportSuccess(translate(isWarranty ? marked : 'fiscal.unmarkedWarranty'));
      receiptChanges.tell();
    } catch (error) {
      this.#mark(receipt.id, receipt.is_warranty);
      reportFailedDeed('fiscal.warrantyError', error);
    }
  };

  #mark(id: string, isWarranty: boolean) {
    this.list.rows = this.list.rows.map((row) => (row.id === id ? { ...row, is_warranty: isWarranty } : row));
  }
}

export const openReceipt = ({ id, vendor_name: name }: Pick<FiscalReceipt, 'id' | 'vendor_name'>) =>
  documentPanels.open(
    { id, name: name || translate('fiscal.receipt'), kind: 'fiscal-receipt' },
    'fiscal_receipt'
  );

/** For addresses that name a receipt and nothing else of it. */
export const openReceiptById = async (receiptId: string, signal: AbortSignal) =>
  openReceipt(await apiClient.call(getFiscalReceipt, { params: { receiptId }, signal }));
