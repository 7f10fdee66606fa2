/*
 * Wraps the service's calls for incoming invoices, turning plain arguments into the query, path or
 * body each one takes. Saving and importing both carry the version the caller last knew, so the
 * service can refuse when the candidate has changed since. A draft passes through
 * normaliseIncomingDraft on its way out, and the review compares with that same form to recognise
 * its own saving.
 */
import {
  getIncomingCandidate,
  importIncomingCandidate,
  listIncomingCandidates,
  saveIncomingCandidate,
  scanIncomingMailboxes,
  uploadIncomingFiles,
  type CandidateStatus,
  type IncomingInvoiceDraft
} from '#contract/incoming-invoices.ts';
import { apiClient } from '#core/http.ts';
import { expenseCategories } from '#domain/expense-categories.ts';

type Listed = { statuses?: CandidateStatus[]; source?: 'upload' | 'email'; limit?: number };
const openStatuses: CandidateStatus[] = ['processing', 'needs_review', 'failed'];
/** Large scans take their time on the way. */
const uploadTimeout = 10 * 60_000;

/** What the service does for invoices that come past the exchange. */
export const incomingImportApi = {
  // Left out, statuses means the three open ones. An empty list joins to '' and becomes undefined,
  // so no status is asked for at all.
  listIncomingCandidates: ({ statuses = openStatuses, source, limit = 50 }: Listed = {}) =>
    apiClient.call(listIncomingCandidates, {
      query: { limit, status: statuses.join(',') || undefined, source }
    }),

  scanIncomingMailboxes: ({ inboxIds, daysBack }: { inboxIds: string[]; daysBack: number }) =>
    apiClient.call(scanIncomingMailboxes, {
      body: { inbox_ids: inboxIds, days_back: daysBack },
      timeout: uploadTimeout
    }),

  uploadIncomingFiles: (files: File[]) =>
    apiClient.call(uploadIncomingFiles, { files: { files }, timeout: uploadTimeout }),

  getIncomingCandidate: (candidateId: string) =>
    apiClient.call(getIncomingCandidate, { params: { candidateId } }),

  saveIncomingCandidate: (candidateId: string, version: number, draft: IncomingInvoiceDraft) =>
    apiClient.call(saveIncomingCandidate, {
      params: { candidateId },
      body: { version, invoice: normaliseIncomingDraft(draft) }
    }),

  importIncomingCandidate: (candidateId: string, version: number) =>
    apiClient.call(importIncomingCandidate, { params: { candidateId }, body: { version } })
};

/** The reviewed invoice as the service keeps it. */
export function normaliseIncomingDraft(draft: IncomingInvoiceDraft): IncomingInvoiceDraft {
  // A category that is not among the known ones becomes '', and its confidence and source are
  // emptied with it below. A confidence is held between 0 and 1: 1.4 becomes 1, and what is no
  // number becomes 0.
  const category = expenseCategories.find((known) => known === draft.expense_category) ?? '';
  return {
    ...draft,
    currency: draft.currency.trim().toUpperCase(),
    expense_category: category,
    expense_category_confidence: category
      ? Math.min(1, Math.max(0, Number(draft.expense_category_confidence) || 0))
      : 0,
    expense_category_source: category ? draft.expense_category_source : '',
    items: draft.items.map((item) => ({ ...item, tax: String(item.tax || 0) }))
  };
}
