import {
  applyIntegrationTemplate,
  deleteIntegrationWorkflow,
  getIntegrationCatalog,
  listIntegrationExceptions,
  listIntegrationExecutions,
  listIntegrationWorkflows,
  resolveIntegrationException,
  retryIntegrationExecution,
  setIntegrationWorkflowActive,
  type InboxRoutingConfiguration,
  type IntegrationTemplateKey
} from '#contract/integration-workflows.ts';
import { apiClient } from '#core/http.ts';

type Options = { signal?: AbortSignal };

export const integrationWorkflowsApi = {
  catalog: (options: Options = {}) => apiClient.call(getIntegrationCatalog, options),
  workflows: (options: Options = {}) => apiClient.call(listIntegrationWorkflows, options),
  applyTemplate: (
    key: IntegrationTemplateKey,
    configuration?: InboxRoutingConfiguration,
    operation_id?: string
  ) => apiClient.call(applyIntegrationTemplate, { body: { key, configuration, operation_id } }),
  setWorkflowActive: (workflowId: string, isActive: boolean) =>
    apiClient.call(setIntegrationWorkflowActive, { params: { workflowId }, body: { is_active: isActive } }),
  deleteWorkflow: (workflowId: string) =>
    apiClient.call(deleteIntegrationWorkflow, { params: { workflowId } }),
  executions: (options: Options = {}) => apiClient.call(listIntegrationExecutions, options),
  exceptions: (options: Options = {}) => apiClient.call(listIntegrationExceptions, options),
  resolveException: (executionId: string) =>
    apiClient.call(resolveIntegrationException, { params: { executionId } }),
  retryExecution: (executionId: string) =>
    apiClient.call(retryIntegrationExecution, { params: { executionId } })
};
