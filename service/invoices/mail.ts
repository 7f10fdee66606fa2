import { readInvoice } from '#pdf-templates/read-invoice.ts';
import type { CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { mailStatuses, sendMail, type MailAttachment } from '../core/outbox.ts';
import { printedInvoice } from './pdf.ts';
import type { InvoiceRow } from './store.ts';

/** The mail says in a few lines what the PDF says, in the same words and language. Answers how it went for each. */
export function mailInvoiceTo(
  db: Database,
  company: CompanyAccess,
  invoice: InvoiceRow,
  recipients: { name?: string; email: string }[],
  pdf: MailAttachment
) {
  const { words, title, number, seller, payableLabel, payable, facts, payment } = readInvoice(
    printedInvoice(db, company, invoice)
  );
  const document = `${title} ${number}`.trim();
  const due = facts.filter(({ label }) => label === words.due);
  const lines = [
    `${seller.name} ${words.sends}: ${document}.`,
    '',
    ...[{ label: payableLabel, value: payable }, ...due, ...payment].map(
      ({ label, value }) => `${label}: ${value}`
    )
  ];
  return recipients.map(({ name, email }) => {
    const greeting = name ? [`${name},`, ''] : [];
    const outcome = sendMail(db, {
      to: email,
      subject: `${document} – ${seller.name}`,
      text: [...greeting, ...lines].join('\n'),
      attachments: [pdf]
    });
    return { email, email_status: mailStatuses[outcome] };
  });
}
