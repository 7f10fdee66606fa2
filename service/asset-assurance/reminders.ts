import type { Database } from '../core/database.ts';
import { emit } from '../core/events.ts';
import { defineJob, growingPauses, startJob } from '../core/jobs.ts';
import { notifyOn } from '../notifications/notify.ts';
import { membersOf } from '../notifications/receivers.ts';

declare module '../core/events.ts' {
  interface EventMap {
    /** The time has come at which people wanted to be reminded of a task. */
    'issue.reminder-due': {
      companyId: string;
      portfolioId: string;
      issueId: string;
      subject: string;
      place: string;
      receivers: string[];
    };
  }
}

const job = 'ISSUE_REMINDER';

export const planReminder = (
  db: Database,
  companyId: string,
  { id, remind_at: at }: { id: string; remind_at: string }
) => startJob(db, job, { companyId }, { id }, { at, key: id });

type Due = {
  issue_id: string;
  recipients: string;
  portfolio_id: string;
  subject: string;
  place: string | null;
};

defineJob<{ id: string }>(
  job,
  ({ service: { db }, companyId }, { id }) => {
    db.transaction(() => {
      // Taken back, or its task is settled.
      const due = db.one<Due>(
        `SELECT issue_id, recipients, i.portfolio_id, subject, display_name AS place FROM issue_reminders r
         JOIN portfolio_issues i ON i.id = r.issue_id LEFT JOIN portfolio_entities e ON e.id = i.entity_id
         WHERE r.id = :id AND i.closed_at IS NULL`,
        { id }
      );
      if (!due) return;
      const members = new Set(membersOf(db, companyId!));
      emit(db, 'issue.reminder-due', {
        companyId: companyId!,
        portfolioId: due.portfolio_id,
        issueId: due.issue_id,
        subject: due.subject,
        place: due.place ?? '',
        receivers: (JSON.parse(due.recipients) as string[]).filter((userId) => members.has(userId))
      });
      db.run('DELETE FROM issue_reminders WHERE id = :id', { id });
      db.run('UPDATE portfolio_issues SET version = version + 1 WHERE id = :id', { id: due.issue_id });
    });
    return Promise.resolve();
  },
  { retryAfter: growingPauses, title: 'notifications.jobs.portfolios' }
);

notifyOn('issue.reminder-due', {
  type: 'issue_reminder',
  title: 'notifications.events.issueReminder',
  company: ({ companyId }) => companyId,
  receivers: ({ receivers }) => receivers,
  groupKey: ({ issueId }) => `issue_reminder:${issueId}`,
  content: ({ portfolioId, issueId, subject, place }) => ({
    subtitle: [subject, place].filter(Boolean).join(', '),
    data: { path: `/company/asset-assurance/portfolios/${portfolioId}/issues?issue=${issueId}` }
  })
});
