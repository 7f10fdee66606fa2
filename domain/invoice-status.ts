import { isProforma } from './invoice-types.ts';

/** Where an invoice stands in the company's own books. */
export const invoiceStatuses = ['draft', 'sent', 'not_sef', 'received', 'storno', 'void'] as const;
export type InvoiceStatus = (typeof invoiceStatuses)[number];

/** Where it stands at the e-invoice exchange; empty for what never went there. */
export const exchangeStatuses = [
  '',
  'New',
  'Sending',
  'Sent',
  'Seen',
  'Approved',
  'Rejected',
  'Storno'
] as const;
export type ExchangeStatus = (typeof exchangeStatuses)[number];

export type StatusFacts = {
  type: string;
  sales_type: 'sales' | 'purchase';
  status: InvoiceStatus;
  e_invoice_status: ExchangeStatus;
};

/** The one status that lists and filters show: the exchange's word where it has one. */
export const shownStatus = (invoice: Pick<StatusFacts, 'status' | 'e_invoice_status'>) =>
  invoice.e_invoice_status || invoice.status;

export const isInvoiceCancelled = ({
  status,
  e_invoice_status
}: Pick<StatusFacts, 'status' | 'e_invoice_status'>) =>
  status === 'storno' || status === 'void' || e_invoice_status === 'Storno';

/** Drafts and proformas can still be changed; an issued invoice can't. */
export const canEdit = (invoice: StatusFacts) =>
  invoice.sales_type === 'sales' &&
  (invoice.status === 'draft' || (isProforma(invoice.type) && invoice.status === 'not_sef'));

/** An invoice that the exchange holds is cancelled there, by a storno document. */
export const canStorno = (invoice: StatusFacts) =>
  invoice.sales_type === 'sales' && invoice.status === 'sent';

/** What never went to the exchange is declared void in the company's own books. */
export const canVoid = (invoice: StatusFacts) =>
  invoice.sales_type === 'sales' && (invoice.status === 'draft' || invoice.status === 'not_sef');

/** A received invoice waits for the buyer's word. */
export const canDecide = (invoice: StatusFacts) =>
  invoice.sales_type === 'purchase' && ['New', 'Sent', 'Seen'].includes(invoice.e_invoice_status);

/** What the company should do next; nothing for invoices that run by themselves. */
export function nextAction(invoice: StatusFacts): '' | 'send' | 'decide' | 'storno' {
  if (invoice.sales_type === 'purchase') return canDecide(invoice) ? 'decide' : '';
  if (invoice.status === 'draft') return 'send';
  return invoice.status === 'sent' && invoice.e_invoice_status === 'Rejected' ? 'storno' : '';
}

export type Channel = 'all' | 'sent' | 'not_sef';

/**
 * The words that a search asks for when a channel and statuses are chosen together.
 * Where they exclude each other it is a word that no invoice has, so that the list is empty.
 */
export function statusWords(channel: Channel, statuses: readonly string[]): string[] {
  if (channel === 'all') return [...statuses];
  if (statuses.length === 0) return [channel];
  const isOnExchange = (word: string) =>
    word === 'sent' || (exchangeStatuses as readonly string[]).includes(word);
  const within = statuses.filter((word) => isOnExchange(word) === (channel === 'sent'));
  return within.length > 0 ? within : ['none'];
}
