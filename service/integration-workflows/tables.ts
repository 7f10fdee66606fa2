import { defineStep } from '../core/database.ts';
import '../email/tables.ts';

defineStep(
  '2027-01-03 integration workflows: what outside systems do by themselves',
  `CREATE TABLE integration_workflows (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     template TEXT NOT NULL, is_system INTEGER NOT NULL DEFAULT 0, is_active INTEGER NOT NULL,
     -- As JSON, for those that ask for one.
     configuration TEXT,
     -- In whose name it acts.
     created_by TEXT REFERENCES users (id) ON DELETE SET NULL,
     created_at TEXT NOT NULL, version INTEGER NOT NULL DEFAULT 1,
     UNIQUE (company_id, template)
   );

   -- They outlive their workflow.
   CREATE TABLE integration_runs (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     template TEXT NOT NULL,
     -- What it is about: the same thing never has two runs.
     source TEXT NOT NULL, subject TEXT NOT NULL,
     -- By what its work is known elsewhere.
     work TEXT,
     status TEXT NOT NULL, error_code TEXT NOT NULL DEFAULT '', waits INTEGER NOT NULL DEFAULT 0,
     attempts INTEGER NOT NULL DEFAULT 0, started_at TEXT NOT NULL, finished_at TEXT,
     UNIQUE (source, template)
   );
   CREATE INDEX integration_runs_by_time ON integration_runs (company_id, started_at, id);
   CREATE INDEX integration_runs_waiting ON integration_runs (company_id, started_at) WHERE waits = 1;
   CREATE INDEX integration_runs_by_work ON integration_runs (work) WHERE work IS NOT NULL;`
);

defineStep(
  '2027-01-07 integration workflows: runs name the mailbox, and not what its mail is about',
  `UPDATE integration_runs SET subject = coalesce(
     (SELECT email FROM email_inboxes WHERE id =
       (SELECT inbox_id FROM email_messages WHERE email_messages.id = source)),
     -- The message is gone: it was in one of those that are filed.
     (SELECT group_concat(email, ', ') FROM email_inboxes WHERE id IN (
       SELECT value FROM integration_workflows AS flows, json_each(configuration, '$.inbox_ids')
       WHERE flows.company_id = integration_runs.company_id AND flows.template = integration_runs.template)), '')
   WHERE template = 'mail_to_drive'`
);
