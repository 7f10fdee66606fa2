import type { EventMap } from '../core/events.ts';
import type { Database } from '../core/database.ts';
import { dayLength, dayOf } from '../core/days.ts';
import { notify, notifyOn, type NotificationRow } from '../notifications/notify.ts';
import { membersOf } from '../notifications/receivers.ts';
import type { InvoiceNews } from './events.ts';
import type { InvoiceRow } from './store.ts';

type InvoiceEvent = EventMap['invoice.rejected'];

const find = (db: Database, { invoiceId }: InvoiceEvent) =>
  db.one<InvoiceRow>('SELECT * FROM invoices WHERE id = :invoiceId', { invoiceId })!;

/** Every notice names the invoice and opens it in its list. */
const row = (type: string, title: string): NotificationRow<InvoiceEvent> => ({
  type,
  category: 'invoices',
  title,
  company: ({ companyId }) => companyId,
  receivers: ({ companyId, userId }, db) => membersOf(db, companyId, { except: userId }),
  groupKey: ({ invoiceId }) => `invoice:${invoiceId}`,
  content: (event, db) => {
    const invoice = find(db, event);
    const list = invoice.sales_type === 'purchase' ? '/company/invoices/purchases' : '/company/invoices';
    return {
      subtitle: [invoice.invoice_number, invoice.client_firm_name].filter(Boolean).join(' · '),
      body: event.reason,
      resource_type: 'invoice',
      resource_id: invoice.id,
      data: { path: `${list}?invoiceId=${invoice.id}` }
    };
  }
});

const rows = {
  'invoice.issued': row('invoice_issued', 'invoiceNotices.issued'),
  'invoice.received': row('invoice_received', 'notifications.events.invoiceReceived'),
  'invoice.approved': row('invoice_approved', 'notifications.events.invoiceApproved'),
  'invoice.rejected': row('invoice_rejected', 'notifications.events.invoiceRejected'),
  'invoice.cancelled': row('invoice_cancelled', 'invoiceNotices.cancelled'),
  'invoice.drafted': row('invoice_drafted', 'invoiceNotices.awaitsApproval')
};
/** One entry for all of a day: the first synchronisation may bring hundreds. */
notifyOn('invoice.fetched', {
  ...row('invoice_fetched', 'invoiceNotices.fetched'),
  groupKey: () => `invoices-fetched:${dayOf(new Date().toISOString())}`
});
for (const [event, notice] of Object.entries(rows)) notifyOn(event as keyof typeof rows, notice);

/** What people were told of the sample invoices. Older news than a month's would only fill their lists. */
export function tellOfSample(db: Database, { name, data }: InvoiceNews, at: string) {
  if (Date.now() - Date.parse(at) < 30 * dayLength) notify(db, rows[name], data, at);
}
