import type { Database } from '../core/database.ts';
import type { Upload } from '../core/handle.ts';
import type { MailAttachment } from '../core/outbox.ts';
import { Refusal } from '../core/refusal.ts';
import { fileNameOf } from './documents.ts';
import { attachFile, forgetSignedCopy, type InvoiceRow } from './store.ts';

/** Beside the invoice as it stands now, for as long as its contents stay the same. */
export function keepCopy(db: Database, invoice: InvoiceRow, { hash, size }: Upload) {
  forgetSignedCopy(db, invoice.id);
  const id = attachFile(db, invoice, {
    name: fileNameOf(invoice, 'potpisano.pdf'),
    type: 'application/pdf',
    size,
    hash,
    signed_version: invoice.version
  });
  return { id };
}

export function findSignedCopy(db: Database, invoice: InvoiceRow): MailAttachment {
  const copy = db.one<MailAttachment>(
    'SELECT name, type, hash FROM invoice_attachments WHERE invoice_id = :id AND signed_version IS NOT NULL',
    { id: invoice.id }
  );
  if (!copy)
    throw new Refusal(409, 'SIGNED_COPY_MISSING', 'This invoice has no signed copy as it stands now');
  return copy;
}
