import type { InvoiceDetail } from '#contract/invoices.ts';
import { readContents } from '../viewer/contents.ts';

/** What a draft comes to, read from the form that it keeps; nothing for one that can't be read. */
export function readDraftTotals(draft: Pick<Partial<InvoiceDetail>, 'request_data'>) {
  const contents = readContents(draft);
  if (!contents) return undefined;
  const { total_to_pay: total, currency, invoice_date: date } = contents.invoice ?? {};
  const amount = parseFloat(String(total));
  if (!Number.isFinite(amount)) return undefined;
  return {
    amount,
    currency: (currency || 'RSD').toUpperCase(),
    isoDate: (date ?? '').slice(0, 10)
  };
}
