import { listCompanies, type CompanyChoice, type CompanyEntry } from '#components/filter/companies.ts';
import { recallList, rememberList } from '#components/table/list-memory.ts';
import type { Period } from '#components/table/period.ts';
import {
  countDespatchAdvices,
  listDespatchAdvices,
  listReceiptAdvices,
  syncDespatchAdvices,
  type DespatchAdvice
} from '#contract/despatch-advices.ts';
import type { Answer, Query } from '#contract/endpoint.ts';
import type { DespatchDirection, DespatchDocKind } from '#domain/despatch.ts';
import { Action } from '#core/action.svelte.ts';
import { companyStore } from '#core/company-store.svelte.ts';
import { reportFailure } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { createRequestScope, requestScopeKey } from '#core/request-scope.ts';
import { reportError } from '#core/toasts.svelte.ts';
import { advicePanelType, documentPanels } from '#features/documents/index.ts';
import { followExchange } from '../follow-exchange.ts';

type Filters = { search: string; statuses: string[]; partner?: CompanyChoice; period: Period };
const noFilters: Filters = { search: '', statuses: [], period: { from: '', to: '' } };
type SyncPeriod = { from_date: string; to_date: string };

/** The dispatch or receipt advice that the company has issued, or its partners. */
export class AdviceList {
  readonly kind: DespatchDocKind;
  readonly direction: DespatchDirection;
  advices = $state.raw<(DespatchAdvice & { direction: DespatchDirection })[]>([]);
  filters = $state.raw(noFilters);
  /** Shows only what waits for the company. */
  onlyWaiting = $state(false);
  /** How many the filters find, of which the list shows the newest, and how many of these wait for the company. */
  total = $state(0);
  waiting = $state(0);
  wasLoaded = $state(false);
  hasFailed = $state(false);
  counts = $state.raw<Answer<typeof countDespatchAdvices>>([]);
  partners = $state.raw<CompanyEntry[]>([]);
  readonly isCut = $derived.by(() => this.advices.length < (this.onlyWaiting ? this.waiting : this.total));
  readonly isNarrowed = $derived.by(() => this.onlyWaiting || this.filters !== noFilters);
  readonly #name: string;
  readonly #requests = createRequestScope(requestScopeKey);

  constructor(kind: DespatchDocKind, direction: DespatchDirection) {
    this.kind = kind;
    this.direction = direction;
    this.#name = `despatch-filters-${kind}-${direction}`;
    this.filters = (recallList(this.#name) as Filters | undefined) ?? noFilters;
  }

  /** Of answers that overtake each other, only the newest counts. */
  async load() {
    const { signal, isCurrent } = this.#requests.begin();
    const { search, statuses, partner, period } = this.filters;
    rememberList(this.#name, this.filters === noFilters ? null : this.filters);
    void this.#count(signal);
    try {
      const { data, total, waiting, error } = await this.#read(signal, {
        search: search.trim() || undefined,
        status: statuses.join(',') || undefined,
        partner: partner?.pib || undefined,
        partner_name: partner?.pib ? undefined : partner?.name,
        from_date: period.from || undefined,
        to_date: period.to || undefined,
        waiting: this.onlyWaiting || undefined
      });
      if (!isCurrent()) return;
      if (error) return reportError(error);
      this.advices = data.toReversed().map((advice) => ({ ...advice, direction: this.direction }));
      this.total = total;
      this.waiting = waiting;
      this.hasFailed = false;
      followExchange(this.advices);
      // A chosen partner, or what waits, must not leave the others out of the choice.
      if (!partner && !this.onlyWaiting) this.partners = partnersOf(this.advices);
      else if (this.partners.length === 0) void this.#findPartners(signal);
    } catch (error) {
      if (!isCurrent()) return;
      this.hasFailed = true;
      reportFailure(error);
    } finally {
      if (isCurrent()) this.wasLoaded = true;
    }
  }

  #read = (signal: AbortSignal, query: Query<typeof listDespatchAdvices> = {}) =>
    apiClient.call(this.kind === 'RECEIPT' ? listReceiptAdvices : listDespatchAdvices, {
      headers: { dir: this.direction },
      query,
      signal
    });

  /** Who comes back to a list that he had narrowed to one partner may want another. */
  async #findPartners(signal: AbortSignal) {
    const all = await this.#read(signal).catch(() => undefined);
    if (all && !signal.aborted) this.partners = partnersOf(all.data);
  }

  /** The list stands without them. */
  async #count(signal: AbortSignal) {
    const counts = await apiClient.call(countDespatchAdvices, { signal }).catch(() => undefined);
    if (counts && !signal.aborted) this.counts = counts;
  }

  narrow(changes: Partial<Filters>) {
    this.filters = { ...this.filters, ...changes };
    return this.load();
  }

  showOnlyWaiting(onlyWaiting: boolean) {
    this.onlyWaiting = onlyWaiting;
    return this.load();
  }

  reset() {
    this.filters = noFilters;
    this.onlyWaiting = false;
    return this.load();
  }

  stop() {
    this.#requests.invalidate();
  }
}

const partnerOf = (advice: DespatchAdvice) => ({
  name: advice.receiver_name ?? advice.sender_name,
  pib: advice.receiver_pib ?? advice.sender_pib
});

const partnersOf = (advices: DespatchAdvice[]) =>
  listCompanies(advices.map(partnerOf).map(({ name, pib }) => ({ client_firm_name: name, client_pib: pib })));

/** Asks the exchange for what has changed in a period. */
export class DespatchSync {
  isChoosing = $state(false);
  #period: SyncPeriod = { from_date: '', to_date: '' };
  readonly #action: Action<void, void>;

  constructor(reload: () => Promise<unknown>) {
    this.#action = new Action({
      label: 'invoices.synchronise',
      icon: 'lucide:refresh-cw',
      success: 'despatch.syncDone',
      failed: 'despatch.syncFailed',
      run: async () => {
        await apiClient.call(syncDespatchAdvices, {
          body: { ...this.#period, company_id: companyStore.id ?? '' }
        });
        await reload();
        this.isChoosing = false;
      }
    });
  }

  get isRunning() {
    return this.#action.isBusy();
  }

  choosePeriod = () => (this.isChoosing = true);

  async syncDespatchChanges(period: SyncPeriod) {
    if (this.isRunning) return;
    this.#period = period;
    await this.#action.start();
  }
}

export const openAdvice = (advice: DespatchAdvice) =>
  documentPanels.open(advice, advicePanelType(advice), {});
