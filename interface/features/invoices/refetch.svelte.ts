type Refetch = { shouldRefetch: boolean; updatedInvoiceId: string | null; timestamp: number | null };

const nothingNew: Refetch = { shouldRefetch: false, updatedInvoiceId: null, timestamp: null };

/** Screens that change an invoice tell the lists, which then load again. */
class InvoiceRefetchStore {
  current = $state.raw(nothingNew);

  triggerRefetch(invoiceId: string) {
    this.current = { shouldRefetch: true, updatedInvoiceId: invoiceId, timestamp: Date.now() };
  }

  reset() {
    this.current = nothingNew;
  }
}

export const invoiceRefetchStore = new InvoiceRefetchStore();
