import { v7 as newId } from 'uuid';
import type { WebhookEvent } from '#contract/webhooks.ts';
import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { deliverSoon } from './sending.ts';
import type { WebhookRow } from './store.ts';

/** Notes what happened for each address that wants to hear of it. */
function publish(db: Database, companyId: string, event: WebhookEvent, data: Record<string, unknown>) {
  const webhooks = db.all<WebhookRow>(
    `SELECT * FROM webhooks WHERE company_id = :companyId AND is_active = 1
       AND :event IN (SELECT value FROM json_each(events))`,
    { companyId, event }
  );
  const now = new Date().toISOString();
  for (const webhook of webhooks) {
    db.insert('webhook_deliveries', {
      id: `msg_${newId()}`,
      company_id: companyId,
      webhook_id: webhook.id,
      event,
      body: JSON.stringify({ type: event, timestamp: now, data: { company_id: companyId, ...data } }),
      status: 'pending',
      created_at: now,
      next_attempt_at: now
    });
    deliverSoon(db, webhook);
  }
}

for (const event of ['invoice.issued', 'invoice.received', 'invoice.approved'] as const)
  during(event, (db, { companyId, invoiceId }) => publish(db, companyId, event, { invoice_id: invoiceId }));
during('invoice.status-changed', (db, { companyId, invoiceId, from, to }) =>
  publish(db, companyId, 'invoice.status_changed', { invoice_id: invoiceId, from, to })
);
for (const event of ['despatch.received', 'despatch.delivered', 'receipt.received'] as const)
  during(event, (db, { companyId, adviceId }) => publish(db, companyId, event, { advice_id: adviceId }));
during('payable.submitted', (db, { companyId, caseId }) =>
  publish(db, companyId, 'payable.submitted', { case_id: caseId })
);
during('drive.uploaded', (db, { companyId, nodeId, folderId }) =>
  publish(db, companyId, 'file.uploaded', { node_id: String(nodeId), folder_id: String(folderId) })
);

const ownerIn = (db: Database, table: 'fiscal_receipts' | 'archive_documents' | 'warehouses', id: string) =>
  db.one<{ company_id: string }>(`SELECT company_id FROM ${table} WHERE id = :id`, { id })!.company_id;

during('fiscal-receipt.kept', (db, { receiptId }) =>
  publish(db, ownerIn(db, 'fiscal_receipts', receiptId), 'fiscal_receipt.added', { receipt_id: receiptId })
);
during('document.archived', (db, { documentId }) =>
  publish(db, ownerIn(db, 'archive_documents', documentId), 'document.archived', { document_id: documentId })
);
during('stock.changed', (db, { warehouseId, sellableId, quantity }) =>
  publish(db, ownerIn(db, 'warehouses', warehouseId), 'stock.changed', {
    warehouse_id: warehouseId,
    item_id: sellableId,
    quantity
  })
);
