import {
  applyIntegrationTemplate,
  deleteIntegrationWorkflow,
  getIntegrationCatalog,
  integrationTemplates,
  listIntegrationExceptions,
  listIntegrationExecutions,
  listIntegrationWorkflows,
  resolveIntegrationException,
  retryIntegrationExecution,
  setIntegrationWorkflowActive,
  type InboxRoutingConfiguration,
  type IntegrationException,
  type IntegrationExecution,
  type IntegrationTemplateKey
} from '#contract/integration-workflows.ts';
import { nameOf, userIdOf } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { handle, type Call } from '../core/handle.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import { isAdministrator, listOwnInboxes } from '../email/access.ts';
import { fileSoon } from './mail.ts';
import { retryArrival, takeWaiting } from './peppol.ts';
import { beginRun, findRun } from './runs.ts';
import { retryPayable } from './sap.ts';
import {
  addWorkflow,
  findWorkflow,
  missingFor,
  requirementOf,
  toWorkflow,
  type WorkflowRow
} from './store.ts';

const takesRouting = (template: IntegrationTemplateKey) => template === 'mail_to_drive';

handle(getIntegrationCatalog, ({ db, company }) => ({
  // At home the state's own exchange carries the invoices.
  templates: integrationTemplates
    .filter((key) => company.region === 'eu' || key !== 'peppol_purchases')
    .map((key) => {
      const missing = missingFor(db, company.id, key);
      return {
        key,
        integrations: [requirementOf[key]],
        available: missing.length === 0,
        missing_requirements: missing,
        takes_routing: takesRouting(key)
      };
    })
}));

const listRows = (db: Database, companyId: string) =>
  db.all<WorkflowRow>(
    'SELECT * FROM integration_workflows WHERE company_id = :companyId ORDER BY created_at, id',
    { companyId }
  );

function requireWorkflow(db: Database, companyId: string, id: string) {
  const row = listRows(db, companyId).find((workflow) => workflow.id === id);
  if (!row) throw notFound('This workflow');
  return row;
}

handle(listIntegrationWorkflows, ({ db, company }) =>
  listRows(db, company.id).map((row) => toWorkflow(db, row))
);

function refuseMissing(db: Database, companyId: string, template: IntegrationTemplateKey) {
  const missing = missingFor(db, companyId, template);
  if (missing.length === 0) return;
  throw new Refusal(409, 'INTEGRATION_PREREQUISITE_REQUIRED', 'A connection that this needs is missing', {
    details: { missing_requirements: missing }
  });
}

type CompanyCall = Pick<Call<typeof applyIntegrationTemplate>, 'db' | 'company' | 'caller'>;

/** Whoever has the right to everything may file the mail of all, and others their own. */
function refuseInboxes(call: CompanyCall, ids: string[]) {
  const { db, company } = call;
  const open = isAdministrator(call)
    ? db.all<{ id: string }>('SELECT id FROM email_inboxes WHERE company_id = :id', { id: company.id })
    : listOwnInboxes(call);
  if (ids.every((wanted) => open.some(({ id }) => id === wanted))) return;
  throw new Refusal(403, 'INBOX_NOT_OWN', 'You may not file the mail of these mailboxes', {
    details: { field: 'inbox_ids' }
  });
}

function write({ version: _seen, ...configuration }: InboxRoutingConfiguration) {
  return JSON.stringify({ ...configuration, base_folder_name: configuration.base_folder_name.trim() });
}

handle(applyIntegrationTemplate, (call) => {
  const { db, company, caller, body, now } = call;
  const { key, configuration } = body;
  refuseMissing(db, company.id, key);
  if (takesRouting(key) !== Boolean(configuration)) {
    throw new Refusal(400, 'INVALID_INPUT', 'Say where the documents go', {
      details: { field: 'configuration' }
    });
  }
  if (configuration) refuseInboxes(call, configuration.inbox_ids);
  const fields = {
    created_by: userIdOf(caller) ?? null,
    configuration: configuration ? write(configuration) : null
  };
  const known = findWorkflow(db, company.id, key);
  if (known) {
    db.updateVersion('integration_workflows', known.id, configuration?.version ?? known.version, {
      ...fields,
      is_active: 1
    });
  } else addWorkflow(db, { company_id: company.id, template: key, ...fields }, now);
  if (key === 'peppol_purchases') takeWaiting(db, company.id);
  return toWorkflow(db, findWorkflow(db, company.id, key)!);
});

