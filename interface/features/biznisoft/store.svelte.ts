import {
  checkBizniSoft,
  disconnectBizniSoft,
  getBizniSoftStatus,
  getInventorySettings,
  importBizniSoftCatalog,
  importBizniSoftLocations,
  listBizniSoftRuns,
  mapBizniSoftLocation,
  ownInventory,
  saveInventorySettings,
  syncInventory,
  type BizniSoftRun,
  type BizniSoftStatus,
  type InventorySettings
} from '#contract/biznisoft.ts';
import { getModules } from '#contract/company.ts';
import { listWarehouses, type Warehouse } from '#contract/inventory.ts';
import { foldLetters } from '#domain/search-text.ts';
import { companyModulesStore } from '#core/company-modules.svelte.ts';
import { coreApi } from '#core/core-api.ts';
import { codeOf, failureText } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { isSafelyRepeated } from '#core/operation.ts';
import { conflictText, OwnChanges } from '#core/own-changes.ts';
import { createRequestScope } from '#core/request-scope.ts';
import { whileSaving } from '#core/savings.svelte.ts';
import { trackEvent } from '#core/telemetry.ts';
import { disconnection } from '#features/integrations/index.ts';
import { nextStepOf } from './next-step.ts';
import { bizniSoftFailures, isActive } from './words.ts';

export type Notice = { tone: 'success' | 'error' | 'info'; message: string };

type ConnectionForm = Record<'host' | 'port' | 'user' | 'database' | 'password', string> & { tls: boolean };

const formOf = (settings: InventorySettings): ConnectionForm => ({
  host: settings.connection_host,
  port: String(settings.connection_port),
  user: settings.connection_user,
  database: settings.external_database,
  tls: settings.connection_tls,
  password: ''
});

const nothingYet: BizniSoftStatus = { locations: [], catalog_imported_at: null, stock_synced_at: null };

/** What an outside system refuses is no fault of ours that users should report. */
const quietly = { skipErrorReportPrompt: true };
const lookMilliseconds = 1500;

/** A company's connection to BizniSoft: its database, its places, and what comes from there. */
export class BizniSoft {
  isLoading = $state(true);
  hasFailed = $state(false);
  isInventoryOn = $state(false);
  /** Who looks after the company's settings alone sees the connection, and changes nothing of it. */
  readonly mayManage = $derived(coreApi.hasPermission('integrations-manage'));
  /** Empty where the company has none. */
  currency = $state('');

  settings = $state.raw(ownInventory);
  form = $state(formOf(ownInventory));
  isEditing = $state(false);
  isSaving = $state(false);
  isChecking = $state(false);
  /** The service knows no password for this server. */
  isPasswordMissing = $state(false);

  status = $state.raw(nothingYet);
  warehouses = $state.raw<Warehouse[]>([]);
  search = $state('');
  isImporting = $state(false);
  /** The places whose warehouses are still being saved, in the order in which they were chosen. */
  mappedCodes = $state.raw<string[]>([]);

  /** The newest first. */
  runs = $state.raw<BizniSoftRun[]>([]);
  isStartingSync = $state(false);
  isStartingCatalog = $state(false);

  connectionNotice = $state.raw<Notice>();
  locationsNotice = $state.raw<Notice>();
  operationsNotice = $state.raw<Notice>();

  readonly #runRequests = createRequestScope();
  readonly #statusRequests = createRequestScope();
  #lastMapping = Promise.resolve();
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isLeft = false;

  readonly isConfigured = $derived(
    this.settings.provider === 'biznisoft_sql' && this.settings.has_credential
  );
  readonly locations = $derived(this.status.locations);
  readonly unmapped = $derived(this.locations.filter(({ warehouse_id: id }) => !id).length);
  readonly activeRun = $derived(this.runs.findLast(isActive));
  readonly nextStep = $derived(
    nextStepOf({
      isRunning: this.activeRun !== undefined,
      isInventoryOn: this.isInventoryOn,
      isConfigured: this.isConfigured,
      locations: this.locations,
      hasCatalog: this.status.catalog_imported_at !== null
    })
  );

