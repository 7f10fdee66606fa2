import { isProforma } from '#domain/invoice-types.ts';
import type { Database } from '../core/database.ts';
import { sendMail, type MailAttachment } from '../core/outbox.ts';
import { money } from './records.ts';
import { sellerOf } from './seller.ts';
import { readContents, type InvoiceRow } from './store.ts';

/** Buyers at home are written to in Serbian, others in English. */
export function mailInvoiceTo(
  db: Database,
  invoice: InvoiceRow,
  recipients: { name?: string; email: string }[],
  pdf: MailAttachment
) {
  const seller = sellerOf(db, invoice.company_id, readContents(db, invoice.id).invoice);
  const amount = `${money(invoice.total_to_pay)} ${invoice.currency}`;
  const { invoice_number: number, invoice_due_date: due } = invoice;
  const title = invoice.is_foreign
    ? `${isProforma(invoice.type) ? 'Proforma invoice' : 'Invoice'} ${number}`
    : `${isProforma(invoice.type) ? 'Predračun' : 'Faktura'} ${number}`;
  const lines = invoice.is_foreign
    ? [
        `${seller.name} has sent you ${title.toLowerCase().replace(number.toLowerCase(), number)}.`,
        `Amount to pay: ${amount}`,
        due && `Due date: ${due}`,
        seller.account_number && `Account: ${seller.account_number}`
      ]
    : [
        `${seller.name} vam šalje dokument: ${title}.`,
        `Za plaćanje: ${amount}`,
        due && `Rok plaćanja: ${due}`,
        seller.account_number && `Tekući račun: ${seller.account_number}`
      ];
  for (const { name, email } of recipients) {
    const greeting = name ? [`${name},`, ''] : [];
    sendMail(db, {
      to: email,
      subject: `${title} – ${seller.name}`,
      text: [...greeting, ...lines.filter(Boolean)].join('\n'),
      attachments: [pdf]
    });
  }
}
