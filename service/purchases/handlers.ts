import {
  deleteIncomingCandidate,
  getIncomingCandidate,
  getIncomingSource,
  importIncomingCandidate,
  listIncomingCandidates,
  listInvoiceMailboxes,
  saveIncomingCandidate,
  scanIncomingMailboxes,
  uploadIncomingFiles
} from '#contract/incoming-invoices.ts';
import { nameOf, userIdOf } from '../core/access.ts';
import { dayLength } from '../core/days.ts';
import { handle, handleSlowly } from '../core/handle.ts';
import { Refusal } from '../core/refusal.ts';
import { findCandidate, takeIn, toCandidate, type CandidateRow } from './candidates.ts';
import { importCandidate } from './import.ts';
import { listMailboxes, readMailAttachments } from './mailboxes.ts';
import { refuseUnusable, showSource } from './source.ts';
import './first-readings.ts';
import './tables.ts';

handle(listIncomingCandidates, ({ db, company, query }) => {
  const { status = '', source = '', limit = 50 } = query;
  const matching = `FROM incoming_invoices WHERE company_id = :companyId
    AND (:status = '' OR instr(',' || :status || ',', ',' || status || ',') > 0)
    AND (:source = '' OR source = :source)`;
  const values = { companyId: company.id, status, source };
  const rows = db.all<CandidateRow>(`SELECT * ${matching} ORDER BY created_at DESC, id DESC LIMIT :limit`, {
    ...values,
    limit
  });
  const { total } = db.one<{ total: number }>(`SELECT COUNT(*) AS total ${matching}`, values)!;
  return { candidates: rows.map(toCandidate), total };
});

handle(getIncomingCandidate, ({ db, company, params }) =>
  toCandidate(findCandidate(db, company.id, params.candidateId))
);

handle(saveIncomingCandidate, ({ db, company, params, body }) => {
  const row = findCandidate(db, company.id, params.candidateId);
  refuseUnread(row);
  // What the caller leaves out was found since he has read the invoice.
  const invoice = { ...(JSON.parse(row.invoice!) as object), ...body.invoice };
  db.updateVersion('incoming_invoices', row.id, body.version, { invoice: JSON.stringify(invoice) });
  return toCandidate(findCandidate(db, company.id, row.id));
});

handle(deleteIncomingCandidate, ({ db, company, params, emit }) => {
  const row = findCandidate(db, company.id, params.candidateId);
  if (row.status === 'imported') throw alreadyImported();
  db.run('DELETE FROM incoming_invoices WHERE id = :id', { id: row.id });
  emit('file.dropped', { hash: row.file_hash });
  if (row.status === 'processing') emit('incoming-invoice.read', { candidateId: row.id, errorCode: '' });
  emit('incoming-invoice.settled', { companyId: company.id, fileHash: row.file_hash, isImported: false });
});

handle(importIncomingCandidate, ({ db, company, caller, params, body, now, emit }) => {
  const row = findCandidate(db, company.id, params.candidateId);
  // After a lost answer, and when two people have pressed the button.
  if (row.invoice_id) return { invoice_id: row.invoice_id, candidate: toCandidate(row) };
  refuseUnread(row);
  db.updateVersion('incoming_invoices', row.id, body.version, { status: 'imported' });
  const invoiceId = importCandidate(db, company, row, { at: now, userName: nameOf(caller) });
  db.update('incoming_invoices', row.id, { invoice_id: invoiceId, imported_at: now });
  emit('invoice.received', { companyId: company.id, invoiceId, userId: userIdOf(caller) });
  emit('incoming-invoice.settled', { companyId: company.id, fileHash: row.file_hash, isImported: true });
  return { invoice_id: invoiceId, candidate: toCandidate(findCandidate(db, company.id, row.id)) };
});

handleSlowly(getIncomingSource, ({ service, db, company, params }) =>
  showSource(service, company, findCandidate(db, company.id, params.candidateId))
);

handle(uploadIncomingFiles, ({ db, company, caller, uploads, now }) => {
  if (uploads.length === 0) throw new Refusal(400, 'FILE_MISSING', 'No file was sent');
  uploads.forEach(refuseUnusable);
  return takeIn(db, uploads, { companyId: company.id, userId: userIdOf(caller), source: 'upload', at: now });
});

handle(listInvoiceMailboxes, listMailboxes);

handleSlowly(
  scanIncomingMailboxes,
  async ({ service, db, company, caller, body, now, storeFile, change }) => {
    const own = listMailboxes({ db, caller, company }).map(({ id }) => id);
    const inboxIds = body.inbox_ids.filter((id) => own.includes(id));
    if (inboxIds.length === 0) throw new Refusal(422, 'MAILBOX_MISSING', 'No such mailbox is connected');
    const since = new Date(Date.parse(now) - body.days_back * dayLength).toISOString();
    const files = await readMailAttachments(service, { inboxIds, since }, storeFile);
    return change(() => {
      const origin = { companyId: company.id, userId: userIdOf(caller), source: 'email' as const, at: now };
      const {
        candidates,
        existing_count: existing,
        already_imported_count: imported
      } = takeIn(db, files, origin);
      return {
        candidates,
        created_count: candidates.length - existing,
        existing_count: existing + imported
      };
    });
  }
);

function refuseUnread({ status }: CandidateRow) {
  if (status === 'imported') throw alreadyImported();
  if (status !== 'needs_review')
    throw new Refusal(409, 'CANDIDATE_UNREAD', 'This document has not been read yet');
}

const alreadyImported = () => new Refusal(409, 'CANDIDATE_IMPORTED', 'This invoice is in the books already');
