import { v7 as newId } from 'uuid';
import type { IntegrationExecution, IntegrationTemplateKey } from '#contract/integration-workflows.ts';
import type { Database } from '../core/database.ts';
import { emit } from '../core/events.ts';
import { defineJob, growingPauses } from '../core/jobs.ts';
import { notifyOn } from '../notifications/notify.ts';
import { membersOf } from '../notifications/receivers.ts';
import './tables.ts';

declare module '../core/events.ts' {
  interface EventMap {
    /** A run needs somebody. */
    'integration.stuck': { companyId: string; template: IntegrationTemplateKey; subject: string };
  }
}

export type RunRow = IntegrationExecution & {
  company_id: string;
  source: string;
  work: string | null;
  waits: number;
  attempts: number;
};
export type Subject = Pick<RunRow, 'company_id' | 'template' | 'source' | 'subject'>;

export const findRun = (db: Database, id: string) =>
  db.one<RunRow>('SELECT * FROM integration_runs WHERE id = :id', { id });

export const findRunOf = (db: Database, { template, source }: Pick<RunRow, 'template' | 'source'>) =>
  db.one<RunRow>('SELECT * FROM integration_runs WHERE template = :template AND source = :source', {
    template,
    source
  });

/** The first run for something, or another try of it. */
export function beginRun(db: Database, subject: Subject): RunRow {
  const now = new Date().toISOString();
  const known = findRunOf(db, subject);
  const id = known?.id ?? newId();
  const fresh = { status: 'running', error_code: '', waits: 0, started_at: now, finished_at: null };
  if (known) db.update('integration_runs', id, fresh);
  else db.insert('integration_runs', { id, ...subject, ...fresh });
  return findRun(db, id)!;
}

/** What didn't go well waits for a person, who tries it again or settles it by himself. */
export function endRun(
  db: Database,
  run: RunRow,
  status: 'completed' | 'completed_with_errors' | 'failed',
  errorCode = ''
) {
  const waits = status !== 'completed';
  db.update('integration_runs', run.id, {
    status,
    error_code: errorCode,
    waits,
    attempts: 0,
    finished_at: new Date().toISOString()
  });
  const { company_id: companyId, template, subject } = run;
  if (waits) emit(db, 'integration.stuck', { companyId, template, subject });
}

notifyOn('integration.stuck', {
  type: 'integration_run_failed',
  title: 'notifications.events.integrationStuck',
  // Who approves payables hears from them.
  when: ({ template }) => template !== 'payables_to_sap',
  company: ({ companyId }) => companyId,
  receivers: ({ companyId }, db) => membersOf(db, companyId, { mayDo: ['integrations-manage'] }),
  groupKey: ({ template }) => `integration:${template}`,
  content: ({ subject }) => ({ subtitle: subject, data: { path: '/company/workflows/operations' } })
});

const days = 90;

defineJob(
  'INTEGRATION_TIDYING',
  ({ service }) => {
    const before = new Date(Date.now() - days * 86_400_000).toISOString();
    service.db.run('DELETE FROM integration_runs WHERE finished_at < :before AND waits = 0', { before });
    return Promise.resolve();
  },
  { clock: '55 3 * * *', retryAfter: growingPauses, title: 'notifications.jobs.tidying' }
);
