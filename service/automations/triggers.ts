import type { ShareTriggerType } from '#contract/share-workflows.ts';
import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import type { InvoiceRow } from '../invoices/store.ts';
import {
  findWaiting,
  forgetFolder,
  goOnWithFolder,
  restWithFolder,
  shareSoon,
  withGeneral,
  type ItemKind
} from './store.ts';

/** Rules take up what they wait for. */
function take(
  db: Database,
  companyId: string,
  trigger: ShareTriggerType,
  targets: string[],
  item: { kind: ItemKind; id: string | number },
  now = new Date().toISOString()
) {
  const all = withGeneral(trigger, targets);
  for (const workflowId of findWaiting(db, companyId, trigger, all)) {
    const isNew = db.run(
      `INSERT OR IGNORE INTO share_workflow_items (workflow_id, kind, item_id, noted_at, trigger_type, targets)
       VALUES (:workflowId, :kind, :id, :now, :trigger, :targets)`,
      {
        ...{ workflowId, kind: item.kind, id: String(item.id), now, trigger },
        targets: JSON.stringify(all)
      }
    );
    if (isNew) shareSoon(db, companyId, workflowId);
  }
}

during('drive.uploaded', (db, { companyId, nodeId, folderId, isNew }) => {
  if (isNew) take(db, companyId, 'file_uploaded', [String(folderId)], { kind: 'node', id: nodeId });
});

during('document.archived', (db, { documentId }) => {
  const document = db.one<{ company_id: string; type_id: string | null }>(
    'SELECT company_id, type_id FROM archive_documents WHERE id = :documentId',
    { documentId }
  );
  if (!document) return;
  take(db, document.company_id, 'document_archived', [document.type_id ?? '-'], {
    kind: 'document',
    id: documentId
  });
});

function takeInvoice(db: Database, invoiceId: string, triggers: ShareTriggerType[]) {
  const invoice = db.one<InvoiceRow>('SELECT * FROM invoices WHERE id = :invoiceId', { invoiceId })!;
  const types = [invoice.type, ...(invoice.is_foreign ? ['foreign'] : [])];
  const targets = types.map((type) => `${invoice.sales_type} ${type}`);
  const now = new Date().toISOString();
  for (const trigger of triggers)
    take(db, invoice.company_id, trigger, targets, { kind: 'invoice', id: invoiceId }, now);
}

during('invoice.issued', (db, { companyId, invoiceId }) => {
  // Where there is no exchange nobody decides later: issuing a draft is its approval.
  const region = db.one<{ region: string }>('SELECT region FROM companies WHERE id = :companyId', {
    companyId
  })?.region;
  takeInvoice(db, invoiceId, region === 'eu' ? ['invoice_created', 'invoice_approved'] : ['invoice_created']);
});
during('invoice.received', (db, { invoiceId }) => takeInvoice(db, invoiceId, ['sef_sent']));

const byStatus: Record<string, ShareTriggerType[]> = {
  Sent: ['sef_sent'],
  Seen: ['sef_seen'],
  Approved: ['sef_approved', 'invoice_approved'],
  Rejected: ['sef_rejected'],
  Storno: ['sef_cancelled']
};
during('invoice.status-changed', (db, { invoiceId, to }) => {
  const triggers = byStatus[to];
  if (triggers) takeInvoice(db, invoiceId, triggers);
});

// A purchase that never was on the exchange is approved by whoever releases it for payment.
during('payable.approved', (db, { invoiceId }) => {
  const isOutside = db.one("SELECT 1 FROM invoices WHERE id = :invoiceId AND e_invoice_status = ''", {
    invoiceId
  });
  if (isOutside) takeInvoice(db, invoiceId, ['invoice_approved']);
});

during('drive.trashed', (db, { companyId, nodeId }) => restWithFolder(db, companyId, nodeId));
during('drive.restored', (db, { companyId, nodeId }) => goOnWithFolder(db, companyId, nodeId));
during('drive.deleted', (db, { companyId, nodeId }) => forgetFolder(db, companyId, nodeId));
