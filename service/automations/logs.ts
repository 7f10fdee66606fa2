import { v7 as newId } from 'uuid';
import type { ShareWorkflowLog } from '#contract/share-workflows.ts';
import type { Database } from '../core/database.ts';
import { during, emit, type EventMap } from '../core/events.ts';
import { pageAddress } from '../core/handle.ts';
import { mailStatuses } from '../core/outbox.ts';
import { notifyOn } from '../notifications/notify.ts';
import { mendersOf } from '../notifications/receivers.ts';
import { defineLetters } from '../share/letters.ts';
import type { LinkRow } from '../share/links.ts';
import { writeMail } from '../share/mailing.ts';
import { findRecipient, findWorkflowRow, type WorkflowRow } from './store.ts';

declare module '../core/events.ts' {
  interface EventMap {
    /** Somebody didn't get what a rule has shared, or may have got it: his server never said so. */
    'workflow.undelivered': {
      status: 'failed' | 'ambiguous';
      companyId: string;
      userId: string | null;
      workflowId: number;
      /** Who, or what couldn't be shared at all. */
      subjects: string[];
    };
  }
}

type Note = Pick<ShareWorkflowLog, 'item_name' | 'recipient' | 'status' | 'reason'> & {
  item_count?: number;
  node_id?: number;
  contact_id?: number;
  link_id?: string;
};

/** Keeps for the rule's list what has become of something. */
export function note(db: Database, row: WorkflowRow, { item_count = 1, ...entry }: Note, now: string) {
  const id = newId();
  db.insert('share_workflow_logs', {
    id,
    company_id: row.company_id,
    workflow_id: row.id,
    created_at: now,
    item_count,
    ...entry
  });
  return id;
}

type Noted = { workflow_id: number; link_id: string | null; contact_id: number | null; recipient: string };

/** Hands over what is noted as waiting. */
export const sendNoted = defineLetters('workflow', {
  find(service, id) {
    const { db } = service;
    const noted = db.one<Noted>("SELECT * FROM share_workflow_logs WHERE id = :id AND status = 'waiting'", {
      id
    });
    if (!noted) return;
    const rule = findWorkflowRow(db, noted.workflow_id)!;
    const link = db.one<LinkRow>('SELECT * FROM share_links WHERE id = :id', { id: noted.link_id });
    const recipient = findRecipient(db, rule, noted);
    // What went out before the service has paused a rule is for all its recipients. Who pauses it himself, stops the rest.
    const isOn = rule.is_active || rule.paused_reason;
    if (!link || !recipient || !isOn) return 'withdrawn';
    const url = pageAddress({ service, headers: {} }, `/s/${link.public_id}`);
    return { company_id: link.company_id, recipient, links: [link.id], ...writeMail(db, link, { url }) };
  },
  settle(db, letters) {
    for (const { id, status, reason } of letters)
      db.run(
        // His address may have been mended while it waited.
        `UPDATE share_workflow_logs SET status = :status, reason = :reason,
           recipient = coalesce((SELECT email FROM share_contacts WHERE id = contact_id), recipient) WHERE id = :id`,
        { id, status, reason }
      );
    const missed = db.all<Omit<EventMap['workflow.undelivered'], 'subjects'> & { subjects: string }>(
      `SELECT status, rules.company_id AS companyId, created_by AS userId, rules.id AS workflowId,
         json_group_array(recipient) AS subjects
       FROM share_workflow_logs logs JOIN share_workflows rules ON rules.id = workflow_id
       WHERE logs.id IN (SELECT value FROM json_each(:ids)) AND status IN ('failed', 'ambiguous')
         AND reason <> 'withdrawn' GROUP BY rules.id, status`,
      { ids: JSON.stringify(letters.map(({ id }) => id)) }
    );
    for (const { subjects, ...about } of missed)
      emit(db, 'workflow.undelivered', { ...about, subjects: JSON.parse(subjects) as string[] });
  }
});

// Somebody has sent the link again by hand, perhaps to the right address by now.
during('share.link-mailed', (db, { linkId, email, outcome }) =>
  db.run(
    `UPDATE share_workflow_logs SET recipient = :email, status = :status, reason = :reason
     WHERE link_id = :linkId AND status IN ('failed', 'ambiguous') AND (recipient = :email COLLATE NOCASE OR contact_id = (
       SELECT id FROM share_contacts WHERE company_id = share_workflow_logs.company_id AND email = :email))`,
    {
      linkId,
      email,
      status: outcome === 'unknown' ? 'ambiguous' : mailStatuses[outcome],
      reason: outcome === 'sent' ? '' : outcome
    }
  )
);

for (const [status, title] of [
  ['failed', 'notifications.events.workflowUndelivered'],
  ['ambiguous', 'notifications.events.workflowUnknown']
] as const) {
  notifyOn('workflow.undelivered', {
    type: 'workflow_undelivered',
    title,
    when: (missed) => missed.status === status,
    company: ({ companyId }) => companyId,
    receivers: ({ companyId, userId }, db) => mendersOf(db, companyId, userId),
    groupKey: ({ workflowId }) => `workflow-undelivered:${workflowId}:${status}`,
    content: ({ subjects, workflowId }) => ({
      subtitle: subjects.join(', '),
      data: { path: `/company/workflows?view=sent&rule=${workflowId}` }
    })
  });
}
