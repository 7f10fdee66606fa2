import { listEmailInboxes, type EmailInbox } from '#contract/email-inboxes.ts';
import type {
  InboxRoutingConfiguration,
  IntegrationWorkflow,
  IntegrationWorkflowTemplate
} from '#contract/integration-workflows.ts';
import { foldText } from '#domain/search-text.ts';
import { confirmDialog } from '#core/confirm.svelte.ts';
import { coreApi } from '#core/core-api.ts';
import { DialogForm } from '#core/dialog-form.svelte.ts';
import { reportFailedDeed, reportFailure, type PlainMessageKey } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { loadWhenDrawn } from '#core/load.svelte.ts';
import { createRequestScope } from '#core/request-scope.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { integrationWorkflowsApi } from '../api.ts';
import { templateName, workflowFailures } from '../words.ts';
import { startRouting } from './routing.ts';

/**
 * What outside systems do for the company by themselves, and what they could do. Made by a component, beside whose other
 * things it is loaded.
 */
export class IntegrationWorkflows {
  readonly #mayManage = $derived(coreApi.hasPermission('integrations-manage'));
  /** Who may not manage integrations has none. */
  readonly loading = loadWhenDrawn(
    () => this.#mayManage,
    async (mayManage, signal) => {
      if (mayManage) await this.load(signal);
    },
    'integrationWorkflows.notLoaded'
  );

  /** None until they are loaded. */
  templates = $state.raw<IntegrationWorkflowTemplate[]>();
  saved = $state.raw<IntegrationWorkflow[]>([]);
  /** One deed at a time, since each changes what the others stand on. */
  busyKey = $state('');
  /** From which mailboxes documents can be filed. */
  inboxes = $state.raw<EmailInbox[]>([]);
  readonly #requests = createRequestScope();

  load = async (signal?: AbortSignal) => {
    const { isCurrent } = this.#requests.begin();
    const [{ templates }, saved] = await Promise.all([
      integrationWorkflowsApi.catalog({ signal }),
      integrationWorkflowsApi.workflows({ signal })
    ]);
    // A later one knows more.
    if (!isCurrent()) return;
    this.templates = templates;
    this.saved = saved;
  };

  workflowOf = ({ key }: IntegrationWorkflowTemplate) => this.saved.find(({ template }) => template === key);

  matching = (searchText: string) =>
    (this.templates ?? []).filter(({ key }) =>
      foldText(`${templateName(key)} ${translate(`integrationWorkflows.texts.${key}`)}`).includes(
        foldText(searchText)
      )
    );

  #act = async (key: string, work: () => Promise<unknown>, success: PlainMessageKey) => {
    if (this.busyKey) return;
    this.busyKey = key;
    try {
      await work();
      reportSuccess(success);
      await this.#reload();
    } catch (error) {
      reportFailedDeed('integrationWorkflows.actionFailed', error, workflowFailures);
    } finally {
      this.busyKey = '';
    }
  };

  /** What is done stays done, whether or not the lists can be loaded again. */
  #reload = () => this.load().catch((error: unknown) => reportFailure(error));

  /** Switches a template on; one for mail asks first where documents go. */
  use = async (template: IntegrationWorkflowTemplate) => {
    const { key, available, takes_routing: takesRouting } = template;
    if (!available) return;
    if (takesRouting) return this.openRouting(template);
    await this.#act(
      `template-${key}`,
      () => integrationWorkflowsApi.applyTemplate(key),
      'integrationWorkflows.activated'
    );
  };

  turn = ({ id }: IntegrationWorkflow, isActive: boolean) =>
    this.#act(
      `workflow-${id}`,
      () => integrationWorkflowsApi.setWorkflowActive(id, isActive),
      isActive ? 'integrationWorkflows.activated' : 'integrationWorkflows.paused'
    );

  remove = async ({ id, template, is_system: isSystem }: IntegrationWorkflow) => {
    if (isSystem || this.busyKey) return;
    await confirmDialog({
      title: translate('integrationWorkflows.removeTitle', { values: { name: templateName(template) } }),
      message: translate('integrationWorkflows.removeMessage'),
      confirmText: translate('common.delete'),
      danger: true,
      onConfirm: async () => {
        await this.#act(
          `workflow-${id}`,
          () => integrationWorkflowsApi.deleteWorkflow(id),
          'integrationWorkflows.removed'
        );
      }
    });
  };

  // ---- Where documents from mail go

  readonly routing = new DialogForm<InboxRoutingConfiguration>(startRouting(null, [], ''), {
    findFault: ({ inbox_ids: ids, base_folder_name: folder }) => {
      if (ids.length === 0)
        return { field: 'inbox_ids', text: 'integrationWorkflows.configuration.inboxRequired' };
      if (!folder.trim())
        return { field: 'base_folder_name', text: 'integrationWorkflows.configuration.folderRequired' };
    },
    send: (form, operationId) => integrationWorkflowsApi.applyTemplate('mail_to_drive', form, operationId),
    failures: workflowFailures,
    done: () => {
      reportSuccess('integrationWorkflows.activated');
      return this.#reload();
    },
    record: {
      read: async () => {
        await this.load();
        const latest = this.saved.find(({ template }) => template === 'mail_to_drive')?.configuration;
        return latest ? startRouting(latest, this.inboxes, '') : undefined;
      },
      labels: {
        inbox_ids: 'integrationWorkflows.configuration.inboxes',
        base_folder_name: 'integrationWorkflows.configuration.folder',
        path_segments: 'integrationWorkflows.configuration.levels',
        minimum_confidence: 'integrationWorkflows.configuration.confidence'
      }
    }
  });

  openRouting = async (template: IntegrationWorkflowTemplate) => {
    if (this.busyKey) return;
    this.busyKey = `template-${template.key}`;
    try {
      const mayFileAll = coreApi.hasPermission('*');
      const { inboxes } = await apiClient.call(listEmailInboxes, {
        query: mayFileAll ? { scope: 'company' } : {}
      });
      this.inboxes = inboxes;
      const usualFolder = translate('integrationWorkflows.configuration.defaultFolder');
      this.routing.open(startRouting(this.workflowOf(template)?.configuration, inboxes, usualFolder));
    } catch (error) {
      reportFailedDeed('integrationWorkflows.configuration.loadFailed', error);
    } finally {
      this.busyKey = '';
    }
  };
}
