import { page } from '$app/state';
import type { Portfolio, PortfolioSnapshot } from '#contract/asset-assurance.ts';
import { companyStore } from '#core/company-store.svelte.ts';
import { readOwn, writeOwn } from '#core/own-storage.ts';
import { assetAssuranceClient } from '../client.ts';

const event = 'asset-assurance:review-count';
const shortAbsence = 15_000;

/** Says that something of a portfolio was decided or changed: the counts beside every page follow. */
export function announcePortfolioChange(portfolioId: string) {
  window.dispatchEvent(new CustomEvent(event, { detail: { portfolioId, source: 'server' } }));
}

/** The portfolios of the active company, the one in which the user is, and what waits there. */
class PortfolioStore {
  #known = $state.raw<{ companyId: string | null; items: Portfolio[] }>();
  #counted = $state.raw<{ portfolioId: string; counts: PortfolioSnapshot }>();
  hasFailed = $state(false);
  /** Rises with every change that the counts may show. */
  changes = $state(0);

  /** None until they are known. */
  readonly items = $derived(this.#known?.companyId === companyStore.id ? this.#known.items : undefined);
  /** The portfolio that the address names, else the last one in which the user was. */
  readonly current = $derived.by(() => {
    const named = page.params.portfolioId ?? page.url.searchParams.get('portfolio');
    return named ? this.#find(named) : this.last;
  });
  readonly last = $derived(this.#find(readOwn('portfolio')) ?? this.items?.[0]);
  readonly counts = $derived(
    this.#counted?.portfolioId === this.current?.id ? this.#counted?.counts : undefined
  );

  #find(id: unknown) {
    return this.items?.find((portfolio) => portfolio.id === id);
  }

  async load(signal?: AbortSignal) {
    const companyId = companyStore.id;
    this.hasFailed = false;
    try {
      const { items } = await assetAssuranceClient.portfolios({ signal });
      if (!signal?.aborted) this.#known = { companyId, items };
    } catch (error) {
      if (signal?.aborted) return;
      this.hasFailed = true;
      throw error;
    }
  }

  async count(portfolioId: string, signal: AbortSignal) {
    const counts = await assetAssuranceClient.snapshot(portfolioId, { signal });
    if (!signal.aborted) this.#counted = { portfolioId, counts };
  }

  /** Where the company opens the next time. */
  remember = ({ id }: Portfolio) => writeOwn('portfolio', id);

  /** Hears of what the pages announce; what others do shows when the user comes back to the window. */
  listen = () => {
    const hear = () => void (this.changes += 1);
    let leftAt = Date.now();
    const lookAgain = () => {
      if (document.hidden) leftAt = Date.now();
      else if (Date.now() - leftAt > shortAbsence) hear();
    };
    window.addEventListener(event, hear);
    document.addEventListener('visibilitychange', lookAgain);
    return () => {
      window.removeEventListener(event, hear);
      document.removeEventListener('visibilitychange', lookAgain);
    };
  };
}

export const portfolioStore = new PortfolioStore();
