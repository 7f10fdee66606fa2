import { connectInvoiceMail } from '../purchases/mailboxes.ts';
import { listOwnInboxes, type AttachmentRow } from './access.ts';
import { fetchAttachments } from './attachment-handlers.ts';

// The import of incoming invoices looks through mailboxes, too: each user's through his own.
connectInvoiceMail({
  list: (reader) => listOwnInboxes(reader).map(({ id, email }) => ({ id, address: email })),
  async readAttachments(service, { inboxIds, since }, store) {
    const found = service.db.all<AttachmentRow>(
      `SELECT email_attachments.* FROM email_attachments JOIN email_messages ON email_messages.id = message_id
       LEFT JOIN smart_inbox_items ON attachment_id = email_attachments.id
       WHERE email_messages.inbox_id IN (SELECT value FROM json_each(:ids)) AND sent_at >= :since AND is_sent = 0 AND is_inline = 0
         AND (mime_type = 'application/pdf' OR mime_type LIKE 'image/%' OR lower(filename) LIKE '%.pdf')
         AND coalesce(doc_type, 'invoice') IN ('invoice', 'bill', 'credit_note', 'debit_note')
       ORDER BY number`,
      { ids: JSON.stringify(inboxIds), since }
    );
    const fetched = await fetchAttachments(service, found, store, { skipGone: true });
    return fetched.map(({ filename, hash, size }) => ({ name: filename, hash, size }));
  }
});
