import { v7 as newId } from 'uuid';
import type {
  InboxRoutingConfiguration,
  IntegrationRequirement,
  IntegrationTemplateKey,
  IntegrationWorkflow
} from '#contract/integration-workflows.ts';
import type { Database } from '../core/database.ts';
import { isPeppolReady } from '../peppol/connection.ts';
import { isSapReady } from '../sap/connection.ts';
import './tables.ts';

export type WorkflowRow = {
  id: string;
  company_id: string;
  template: IntegrationTemplateKey;
  is_system: number;
  is_active: number;
  configuration: string | null;
  created_by: string | null;
  version: number;
};

/** What each template needs, and whether a company has that. */
export const requirementOf: Record<IntegrationTemplateKey, IntegrationRequirement> = {
  peppol_purchases: 'peppol',
  payables_to_sap: 'sap',
  mail_to_drive: 'mail'
};
const isMet: Record<IntegrationRequirement, (db: Database, companyId: string) => boolean> = {
  peppol: isPeppolReady,
  sap: isSapReady,
  mail: (db, companyId) =>
    db.one('SELECT 1 FROM email_inboxes WHERE company_id = :companyId AND user_id IS NOT NULL', {
      companyId
    }) !== undefined
};

export function missingFor(db: Database, companyId: string, template: IntegrationTemplateKey) {
  const requirement = requirementOf[template];
  return isMet[requirement](db, companyId) ? [] : [requirement];
}

export const findWorkflow = (db: Database, companyId: string, template: IntegrationTemplateKey) =>
  db.one<WorkflowRow>(
    'SELECT * FROM integration_workflows WHERE company_id = :companyId AND template = :template',
    { companyId, template }
  );

/** The workflow, if it is switched on. */
export function findActive(db: Database, companyId: string, template: IntegrationTemplateKey) {
  const workflow = findWorkflow(db, companyId, template);
  return workflow?.is_active ? workflow : undefined;
}

export const configurationOf = ({
  configuration,
  version
}: Pick<WorkflowRow, 'configuration' | 'version'>) =>
  configuration === null
    ? null
    : ({ ...(JSON.parse(configuration) as object), version } as InboxRoutingConfiguration);

export function toWorkflow(db: Database, row: WorkflowRow): IntegrationWorkflow {
  const missing = missingFor(db, row.company_id, row.template);
  return {
    id: row.id,
    template: row.template,
    is_system: Boolean(row.is_system),
    status: !row.is_active ? 'paused' : missing.length > 0 ? 'blocked' : 'active',
    missing_requirements: missing,
    configuration: configurationOf(row)
  };
}

type New = Pick<WorkflowRow, 'company_id' | 'template'> &
  Partial<Pick<WorkflowRow, 'created_by' | 'configuration' | 'is_system'>>;

export function addWorkflow(db: Database, workflow: New, at: string) {
  db.insert('integration_workflows', { id: newId(), is_active: 1, created_at: at, ...workflow });
  return findWorkflow(db, workflow.company_id, workflow.template)!;
}
