/*
 * Tells people in the company when an invoice waits for approval and when accounting has refused
 * an approved one. Loading the module is enough: it adds the payable events to the shared event
 * map and registers both notices, which take their text and link from the case itself.
 */
import { notifyOn } from '../notifications/notify.ts';
import { membersOf } from '../notifications/receivers.ts';
import type { Database } from '../core/database.ts';
import type { CaseRow } from './store.ts';

type PayableEvent = { companyId: string; caseId: string; userId?: string };

declare module '../core/events.ts' {
  interface EventMap {
    /** An invoice waits for its approval. */
    'payable.submitted': PayableEvent;
    'payable.approved': PayableEvent & { invoiceId: string };
    /** The accounting system doesn't take an approved invoice. `userId` is who has approved it. */
    'payable.refused': PayableEvent;
  }
}

const contentOf = ({ caseId }: PayableEvent, db: Database) => {
  const row = db.one<CaseRow>('SELECT * FROM ap_cases WHERE id = :caseId', { caseId })!;
  // A missing number or supplier name leaves no stray dot, since empty parts are dropped before
  // the join.
  return {
    subtitle: [row.invoice_number, row.supplier_name].filter(Boolean).join(' · '),
    resource_type: 'payable',
    resource_id: caseId,
    data: { path: `/company/ap/cases/${caseId}` }
  };
};

notifyOn('payable.submitted', {
  type: 'accounts_payable_approval',
  title: 'accountsPayable.notices.submitted',
  company: ({ companyId }) => companyId,
  // Whoever has submitted the invoice isn't asked to approve it by this notice.
  receivers: ({ companyId, userId }, db) =>
    membersOf(db, companyId, { mayDo: ['ap-approvals-decide'], except: userId }),
  // Both notices use the same key, so they belong to one group per case.
  groupKey: ({ caseId }) => `payable:${caseId}`,
  content: contentOf
});
notifyOn('payable.refused', {
  type: 'accounts_payable_refused',
  title: 'accountsPayable.notices.refused',
  company: ({ companyId }) => companyId,
  receivers: ({ companyId, userId }, db) => {
    const readers = membersOf(db, companyId, { mayDo: ['ap-cases-read'] });
    // The approver alone is told, as long as that person may still read cases. Otherwise, or if
    // the event names nobody, everybody who may read them is told.
    return userId && readers.includes(userId) ? [userId] : readers;
  },
  groupKey: ({ caseId }) => `payable:${caseId}`,
  content: contentOf
});
