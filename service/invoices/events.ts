/** What other features can hear of a company's invoices. `userId` is who did it; none where the other side did. */
type InvoiceEvent = { companyId: string; invoiceId: string; userId?: string };

declare module '../core/events.ts' {
  interface EventMap {
    /** A draft waits for somebody to approve it. */
    'invoice.drafted': InvoiceEvent;
    /** An invoice got its number, whether it goes to the exchange or not. */
    'invoice.issued': InvoiceEvent;
    /** Another company's invoice has arrived. */
    'invoice.received': InvoiceEvent;
    /** An invoice that the company has issued with another program came from the exchange. */
    'invoice.fetched': InvoiceEvent;
    /** An older invoice that the company has received came from the exchange, long decided or cancelled. */
    'invoice.caught-up': InvoiceEvent;
    /** The buyer's word on an issued invoice. */
    'invoice.approved': InvoiceEvent;
    'invoice.rejected': InvoiceEvent & { /** In his own words. */ reason?: string };
    /** By storno or as void; the buyer hears of a storno too. */
    'invoice.cancelled': InvoiceEvent;
    /**
     * The status that people see has changed, whoever did it, in the books of either side: one event for each book. An
     * invoice begins with its status, so that of a new one is no change.
     */
    'invoice.status-changed': Pick<InvoiceEvent, 'companyId' | 'invoiceId'> & { from: string; to: string };
  }
}

export type InvoiceNews = {
  name: 'invoice.received' | 'invoice.approved' | 'invoice.rejected' | 'invoice.cancelled';
  data: InvoiceEvent;
};
