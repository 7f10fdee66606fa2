import {
  activateSap,
  cancelSapSync,
  disconnectSap,
  getSap,
  pauseSap,
  reconcileSapWebhook,
  saveSapConnection,
  syncSap,
  type SapConnection,
  type SapOverview,
  type SapRun
} from '#contract/sap.ts';
import { companyModulesStore } from '#core/company-modules.svelte.ts';
import { DialogForm } from '#core/dialog-form.svelte.ts';
import { reportFailure, type PlainMessageKey } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { Operation } from '#core/operation.ts';
import { createRequestScope } from '#core/request-scope.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { disconnection } from '#features/integrations/index.ts';
import { sapFailures } from './failures.ts';

/** The company's connection to SAP Business One, with what has come and gone over it. */
export class SapStore {
  /** Missing until the first answer. */
  overview = $state.raw<SapOverview>();
  /** What is being done: one thing at a time. */
  busy = $state('');

  readonly connection = $derived(this.overview?.connection ?? undefined);
  readonly isActive = $derived(this.connection?.status === 'active');
  readonly isSyncing = $derived(this.overview?.runs.some((run) => run.can_cancel) ?? false);

  readonly #requests = createRequestScope();

  /** It is asked for every other second, so an answer may be older than the last deed. */
  load = async (signal?: AbortSignal) => {
    const { isCurrent } = this.#requests.begin();
    const overview = await apiClient.call(getSap, { signal });
    if (isCurrent()) this.overview = overview;
  };

  activate = () =>
    this.#work('activate', () => apiClient.call(activateSap), 'sapBusinessOne.messages.activated');
  pause = () => this.#work('pause', () => apiClient.call(pauseSap), 'sapBusinessOne.messages.paused');
  sync = () => this.#work('sync', () => apiClient.call(syncSap));
  reconcile = () =>
    this.#work('reconcile', () => apiClient.call(reconcileSapWebhook), 'sapBusinessOne.messages.reconciled');
  cancel = ({ id }: SapRun) =>
    this.#work(`cancel:${id}`, () => apiClient.call(cancelSapSync, { params: { sapRunId: id } }));

  readonly disconnect = disconnection('sap', {
    text: 'sapBusinessOne.disconnectText',
    run: () => apiClient.call(disconnectSap),
    refreshes: () => this.load()
  });

  async #work(key: string, deed: () => Promise<unknown>, done?: PlainMessageKey) {
    if (this.busy) return;
    this.busy = key;
    try {
      await deed();
      if (done) reportSuccess(done);
    } catch (error) {
      reportFailure(error, sapFailures);
    }
    await this.refresh();
    this.busy = '';
  }

  /** What was done stays done, whether or not it can be shown now. */
  refresh = async () => {
    await Promise.all([this.load(), companyModulesStore.refresh()]).catch(() => {});
  };
}

export type AccessForm = Pick<SapConnection, 'server' | 'company_db' | 'username'> & {
  id: string;
  version?: number;
  password: string;
};

/** Nobody is told the password. */
export const formOf = ({
  id = '',
  server = '',
  company_db = '',
  username = '',
  version
}: Partial<SapConnection> = {}): AccessForm => ({ id, server, company_db, username, version, password: '' });

/** Saves how SAP is reached and signs in there. What SAP refuses stands at its field, and the rest stays typed. */
export function accessForm(sap: SapStore) {
  const saving = new Operation<AccessForm>();
  const editor: DialogForm<AccessForm> = new DialogForm<AccessForm>(formOf(), {
    findFault: ({ server, company_db, username, id, password }) => {
      const required = { server, company_db, username, password: id ? 'kept' : password };
      const field = Object.entries(required).find(([, value]) => !value.trim())?.[0];
      if (field) return { field: field as keyof AccessForm, text: 'sapBusinessOne.errors.incomplete' };
    },
    send: async (form) => {
      try {
        const { id, version } = await saving.send(form, ({ id: _id, ...access }, operation_id) =>
          apiClient.call(saveSapConnection, { body: { ...access, operation_id } })
        );
        Object.assign(editor.form, { id, version });
        await apiClient.call(activateSap);
      } finally {
        await sap.refresh();
      }
    },
    failures: sapFailures,
    done: () => reportSuccess('sapBusinessOne.messages.activated'),
    record: {
      read: async () => {
        const { connection } = await apiClient.call(getSap);
        return connection ? formOf(connection) : undefined;
      },
      labels: {
        server: 'sapBusinessOne.server',
        company_db: 'sapBusinessOne.database',
        username: 'sapBusinessOne.username',
        password: 'sapBusinessOne.password'
      }
    }
  });
  return editor;
}
