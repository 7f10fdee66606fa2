import { listSellables, type Sellable } from '#contract/sellables.ts';
import { exact, toNumber } from '#domain/money.ts';
import { foldLetters } from '#domain/search-text.ts';
import { coreApi } from '#core/core-api.ts';
import { errorDetailText } from '#core/diagnostics.ts';
import { isCancelled, statusOf } from '#core/failures.ts';
import { formatPercent } from '#core/format.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { RecordWriter } from '#core/record-writer.ts';
import { reportError, reportSuccess } from '#core/toasts.svelte.ts';
import { articleCalls, readArticle, type ArticleToSave } from '#features/catalogue/index.ts';
import type { EntryLine, InvoiceLine, InvoiceLines } from './invoice-lines.svelte.ts';

const mostSuggested = 8;

/** What the company sells, for the lines of one form. */
export class LineCatalogue {
  articles = $state.raw<Sellable[]>([]);
  /** By the keys of the lines: tried again after a lost answer, a line is still one article. */
  readonly #writers = new Map<number, RecordWriter<ArticleToSave, Sellable>>();
  /** Only once it is ready can an article be said to be missing. */
  state = $state<'loading' | 'failed' | 'ready'>('loading');

  /** Without the catalogue, lines are typed by hand. */
  async load(signal?: AbortSignal) {
    const companyId = coreApi.getCompanyID() ?? '';
    this.state = 'loading';
    try {
      this.articles = await apiClient.call(listSellables, { params: { companyId }, signal });
      this.state = 'ready';
    } catch (error) {
      if (isCancelled(error)) return;
      this.state = 'failed';
      console.error('Failed to fetch the catalogue:', error);
    }
  }

  /** The first articles whose name and code contain what stands in the entry row. */
  find({ name, buyers_item_id: code }: Pick<InvoiceLine, 'name' | 'buyers_item_id'>) {
    const [wantedName, wantedCode] = [name, code].map((text) => foldLetters(text.trim()));
    const found: Sellable[] = [];
    for (const article of this.articles) {
      if (found.length === mostSuggested) break;
      const fits =
        foldLetters(article.name).includes(wantedName!) && foldLetters(article.sifra).includes(wantedCode!);
      if (fits) found.push(article);
    }
    return found;
  }

  /** Articles that have another rate in the catalogue than the one that was chosen for the whole invoice. */
  listOverruled({ rows, rules }: InvoiceLines) {
    if (rules.categoryOfRate) return '';
    const rates = new Map(rows.map((line) => [line.sellable_id, Number(line.tax)]));
    return this.articles
      .filter(({ id, tax }) => rates.has(id) && rates.get(id) !== Number(tax))
      .map(({ name, tax }) => `${name} (${formatPercent(Number(tax))})`)
      .join(', ');
  }

  /** An article's price holds in its own currency. In another one it must be typed, and no line keeps the old number. */
  followCurrency(lines: InvoiceLines, currency: string) {
    for (const line of lines.rows) lines.changeLine(line, this.#priceIn(currency, line));
    lines.changeEntry(this.#priceIn(currency, lines.entry));
  }

  /** A buyer of another country changes the tax, also over an article's own rate. */
  followBuyer(lines: InvoiceLines) {
    const { rateFor } = lines.rules;
    const taxOf = ({ sellable_id }: EntryLine) => ({
      tax: rateFor?.(this.articles.find(({ id }) => id === sellable_id)?.tax)
    });
    for (const line of lines.rows) lines.changeLine(line, taxOf(line));
    lines.changeEntry(taxOf(lines.entry));
  }

  #priceIn(currency: string, { sellable_id, jm_price: price }: EntryLine) {
    const article = this.articles.find(({ id }) => id === sellable_id);
    if (article?.currency === currency && price === '') return { jm_price: article.jm_price };
    if (article && article.currency !== currency && price === article.jm_price) return { jm_price: '' };
    return {};
  }

  /** Keeps a line that was typed by hand for the next invoices. */
  async saveLineToCatalogue(lines: InvoiceLines, index: number, currency: string) {
    const line = lines.rows[index];
    if (!line || line._savingToCatalog) return;
    if (!line.name.trim()) {
      reportError(translate('invoices.itemMustHaveName', { values: { item: `#${index + 1}` } }));
      return;
    }
    const writer =
      this.#writers.get(line.key) ?? new RecordWriter(articleCalls, undefined, { catchUp: readArticle });
    this.#writers.set(line.key, writer);
    lines.changeLine(line, { _savingToCatalog: true });
    try {
      const article = await writer.write({
        company_id: coreApi.getCompanyID() ?? '',
        name: line.name,
        sifra: line.buyers_item_id,
        type: 'proizvod',
        jm: lines.rules.readUnit(line.jm),
        jm_price: toNumber(exact(line.jm_price)),
        currency: currency || 'RSD',
        tax_category: line.tax_category || lines.taxCategory,
        tax: String(line.tax)
      });
      this.articles = [...this.articles, article];
      lines.changeLine(line, { _savingToCatalog: false, _savedToCatalog: true });
      reportSuccess('success.added');
    } catch (error) {
      lines.changeLine(line, { _savingToCatalog: false });
      reportError({
        text: 'errors.addingSellable',
        statusCode: statusOf(error),
        details: errorDetailText(error)
      });
    }
  }
}
