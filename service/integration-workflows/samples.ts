import { v7 as newId } from 'uuid';
import type { InboxRoutingConfiguration } from '#contract/integration-workflows.ts';
import type { Database } from '../core/database.ts';
import type { Subject } from './runs.ts';
import { addWorkflow } from './store.ts';

const minute = 60_000;

/** How the filing of the accounts office's mail went: how long ago in minutes, seconds, what went wrong. */
const runs: [number, number, string?][] = [
  [94, 6],
  [1210, 14, 'MESSAGE_GONE'],
  [1490, 4],
  [2860, 38, 'MAIL_PROVIDER_UNREACHABLE'],
  [2930, 5]
];

export function addSampleWorkflows(db: Database, companyId: string, userId: string, now: string) {
  const inbox = db.one<{ id: string; email: string }>(
    "SELECT id, email FROM email_inboxes WHERE company_id = :companyId AND email LIKE 'racuni@%'",
    { companyId }
  )!;
  const configuration: Omit<InboxRoutingConfiguration, 'version'> = {
    inbox_ids: [inbox.id],
    base_folder_name: 'Dokumenti iz pošte',
    path_segments: ['year', 'document_type', 'supplier'],
    minimum_confidence: 0.8
  };
  const template = 'mail_to_drive';
  addWorkflow(
    db,
    {
      company_id: companyId,
      template,
      created_by: userId,
      configuration: JSON.stringify(configuration)
    },
    now
  );
  for (const [minutes, seconds, code = ''] of runs) {
    const start = new Date(Date.parse(now) - minutes * minute).toISOString();
    const subject = { company_id: companyId, template, source: newId(), subject: inbox.email } as const;
    addRun(db, subject, start, seconds, code);
  }

  const arrivals = db.all<{ id: string; company_id: string; subject: string; created_at: string }>(
    `SELECT id, company_id, document_reference || ', ' || counterparty_name AS subject, created_at
     FROM peppol_documents WHERE direction = 'inbound'`
  );
  for (const { id: source, created_at: start, ...arrival } of arrivals)
    addRun(db, { ...arrival, template: 'peppol_purchases', source }, start, 2);
}

function addRun(db: Database, subject: Subject, start: string, seconds: number, code = '') {
  const status = code === 'MESSAGE_GONE' ? 'completed_with_errors' : code ? 'failed' : 'completed';
  db.insert('integration_runs', {
    id: newId(),
    ...subject,
    status,
    error_code: code,
    waits: code !== '',
    started_at: start,
    finished_at: new Date(Date.parse(start) + seconds * 1000).toISOString()
  });
}