/** Whoever switches it on answers for it from then on: it acts in his name. */
handle(setIntegrationWorkflowActive, (call) => {
  const { db, company, caller, params, body } = call;
  const row = requireWorkflow(db, company.id, params.workflowId);
  if (body.is_active) {
    refuseMissing(db, company.id, row.template);
    const { configuration } = toWorkflow(db, row);
    if (configuration) refuseInboxes(call, configuration.inbox_ids);
  }
  db.updateVersion('integration_workflows', row.id, row.version, {
    is_active: body.is_active,
    ...(body.is_active && { created_by: userIdOf(caller) ?? null })
  });
  if (body.is_active && row.template === 'peppol_purchases') takeWaiting(db, company.id);
  return toWorkflow(db, requireWorkflow(db, company.id, row.id));
});

handle(deleteIntegrationWorkflow, ({ db, company, params }) => {
  const { id, is_system: isSystem } = requireWorkflow(db, company.id, params.workflowId);
  if (isSystem) throw new Refusal(409, 'WORKFLOW_OF_SYSTEM', 'This workflow can be paused, but not removed');
  db.run('DELETE FROM integration_workflows WHERE id = :id', { id });
});

// ---- Runs

const shownRuns = 100;

/** Of a mail only its reader learns what it is about; to others the run names the mailbox. */
const subjectSql = `coalesce(
  (SELECT concat_ws(', ', nullif(email_messages.subject, ''), coalesce(nullif(from_name, ''), from_email))
   FROM email_messages WHERE id = source AND inbox_id IN (SELECT value FROM json_each(:own))),
  integration_runs.subject) AS subject`;

const valuesFor = (call: CompanyCall) => ({
  companyId: call.company.id,
  own: JSON.stringify(listOwnInboxes(call).map(({ id }) => id))
});

handle(listIntegrationExecutions, (call) =>
  call.db.all<IntegrationExecution>(
    `SELECT id, template, ${subjectSql}, status, error_code, started_at, finished_at FROM integration_runs
     WHERE company_id = :companyId ORDER BY started_at DESC, id DESC LIMIT ${shownRuns}`,
    valuesFor(call)
  )
);

handle(listIntegrationExceptions, (call) =>
  call.db.all<IntegrationException>(
    `SELECT id, template, ${subjectSql}, error_code, finished_at AS since FROM integration_runs
     WHERE company_id = :companyId AND waits = 1 ORDER BY started_at DESC, id DESC LIMIT ${shownRuns}`,
    valuesFor(call)
  )
);

function requireRun(db: Database, companyId: string, id: string) {
  const run = findRun(db, id);
  if (run?.company_id !== companyId) throw notFound('This run');
  return run;
}

handle(resolveIntegrationException, ({ db, company, params }) => {
  const { id } = requireRun(db, company.id, params.executionId);
  db.update('integration_runs', id, { waits: 0 });
});

handle(retryIntegrationExecution, ({ db, company, caller, params, now }) => {
  const run = requireRun(db, company.id, params.executionId);
  if (run.status !== 'failed' && run.status !== 'completed_with_errors') {
    throw new Refusal(409, 'EXECUTION_NOT_FAILED', 'Only what has failed is tried again');
  }
  const workflow = findWorkflow(db, company.id, run.template);
  if (!workflow?.is_active) {
    throw new Refusal(409, 'WORKFLOW_PAUSED', 'This workflow is switched off');
  }
  beginRun(db, run);
  if (run.template === 'peppol_purchases') retryArrival(db, run);
  else if (run.template === 'mail_to_drive') fileSoon(db, run);
  else retryPayable(db, run, { at: now, userId: userIdOf(caller), userName: nameOf(caller) });
});
