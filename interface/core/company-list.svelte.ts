import { companyStore } from './company-store.svelte.ts';
import { reportFailedDeed, type PlainMessageKey } from './failures.ts';
import { createRequestScope, requestScopeKey } from './request-scope.ts';

type CompanyItem = { id: string; company_id: string };

/** All records of one kind that the active company keeps, such as its partners. */
export class CompanyList<Item extends CompanyItem> {
  items = $state.raw<Item[]>([]);
  /** Nothing of this company is known yet. */
  isLoading = $state(true);
  hasFailed = $state(false);

  readonly #fetch: (companyId: string, signal: AbortSignal) => Promise<Item[]>;
  readonly #failure: PlainMessageKey;
  readonly #requests = createRequestScope(requestScopeKey);

  constructor(fetch: (companyId: string, signal: AbortSignal) => Promise<Item[]>, failure: PlainMessageKey) {
    this.#fetch = fetch;
    this.#failure = failure;
  }

  load = async () => {
    const companyId = companyStore.id;
    if (!companyId) return;
    const { signal, isCurrent } = this.#requests.begin();
    this.hasFailed = false;
    if (this.items.some((item) => item.company_id !== companyId)) {
      this.items = [];
      this.isLoading = true;
    }
    try {
      const items = await this.#fetch(companyId, signal);
      if (!isCurrent()) return;
      this.items = items;
      this.isLoading = false;
    } catch (error) {
      if (!isCurrent()) return;
      this.isLoading = false;
      this.hasFailed = true;
      // An empty list says it in its place.
      if (this.items.length > 0) reportFailedDeed(this.#failure, error);
    }
  };

  /** For pages that are left while the list loads: nobody waits for it any more. */
  stopLoading = () => this.#requests.invalidate();

  /** Shows a record as the service has stored it; where it answered none, the list is loaded anew. */
  async keep(stored: Item | undefined) {
    if (!stored?.id) return this.load();
    // The user may have gone on to another company while it was saved.
    if (stored.company_id !== companyStore.id) return;
    const isListed = this.items.some(({ id }) => id === stored.id);
    this.items = isListed
      ? this.items.map((item) => (item.id === stored.id ? stored : item))
      : [...this.items, stored];
  }

  drop({ id }: Item) {
    this.items = this.items.filter((item) => item.id !== id);
  }
}
