import type { DocumentKind } from '#contract/drive-search.ts';
import type { InboxRoutingConfiguration } from '#contract/integration-workflows.ts';
import { actAs, holdsAny } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import type { StoreFile } from '../core/files.ts';
import { afterRest, again, defineJob, startJob } from '../core/jobs.ts';
import { companyLanguageOf } from '../core/language.ts';
import { OutsideFailure, Refusal } from '../core/refusal.ts';
import type { Service } from '../core/service.ts';
import { findTarget, visitOf } from '../drive/nodes.ts';
import { ensureFolders } from '../drive/tree.ts';
import { listWorkspaces } from '../drive/workspaces.ts';
import { isAdministrator, listOwnInboxes, type AttachmentRow, type MessageRow } from '../email/access.ts';
import { fetchAttachment, fileAttachment, MessageMissing } from '../email/attachment-handlers.ts';
import type { InboxRow } from '../email/providers.ts';
import { later } from '../email/sync-job.ts';
import aiSearch from '../../interface/messages/aiSearch.json' with { type: 'json' };
import { beginRun, endRun, findRun, type RunRow } from './runs.ts';
import { configurationOf, findActive, findWorkflow, type WorkflowRow } from './store.ts';

const template = 'mail_to_drive';
const job = 'MAIL_FILING';
/** In seconds. A mail server that doesn't answer is asked again. */
const pauses = [60, 600, 3600];

type Recognised = AttachmentRow & {
  doc_type: DocumentKind;
  vendor: string;
  received_at: string;
};

/** What of a message was recognised surely enough and lies nowhere yet. */
const listWaiting = (
  db: Database,
  messageId: string,
  { minimum_confidence: least }: InboxRoutingConfiguration
) =>
  db.all<Recognised>(
    `SELECT email_attachments.*, doc_type, vendor, received_at
     FROM email_attachments JOIN smart_inbox_items ON attachment_id = email_attachments.id
     WHERE message_id = :messageId AND status = 'pending' AND confidence >= :least ORDER BY place`,
    { messageId, least }
  );

during('email.documents-recognised', (db, { messageId }) => {
  const message = db.one<MessageRow & Pick<InboxRow, 'company_id' | 'email'>>(
    `SELECT email_messages.*, company_id, email FROM email_messages
     JOIN email_inboxes ON email_inboxes.id = inbox_id WHERE email_messages.id = :messageId`,
    { messageId }
  )!;
  const workflow = findActive(db, message.company_id, template);
  const configuration = workflow && configurationOf(workflow);
  // Anybody can write a known address into a message.
  if (!configuration?.inbox_ids.includes(message.inbox_id) || message.is_forged) return;
  if (listWaiting(db, messageId, configuration).length === 0) return;
  // What the mail is about is for its reader alone.
  const run = beginRun(db, {
    company_id: message.company_id,
    template,
    source: messageId,
    subject: message.email
  });
  fileSoon(db, run);
});

export const fileSoon = (db: Database, { id, company_id: companyId }: RunRow) =>
  startJob(db, job, { companyId }, { runId: id });

