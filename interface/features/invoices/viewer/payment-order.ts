import type { InvoiceDetail, InvoiceDraftData } from '#contract/invoices.ts';
import { isInvoiceCancelled } from '#domain/invoice-status.ts';
import { writePaymentQr, type IpsQrError } from '#domain/payment-qr.ts';

/** Why an invoice has no payment code; the first reason that holds is the one to tell. */
export type PaymentProblem =
  'notInDinars' | 'nothingToPay' | 'account' | 'recipient' | 'amount' | 'reference' | 'failed';

const problems: Record<IpsQrError, PaymentProblem> = {
  INVALID_ACCOUNT: 'account',
  INVALID_AMOUNT: 'amount',
  INVALID_REFERENCE: 'reference'
};

/** The payment that the buyer's bank reads from the code. */
export function orderPayment(
  invoice: InvoiceDetail,
  { invoice: { seller, client_type: clientType } }: InvoiceDraftData
): { text: string } | { problem: PaymentProblem } {
  if (invoice.currency !== 'RSD') return { problem: 'notInDinars' };
  // Advances may have covered all of it.
  const isOwed = !isInvoiceCancelled(invoice) && invoice.e_invoice_status !== 'Rejected';
  if (!isOwed || Number(invoice.total_to_pay) <= 0) return { problem: 'nothingToPay' };
  if (!seller?.account_number) return { problem: 'account' };
  if (!seller.name) return { problem: 'recipient' };
  const order = writePaymentQr({
    account: seller.account_number,
    recipient: [seller.name, seller.address, `${seller.zip} ${seller.city}`],
    amount: invoice.total_to_pay,
    invoiceNumber: invoice.invoice_number,
    // Read by banks at home, whatever the user's language.
    purpose: `Faktura ${invoice.invoice_number}`,
    isPayerCompany: clientType !== 'individual'
  });
  return 'error' in order ? { problem: problems[order.error] ?? 'failed' } : order;
}
