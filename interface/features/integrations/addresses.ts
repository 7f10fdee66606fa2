import type { IntegrationRequirement } from '#contract/integration-workflows.ts';
import { addresses, regionPath } from '#core/addresses.ts';

export const integrationAddresses = {
  workflows: () => regionPath('/company/workflows?view=templates'),
  operations: () => regionPath('/company/workflows/operations'),
  /** Where what a workflow lacks is connected. */
  connect: (requirement: IntegrationRequirement) =>
    requirement === 'mail'
      ? addresses.companySettings({ tab: 'email', subtab: 'inboxes' })
      : regionPath(`/company/integrations/${requirement}?connect=1`)
};