defineJob<{ runId: string }>(
  job,
  async ({ service }, { runId }) => {
    const { db } = service;
    const run = findRun(db, runId);
    const workflow = run && findWorkflow(db, run.company_id, template);
    if (!run) return;
    if (workflow && actAs(db, workflow, new Date().toISOString()) === 'rests') {
      db.update('integration_runs', run.id, { status: 'pending' });
      return afterRest();
    }
    try {
      if (!workflow) throw new Refusal(409, 'WORKFLOW_REMOVED', 'This workflow is gone');
      // A mail server that was silent may answer hours later.
      if (!workflow.is_active) throw new Refusal(409, 'WORKFLOW_PAUSED', 'This workflow is switched off');
      const faults = await service.files.storeDuring((store) => fileAll(service, run, workflow, store));
      const status = faults.length === 0 ? 'completed' : 'completed_with_errors';
      db.transaction(() => endRun(db, run, status, faults[0]));
    } catch (error) {
      if (service.closed) throw error;
      const refusal =
        error instanceof OutsideFailure ? error.refusal : error instanceof Refusal ? error : undefined;
      if (!refusal) console.error('[integrations] Filing mail failed:', error);
      const isFinal = error instanceof Refusal && error.status !== 502;
      const pause = isFinal ? undefined : pauses[run.attempts];
      const code = refusal?.code ?? 'INTERNAL_ERROR';
      if (pause === undefined) return db.transaction(() => endRun(db, run, 'failed', code));
      db.update('integration_runs', run.id, {
        status: 'pending',
        error_code: code,
        attempts: run.attempts + 1
      });
      return again(later(pause * 1000));
    }
  },
  { atOnce: 8, retryAfter: pauses, title: 'notifications.jobs.smartInbox' }
);

/** Answers why files were left out; those beside them are filed all the same. */
async function fileAll(service: Service, run: RunRow, workflow: WorkflowRow, store: StoreFile) {
  const { db } = service;
  if (!db.one('SELECT 1 FROM email_messages WHERE id = :source', { source: run.source })) {
    throw new Refusal(410, 'MESSAGE_GONE', 'This message is no longer in the mailbox');
  }
  const configuration = configurationOf(workflow)!;
  const faults: string[] = [];
  const files = listWaiting(db, run.source, configuration);
  for (const file of files) {
    try {
      const content = await fetchAttachment(service, file, store);
      db.transaction(() => {
        const visit = visitOf({ db, caller: makerOf(db, workflow, run), now: new Date().toISOString() });
        const root = findTarget(visit, driveOf(db, run.company_id).root_id);
        const folder = ensureFolders(visit, root, pathOf(db, run.company_id, configuration, file));
        fileAttachment(visit, file, content, String(folder.row.id), { isAutomatic: true });
      });
    } catch (error) {
      // Alone it is the whole run, as is what keeps any file from being filed.
      if (!(error instanceof MessageMissing) || files.length === 1) throw error;
      faults.push(error.refusal.code);
    }
  }
  return faults;
}

/** The first that people work in: the system's own are fed by other features. */
function driveOf(db: Database, companyId: string) {
  const drive = listWorkspaces(db, companyId).find((one) => !one.is_system && one.provider === 'local');
  if (!drive) throw new Refusal(404, 'DRIVE_MISSING', 'The company has no drive');
  return drive;
}

/** It has the rights that its maker has now: his own mail, and with the right to everything that of all. */
function makerOf(db: Database, workflow: WorkflowRow, run: RunRow) {
  const maker = actAs(db, workflow, new Date().toISOString());
  const message = db.one<MessageRow>('SELECT * FROM email_messages WHERE id = :source', {
    source: run.source
  });
  const mayFile =
    maker &&
    maker !== 'rests' &&
    (isAdministrator(maker) ||
      (holdsAny(maker.company.permissions, ['integrations-manage']) &&
        listOwnInboxes({ db, ...maker }).some(({ id }) => id === message?.inbox_id)));
  if (!mayFile) throw new Refusal(403, 'RIGHTS_LOST', 'Who has switched this on may no longer do that');
  return maker.caller;
}

function pathOf(
  db: Database,
  companyId: string,
  { base_folder_name: base, path_segments: segments }: InboxRoutingConfiguration,
  { doc_type: kind, vendor, received_at: at }: Recognised
) {
  const names = {
    year: at.slice(0, 4),
    month: at.slice(5, 7),
    document_type: aiSearch.docType[kind][companyLanguageOf(db, companyId)],
    supplier: vendor
  };
  return [base, ...segments.map((segment) => names[segment])]
    .map((name) =>
      name
        .replace(/[\\/\r\n]/g, '-')
        .trim()
        .slice(0, 200)
    )
    .join('/');
}
