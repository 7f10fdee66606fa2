import type {
  IntegrationException,
  IntegrationExecution,
  IntegrationWorkflow
} from '#contract/integration-workflows.ts';
import { reportFailedDeed, reportFailure, type PlainMessageKey } from '#core/failures.ts';
import { createRequestScope } from '#core/request-scope.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { integrationWorkflowsApi } from '../api.ts';
import { workflowFailures } from '../words.ts';

/** How the workflows between systems run, and what of it needs somebody. */
export class IntegrationOperations {
  workflows = $state.raw<IntegrationWorkflow[]>([]);
  exceptions = $state.raw<IntegrationException[]>([]);
  /** None until everything is there. */
  executions = $state.raw<IntegrationExecution[]>();
  /** One deed at a time: "retry-" or "resolve-" with the id of its run. */
  busyKey = $state('');
  readonly #requests = createRequestScope();

  /** All three or none, since they tell of each other. An answer from before the last deed would undo it here. */
  load = async (signal?: AbortSignal) => {
    const { isCurrent } = this.#requests.begin();
    const [workflows, executions, exceptions] = await Promise.all([
      integrationWorkflowsApi.workflows({ signal }),
      integrationWorkflowsApi.executions({ signal }),
      integrationWorkflowsApi.exceptions({ signal })
    ]);
    if (isCurrent()) Object.assign(this, { workflows, executions, exceptions });
  };

  readonly isWorking = $derived(
    (this.executions ?? []).some(({ status }) => status === 'running' || status === 'pending')
  );

  #act = async (key: string, work: () => Promise<unknown>, success: PlainMessageKey) => {
    if (this.busyKey) return;
    this.busyKey = key;
    try {
      await work();
      reportSuccess(success);
      // What is done stays done, whether or not the lists can be loaded again.
      await this.load().catch((error: unknown) => reportFailure(error));
    } catch (error) {
      reportFailedDeed('integrationOperations.actionFailed', error, workflowFailures);
    } finally {
      this.busyKey = '';
    }
  };

  resolve = (id: string) =>
    this.#act(
      `resolve-${id}`,
      () => integrationWorkflowsApi.resolveException(id),
      'integrationOperations.resolved'
    );

  retry = (id: string) =>
    this.#act(
      `retry-${id}`,
      () => integrationWorkflowsApi.retryExecution(id),
      'integrationOperations.retryQueued'
    );
}
