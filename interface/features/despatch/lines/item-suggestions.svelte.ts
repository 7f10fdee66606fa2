import { listSellables, type Sellable } from '#contract/sellables.ts';
import { coreApi } from '#core/core-api.ts';
import { isCancelled } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';

const mostSuggested = 8;

export type SuggestedItem = { id: string; name: string; code: string; unit: string; price: number };

/** The first goods whose name or code holds the text. */
export function findItems(items: SuggestedItem[], text: string) {
  const query = text.trim().toLowerCase();
  const found: SuggestedItem[] = [];
  for (const item of items) {
    if (found.length === mostSuggested) break;
    if (item.name.toLowerCase().includes(query) || item.code.toLowerCase().includes(query)) found.push(item);
  }
  return found;
}

/** What is offered in the row in which the next line is typed. */
export class ItemSuggestions {
  isOpen = $state(false);
  /** Where the arrow keys have led since the last letter. */
  #moved = $state<number>();
  field = $state<'name' | 'code'>('name');
  #items = $state.raw<SuggestedItem[]>([]);
  #services = new Set<string>();
  #text = $state('');
  readonly found = $derived.by(() => (this.isOpen ? findItems(this.#items, this.#text) : []));

  /** Without the catalogue, lines are typed by hand. */
  async load(signal: AbortSignal) {
    try {
      const sellables = await apiClient.call(listSellables, {
        params: { companyId: coreApi.getCompanyID() ?? '' },
        signal
      });
      this.#items = sellables.filter(({ type }) => type !== 'usluga').map(toItem);
      this.#services = new Set(sellables.filter(({ type }) => type === 'usluga').map(({ id }) => id));
    } catch (error) {
      if (!isCancelled(error)) console.error('Failed to fetch the catalogue:', error);
    }
  }

  /** Work that was done travels on no truck. */
  isService = (sellableId: string) => this.#services.has(sellableId);

  suggestItems(text: string, by: 'name' | 'code' = 'name') {
    this.field = by;
    this.#text = text;
    this.#moved = undefined;
    this.isOpen = findItems(this.#items, text).length > 0;
  }

  /** -1 is none. What alone fits is meant from the start. */
  get highlighted() {
    return this.#moved ?? (this.found.length === 1 && this.#text.trim() ? 0 : -1);
  }

  /** Who goes down by habit before he presses Enter means the first one, too. */
  move(step: number) {
    const from = step > 0 ? (this.#moved ?? -1) : this.highlighted;
    this.#moved = Math.max(-1, Math.min(from + step, this.found.length - 1));
  }
}

const toItem = ({ id, name, sifra, jm, jm_price: price }: Sellable): SuggestedItem => ({
  id,
  name,
  code: sifra,
  unit: jm,
  price
});
