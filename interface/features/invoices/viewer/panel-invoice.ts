import type { InvoiceDetail } from '#contract/invoices.ts';
import { shownStatus, type InvoiceStatus } from '#domain/invoice-status.ts';
import { isProforma } from '#domain/invoice-types.ts';
import { moneyText, rounded } from '#domain/money.ts';
import { parseAmountWithCurrency } from './amount-text.ts';

/** What a panel holds of an invoice: a list's row, the whole record, or a linked one prepared for lists. */
export type PanelInvoice = Partial<Omit<InvoiceDetail, 'id' | 'status'>> & {
  id: string;
  status?: InvoiceStatus | { type: string; inBooks: InvoiceStatus };
  total_to_pay_amount?: number;
  /** Links, history and contents are there; they aren't fetched again. */
  _structuredDetailLoaded?: boolean;
};

/** Drafts and proformas have a viewer of their own, in which they can be edited and signed. */
export const isDraft = ({ status, type = '' }: Pick<InvoiceDetail, 'status'> & { type?: string }) =>
  status === 'draft' || isProforma(type);

export function panelTypeOf(invoice: Pick<InvoiceDetail, 'status' | 'type' | 'sales_type'>) {
  if (isDraft(invoice)) return 'draft_invoice';
  return invoice.sales_type === 'purchase' ? 'purchase_invoice' : 'sales_invoice';
}

/** Lists show one status word and the total with its currency. */
export function prepareForLists(invoice: InvoiceDetail): PanelInvoice {
  const amount = rounded(invoice.total_to_pay);
  return {
    ...invoice,
    status: { type: shownStatus(invoice), inBooks: invoice.status },
    total_to_pay_amount: amount,
    total_to_pay: `${amount} ${invoice.currency}`.trim()
  };
}

/** The invoice as the contract has it, whichever form the panel holds. */
export function readPanelInvoice(invoice: PanelInvoice): Partial<InvoiceDetail> & { id: string } {
  const { status, total_to_pay_amount: _amount, _structuredDetailLoaded: _loaded, ...rest } = invoice;
  const total = parseAmountWithCurrency(rest.total_to_pay ?? '');
  return {
    ...rest,
    status: typeof status === 'object' ? status.inBooks : status,
    total_to_pay: total ? moneyText(total.amount) : rest.total_to_pay
  };
}

/** It came past the exchange, as a document of the supplier's own. */
export const isOnPaper = ({ sales_type, e_invoice_id }: Partial<InvoiceDetail>) =>
  sales_type === 'purchase' && e_invoice_id === '';