  /** Nothing is left to do: the stock has come, and comes again whenever somebody wants it. */
  readonly isSetUp = $derived(this.nextStep === 'sync' && this.status.stock_synced_at !== null);

  /** Why articles can't come in; missing where they can. */
  readonly catalogHint = $derived(
    !this.isInventoryOn
      ? translate('settings.integrations.biznisoft.enableInventoryFirst')
      : !this.isConfigured
        ? translate('settings.integrations.biznisoft.connectionRequired')
        : undefined
  );
  /** Why the stock can't. */
  readonly syncHint = $derived(
    this.catalogHint ??
      (this.locations.length === 0 || this.unmapped > 0
        ? translate('settings.integrations.biznisoft.syncRequiresMapping')
        : undefined)
  );

  readonly foundLocations = $derived.by(() => {
    const words = foldLetters(this.search).split(/\s+/).filter(Boolean);
    const nameOf = new Map(this.warehouses.map(({ id, name }) => [id, name]));
    return this.locations.filter(({ external_id: code, name, warehouse_id: id }) => {
      const text = foldLetters(`${code} ${name} ${(id && nameOf.get(id)) ?? ''}`);
      return words.every((word) => text.includes(word));
    });
  });

  readonly #own = new OwnChanges<ReturnType<typeof formOf>, InventorySettings>({
    read: () => apiClient.call(getInventorySettings),
    formOf,
    labels: {
      host: 'settings.integrations.biznisoft.host',
      port: 'settings.integrations.biznisoft.port',
      database: 'settings.integrations.biznisoft.database',
      user: 'settings.integrations.biznisoft.user',
      password: 'settings.integrations.biznisoft.password'
    },
    written: () => $state.snapshot(this.form),
    fill: (form) => (this.form = form),
    started: (settings) => (this.settings = settings)
  });

  load = async () => {
    this.isLoading = true;
    this.hasFailed = false;
    this.connectionNotice = this.locationsNotice = this.operationsNotice = undefined;
    try {
      const [settings, { modules }, company] = await Promise.all([
        apiClient.call(getInventorySettings),
        apiClient.call(getModules),
        coreApi.getCompanyData()
      ]);
      this.currency = company?.default_currency.trim().toUpperCase() ?? '';
      this.isInventoryOn = modules.inventory === true;
      this.#apply(settings);
      this.isEditing = this.mayManage && !this.isConfigured;
      if (this.isInventoryOn && this.mayManage) {
        await Promise.all([this.#loadWarehouses(), this.#loadRuns(), this.#loadStatus()]);
        this.#follow();
      }
    } catch (error) {
      console.error(error);
      this.#apply(ownInventory);
      this.hasFailed = true;
    } finally {
      this.isLoading = false;
    }
  };

  stop = () => {
    this.#isLeft = true;
    clearTimeout(this.#timer);
  };

  #apply(settings: InventorySettings) {
    this.settings = settings;
    this.form = formOf(settings);
    this.#own.start();
    this.isPasswordMissing = false;
  }

  async #loadWarehouses() {
    this.warehouses = await apiClient.call(listWarehouses);
  }
  async #loadStatus() {
    const { isCurrent } = this.#statusRequests.begin();
    const status = await apiClient.call(getBizniSoftStatus);
    if (isCurrent()) this.status = status;
  }
  async #loadRuns() {
    const { isCurrent } = this.#runRequests.begin();
    const { runs } = await apiClient.call(listBizniSoftRuns, quietly);
    if (isCurrent()) this.runs = runs;
  }

  // ---- The connection

  /** The stored password is for its own server alone, and never goes there in the open unless it did. */
  readonly needsPassword = $derived(
    !this.isConfigured ||
      this.form.host.trim().toLowerCase() !== this.settings.connection_host.toLowerCase() ||
      Number(this.form.port) !== this.settings.connection_port ||
      (this.settings.connection_tls && !this.form.tls)
  );
  readonly isPortValid = $derived(
    /^\d+$/.test(this.form.port.trim()) && Number(this.form.port) >= 1 && Number(this.form.port) <= 65_535
  );
  readonly isValid = $derived(
    this.isPortValid &&
      [this.form.host, this.form.user, this.form.database].every((text) => text.trim()) &&
      (!this.needsPassword || this.form.password.trim() !== '')
  );
  isChanged = () => this.isEditing && JSON.stringify(this.form) !== JSON.stringify(formOf(this.settings));

  edit = () => {
    this.connectionNotice = undefined;
    this.isEditing = true;
  };
  cancelEditing = () => {
    this.#apply(this.settings);
    this.connectionNotice = undefined;
    this.isEditing = false;
  };

  save = async () => {
    if (!this.isValid || this.isSaving) return;
    this.isSaving = true;
    this.connectionNotice = undefined;
    const { host, port, user, database, password, tls } = this.form;
    try {
      const settings = await whileSaving(
        apiClient.call(saveInventorySettings, {
          body: {
            mode: 'external',
            provider: 'biznisoft_sql',
            connection_host: host.trim(),
            connection_port: Number(port),
            connection_user: user.trim(),
            connection_tls: tls,
            external_database: database.trim(),
            ...(password.trim() && { biznisoft_password: password.trim() }),
            catalog_url: '',
            version: this.settings.version
          }
        })
      );
      this.#apply(settings);
      this.isEditing = false;
      trackEvent('integrations', { integration: 'biznisoft_sql' });
      this.connectionNotice = said('connectionSaved');
      void companyModulesStore.refresh();
    } catch (error) {
      this.isPasswordMissing = codeOf(error) === 'PASSWORD_REQUIRED';
      // What was typed stays, and the next try counts: the user has heard of what a colleague has saved.
      if (codeOf(error) === 'VERSION_CONFLICT') await this.#own.catchUp('', error);
      const ofConflict = conflictText(error);
      this.connectionNotice = ofConflict
        ? { tone: 'error', message: ofConflict }
        : failed('saveFailed', error);
    } finally {
      this.isSaving = false;
    }
  };

  check = async () => {
    if (this.isChecking) return;
    this.isChecking = true;
    this.connectionNotice = undefined;
    try {
      await apiClient.call(checkBizniSoft, quietly);
      this.connectionNotice = said('connectionWorks');
    } catch (error) {
      this.connectionNotice = { tone: 'error', message: failureText(error, bizniSoftFailures) };
    } finally {
      this.isChecking = false;
    }
  };

  readonly disconnect = disconnection('biznisoft', {
    text: 'settings.integrations.biznisoft.disconnectText',
    run: () => apiClient.call(disconnectBizniSoft),
    refreshes: () => this.load()
  });

  // ---- Places

  importLocations = async () => {
    if (!this.isConfigured || !this.isInventoryOn || this.isImporting) return;
    this.isImporting = true;
    this.locationsNotice = undefined;
    try {
      const { items } = await apiClient.call(importBizniSoftLocations, {
        body: { create_warehouses: true },
        ...quietly
      });
      this.status = { ...this.status, locations: items };
      this.locationsNotice = {
        tone: 'success',
        message: translate('settings.integrations.biznisoft.locationsImported', {
          values: { count: items.length }
        })
      };
      await this.#refresh(this.#loadWarehouses());
    } catch (error) {
      this.locationsNotice = failed('importFailed', error);
    } finally {
      this.isImporting = false;
    }
  };

  /** What was changed stays changed, whether or not the page can be loaded again. */
  #refresh = (loading?: Promise<unknown>) =>
    Promise.all([loading, this.#loadStatus()]).catch((error: unknown) => console.error(error));

  /** Each choice stands at once. They are saved one after the other, so nobody has to wait for the last one. */
  mapLocation = (code: string, warehouseId: string) => {
    if (!this.isInventoryOn) return;
    const before = this.locations.find(({ external_id: other }) => other === code)?.warehouse_id ?? null;
    this.#showMapping(code, warehouseId);
    if (this.mappedCodes.length === 0) this.locationsNotice = undefined;
    this.mappedCodes = [...this.mappedCodes, code];
    this.#lastMapping = this.#lastMapping.then(() => this.#saveMapping(code, warehouseId, before));
    return this.#lastMapping;
  };

  async #saveMapping(locationCode: string, warehouse_id: string, before: string | null) {
    try {
      await apiClient.call(mapBizniSoftLocation, { params: { locationCode }, body: { warehouse_id } });
      // What has failed before it stays said.
      this.locationsNotice ??= said('mappingSaved');
    } catch (error) {
      this.#showMapping(locationCode, before);
      this.locationsNotice = failed('mappingFailed', error);
    }
    this.mappedCodes = this.mappedCodes.slice(1);
    if (this.mappedCodes.length === 0) await this.#refresh();
  }

  #showMapping(code: string, warehouse_id: string | null) {
    // What is on its way here doesn't know of it.
    this.#statusRequests.invalidate();
    const locations = this.locations.map((location) =>
      location.external_id === code ? { ...location, warehouse_id } : location
    );
    this.status = { ...this.status, locations };
  }

  // ---- Runs

  sync = async () => {
    if (this.syncHint || this.isStartingSync) return;
    this.isStartingSync = true;
    this.operationsNotice = undefined;
    try {
      // The last choices may still wait to be saved, and without them nothing comes.
      await this.#lastMapping;
      if (this.syncHint) return;
      if (await this.#start(syncInventory)) this.operationsNotice = said('syncAlreadyRunning', 'info');
    } catch (error) {
      this.operationsNotice = failed('syncQueueFailed', error);
    } finally {
      this.isStartingSync = false;
    }
  };

  importCatalog = async () => {
    if (this.catalogHint || this.isStartingCatalog) return;
    this.isStartingCatalog = true;
    this.operationsNotice = undefined;
    try {
      const isKnown = await this.#start(importBizniSoftCatalog);
      this.operationsNotice = isKnown ? said('syncAlreadyRunning', 'info') : said('catalogQueued');
    } catch (error) {
      this.operationsNotice = failed('catalogQueueFailed', error);
    } finally {
      this.isStartingCatalog = false;
    }
  };

  /** Answers whether it went on already. */
  async #start(endpoint: typeof syncInventory | typeof importBizniSoftCatalog) {
    const { run, already_running: isKnown } = await apiClient.call(endpoint);
    // Runs that are on their way here don't have this one yet.
    this.#runRequests.invalidate();
    this.runs = [run, ...this.runs.filter(({ id }) => id !== run.id)];
    this.#follow();
    return isKnown;
  }

  /** Looks at the runs until all have ended. */
  #follow() {
    clearTimeout(this.#timer);
    if (this.#isLeft || !this.activeRun) return;
    this.#timer = setTimeout(() => void this.#look(), lookMilliseconds);
  }

  async #look() {
    try {
      const before = this.activeRun;
      await this.#loadRuns();
      if (this.activeRun?.id !== before?.id) {
        // That it was queued is no news any more.
        this.operationsNotice = undefined;
        await this.#loadStatus();
        void companyModulesStore.refresh();
      }
    } catch (error) {
      console.error(error);
    }
    this.#follow();
  }
}

type Said = 'connectionSaved' | 'connectionWorks' | 'mappingSaved' | 'syncAlreadyRunning' | 'catalogQueued';
const said = (text: Said, tone: Notice['tone'] = 'success'): Notice => ({
  tone,
  message: translate(`settings.integrations.biznisoft.${text}`)
});

type Failed = 'saveFailed' | 'importFailed' | 'mappingFailed' | 'syncQueueFailed' | 'catalogQueueFailed';
/** What wasn't done, and why where BizniSoft has said so. */
function failed(text: Failed, error: unknown): Notice {
  if (isSafelyRepeated(error)) {
    return {
      tone: 'error',
      message: `${translate('errors.resultUnknown')} ${translate('errors.repeatIsSafe')}`
    };
  }
  const reason = bizniSoftFailures[codeOf(error)];
  const message = translate(`settings.integrations.biznisoft.${text}`);
  return { tone: 'error', message: reason ? `${message} ${translate(reason)}.` : message };
}
