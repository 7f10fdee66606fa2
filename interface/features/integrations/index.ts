export { default as IntegrationConnectionModal } from './connection/IntegrationConnectionModal.svelte';
export { default as IntegrationsHub } from './hub/IntegrationsHub.svelte';
export { default as IntegrationOperationsPanel } from './operations/IntegrationOperationsPanel.svelte';
export { default as IntegrationWorkflowCatalog } from './workflows/IntegrationWorkflowCatalog.svelte';
export { IntegrationWorkflows } from './workflows/workflows.svelte.ts';
export { integrationAddresses } from './addresses.ts';
export { systemName, templateIcons, templateName } from './words.ts';
