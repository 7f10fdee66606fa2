import type { Sellable } from '#contract/sellables.ts';
import { foldLetters } from '#domain/search-text.ts';
import type { LineCatalogue } from './catalogue.svelte.ts';
import type { InvoiceLines } from './invoice-lines.svelte.ts';

type Field = 'name' | 'buyers_item_id';

/** The articles offered under the entry row while its name or code is typed. */
export class ArticleSuggestions {
  isOpen = $state(false);
  readonly found = $derived.by(() => (this.isOpen ? this.#catalogue.find(this.#lines.entry) : []));
  /** Where the arrow keys have led since the last letter. */
  #moved = $state<number>();
  field = $state<Field>('name');
  readonly #lines: InvoiceLines;
  readonly #catalogue: LineCatalogue;
  readonly #opensEmpty: boolean;

  constructor(lines: InvoiceLines, catalogue: LineCatalogue, opensEmpty: boolean) {
    this.#lines = lines;
    this.#catalogue = catalogue;
    this.#opensEmpty = opensEmpty;
  }

  suggestCatalogueItems(field: Field = 'name') {
    this.field = field;
    this.#moved = undefined;
    this.isOpen =
      this.#opensEmpty ||
      this.catalogueState !== 'ready' ||
      this.#catalogue.find(this.#lines.entry).length > 0;
  }

  get catalogueState() {
    return this.#catalogue.state;
  }

  loadAgain = () => this.#catalogue.load();

  /**
   * The list's last place, after the articles, starts a new one; -1 is none. The only article that fits is meant from the
   * start: one step up leads back to what was typed.
   */
  get highlighted() {
    return this.#moved ?? (this.found.length === 1 && this.#typed ? 0 : -1);
  }

  /** Who goes down by habit before he presses Enter means the first one, too. */
  move(step: number) {
    const from = step > 0 ? (this.#moved ?? -1) : this.highlighted;
    this.#moved = Math.max(-1, Math.min(from + step, this.found.length));
  }

  /** The article that Enter takes: the highlighted one, else the one whose whole name or code was typed. */
  get meant() {
    if (this.highlighted >= 0) return this.found[this.highlighted];
    if (!this.#typed) return;
    return this.found.find(
      (article) => foldLetters(this.field === 'name' ? article.name : article.sifra) === this.#typed
    );
  }

  get #typed() {
    return foldLetters(this.#lines.entry[this.field].trim());
  }

  /** A price in another currency says nothing about this invoice, so that one is typed. */
  pick(article: Sellable, currency = 'RSD') {
    this.isOpen = false;
    const { readUnit, rateFor } = this.#lines.rules;
    this.#lines.changeEntry({
      sellable_id: article.id,
      buyers_item_id: article.sifra,
      name: article.name,
      jm_price: article.currency === currency ? article.jm_price : '',
      jm: readUnit(article.jm),
      ...(rateFor && { tax: rateFor(article.tax) })
    });
  }

  /** What was typed becomes an article that the catalogue doesn't have. */
  startNew() {
    this.isOpen = false;
    this.#lines.changeEntry({ sellable_id: '' });
  }
}
