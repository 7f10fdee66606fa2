import Type, { type Static } from 'typebox';
import { company, endpoint, Nothing } from './endpoint.ts';
import { Id, Instant, nullable, OperationId } from './shapes.ts';

/** What outside systems and this one can do for each other by themselves. */
export const integrationTemplates = ['peppol_purchases', 'payables_to_sap', 'mail_to_drive'] as const;
export type IntegrationTemplateKey = (typeof integrationTemplates)[number];

/** What must be connected first. */
export const integrationRequirements = ['peppol', 'sap', 'mail'] as const;
export type IntegrationRequirement = (typeof integrationRequirements)[number];

/** Levels of folders below the first one. */
export const pathSegments = ['year', 'month', 'document_type', 'supplier'] as const;

/** Where documents that come by mail are filed. */
export const InboxRoutingConfiguration = Type.Object({
  inbox_ids: Type.Array(Id, { minItems: 1, maxItems: 200 }),
  /** In the company's drive; made when the first document comes. */
  base_folder_name: Type.String({ pattern: '\\S', maxLength: 255 }),
  path_segments: Type.Array(Type.Enum([...pathSegments]), {
    uniqueItems: true,
    maxItems: pathSegments.length
  }),
  /** From 0 to 1. What is recognised less surely waits for a person. */
  minimum_confidence: Type.Number({ minimum: 0, maximum: 1 }),
  /** The version that the user has seen; 0 before it was saved for the first time. */
  version: Type.Integer({ minimum: 0 })
});
export type InboxRoutingConfiguration = Static<typeof InboxRoutingConfiguration>;

export const IntegrationWorkflowTemplate = Type.Object({
  key: Type.Enum([...integrationTemplates]),
  integrations: Type.Array(Type.Enum([...integrationRequirements])),
  /** Everything that it needs is connected. */
  available: Type.Boolean(),
  missing_requirements: Type.Array(Type.Enum([...integrationRequirements])),
  /** It asks where documents go before it is switched on. */
  takes_routing: Type.Boolean()
});
export type IntegrationWorkflowTemplate = Static<typeof IntegrationWorkflowTemplate>;

export const IntegrationWorkflowCatalogData = Type.Object({
  templates: Type.Array(IntegrationWorkflowTemplate)
});
export type IntegrationWorkflowCatalogData = Static<typeof IntegrationWorkflowCatalogData>;

export const IntegrationWorkflow = Type.Object({
  id: Id,
  template: Type.Enum([...integrationTemplates]),
  /** It came with a connection: it can rest, but not be removed. */
  is_system: Type.Boolean(),
  /** "blocked" is switched on, but lacks something. */
  status: Type.Enum(['active', 'paused', 'blocked']),
  missing_requirements: Type.Array(Type.Enum([...integrationRequirements])),
  configuration: nullable(InboxRoutingConfiguration)
});
export type IntegrationWorkflow = Static<typeof IntegrationWorkflow>;

const base = '/company/:companyId/integration-workflows';
const access = company('integrations-manage');

export const getIntegrationCatalog = endpoint('GET', `${base}/catalog`, {
  access,
  answer: IntegrationWorkflowCatalogData
});

export const listIntegrationWorkflows = endpoint('GET', base, {
  access,
  answer: Type.Array(IntegrationWorkflow)
});

/**
 * Switches a template on; a company has one workflow of each, whose configuration is replaced then.
 * 409 INTEGRATION_PREREQUISITE_REQUIRED; 403 INBOX_NOT_OWN.
 */
export const applyIntegrationTemplate = endpoint('POST', `${base}/apply`, {
  access,
  body: Type.Object({
    key: Type.Enum([...integrationTemplates]),
    configuration: Type.Optional(InboxRoutingConfiguration),
    operation_id: Type.Optional(OperationId)
  }),
  answer: IntegrationWorkflow
});

/** 409 INTEGRATION_PREREQUISITE_REQUIRED. */
export const setIntegrationWorkflowActive = endpoint('PUT', `${base}/:workflowId/active`, {
  access,
  body: Type.Object({ is_active: Type.Boolean() }),
  answer: IntegrationWorkflow
});

/** 409 WORKFLOW_OF_SYSTEM. */
export const deleteIntegrationWorkflow = endpoint('DELETE', `${base}/:workflowId`, {
  access,
  answer: Nothing
});

// ---- Runs

const run = {
  id: Id,
  template: Type.Enum([...integrationTemplates]),
  /** What it was about, such as an invoice and who has sent it. */
  subject: Type.String(),
  /** Why it didn't go well. */
  error_code: Type.String()
};

/** "pending" waits for its next try. */
export const executionStatuses = [
  'pending',
  'running',
  'completed',
  'completed_with_errors',
  'failed'
] as const;

export const IntegrationExecution = Type.Object({
  ...run,
  status: Type.Enum([...executionStatuses]),
  started_at: Instant,
  finished_at: nullable(Instant)
});
export type IntegrationExecution = Static<typeof IntegrationExecution>;

/** A run that waits for a person, under its own id. */
export const IntegrationException = Type.Object({ ...run, since: Instant });
export type IntegrationException = Static<typeof IntegrationException>;

/** The newest first. */
export const listIntegrationExecutions = endpoint('GET', `${base}/executions`, {
  access,
  answer: Type.Array(IntegrationExecution)
});

export const listIntegrationExceptions = endpoint('GET', `${base}/exceptions`, {
  access,
  answer: Type.Array(IntegrationException)
});

/** Somebody has settled it by himself. */
export const resolveIntegrationException = endpoint('POST', `${base}/exceptions/:executionId/resolve`, {
  access,
  answer: Nothing
});

/** Does the same once more; what was done already isn't done again. 409 EXECUTION_NOT_FAILED. */
export const retryIntegrationExecution = endpoint('POST', `${base}/executions/:executionId/retry`, {
  access,
  answer: Nothing
});
