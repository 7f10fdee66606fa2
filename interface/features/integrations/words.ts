import type { IntegrationRequirement, IntegrationTemplateKey } from '#contract/integration-workflows.ts';
import type { IconName } from '#components/icons.ts';
import type { FailureTexts } from '#core/failures.ts';
import { translate, translateAny } from '#core/language.svelte.ts';
import { connectorOf } from './connectors.ts';

export const templateIcons: Record<IntegrationTemplateKey, IconName> = {
  peppol_purchases: connectorOf('peppol').brandIcon,
  payables_to_sap: connectorOf('sap').brandIcon,
  mail_to_drive: 'lucide:mail'
};
export const templateName = (key: IntegrationTemplateKey) => translate(`integrationWorkflows.names.${key}`);

export const systemName = (requirement: IntegrationRequirement) =>
  requirement === 'mail' ? translate('integrationWorkflows.mail') : connectorOf(requirement).name;

/** What accounting systems say is known by the payables. As a heading, one sentence stands without its full stop. */
export const reasonText = (code: string) =>
  translateAny(`integrationOperations.reasons.${code}`, {
    default: translateAny(`accountsPayable.codes.${code}`, {
      default: `${translate('integrationOperations.otherReason')} (${code})`
    })
  }).replace(/^([^.]*)\.$/, '$1');

export const workflowFailures = {
  INTEGRATION_PREREQUISITE_REQUIRED: 'integrationWorkflows.prerequisiteChanged',
  INBOX_NOT_OWN: 'integrationWorkflows.configuration.notOwn',
  EXECUTION_NOT_FAILED: 'integrationOperations.notFailed',
  WORKFLOW_PAUSED: 'integrationOperations.workflowPaused'
} satisfies FailureTexts;
