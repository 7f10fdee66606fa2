import type { InvoiceItem, NewInvoiceItem } from '#contract/invoices.ts';
import { isReadable } from '#core/typed-number.ts';
import {
  computeLine,
  computeTotals,
  isCorrection,
  withTaxCategory,
  type LineAmounts
} from '#domain/invoice-lines.ts';
import { exact, isAbove, toNumber } from '#domain/money.ts';
import { allowedTaxRates } from '#domain/tax.ts';

/** A number of a line; a text where what was typed can't be read as one. */
type Typed = string | number;

/** The row in which the next line is typed. */
export type EntryLine = {
  /** The catalogue article that the line came from, "" for a line typed by hand. */
  sellable_id: string;
  buyers_item_id: string;
  name: string;
  jm_price: Typed;
  quantity: Typed;
  jm: string;
  tax_category: string;
  tax: Typed;
  discount_pct: Typed;
};

/** A line while its form is open. */
export type InvoiceLine = EntryLine &
  LineAmounts & {
    key: number;
    description: string;
    allowance_charge_amount: Typed;
    _savingToCatalog?: boolean;
    _savedToCatalog?: boolean;
  };

export type LineChanges = Partial<InvoiceLine>;

export type LineRules = {
  /** Category "N" corrects, as the national exchange has it. */
  isDomestic: boolean;
  defaultCategory: string;
  defaultUnit: string;
  /** The unit as the invoice keeps it, for what was typed, chosen or found in the catalogue. */
  readUnit: (unit: string) => string;
  /** For forms in which each line has a rate of its own: the category that goes with a rate. */
  categoryOfRate?: (rate: Typed) => string;
  /** Where the buyer decides about the tax: the rate of a line that is new for him, also for an article with its own. */
  rateFor?: (articleRate?: string) => string;
};

let lastKey = 0;

/** The lines of an invoice that is being written, and what they come to. */
export class InvoiceLines {
  rows = $state.raw<InvoiceLine[]>([]);
  /** What stands in the entry row beside its usual values. */
  #typed = $state.raw<Partial<EntryLine>>({});
  /** Of the whole invoice, or of its next line where each line has its own. */
  taxCategory = $state('');
  /** Percent off the whole invoice. */
  averageDiscount = $state<Typed>('');
  readonly rules: LineRules;

  readonly totals = $derived.by(() =>
    computeTotals(this.rows, {
      isDomestic: this.rules.isDomestic,
      averageDiscount: this.averageDiscount
    })
  );
  /** The invoice takes back what was charged before: each line counts once, negatively, without discounts. */
  readonly isCorrecting = $derived.by(() => isCorrection(this.taxCategory, this.rules));
  readonly #blankEntry = $derived.by((): EntryLine => {
    const tax = this.rules.rateFor?.() ?? allowedTaxRates(this.taxCategory)[0] ?? '0';
    return {
      sellable_id: '',
      buyers_item_id: '',
      name: '',
      jm_price: '',
      quantity: this.isCorrecting ? -1 : 1,
      jm: this.rules.defaultUnit,
      tax_category: this.rules.categoryOfRate?.(tax) ?? this.taxCategory,
      tax,
      discount_pct: ''
    };
  });
  readonly entry = $derived<EntryLine>({ ...this.#blankEntry, ...this.#typed });

  constructor(rules: LineRules) {
    this.rules = rules;
    this.taxCategory = rules.defaultCategory;
  }

  /** Takes over the lines of a stored invoice or template. */
  load(items: readonly Partial<InvoiceItem>[]) {
    this.rows = items.map((item) => this.#compute({ ...this.#blankEntry, ...item }));
  }

  /** Makes the entry row a line and answers its index, or -1 for a row without a name. */
  addLine({ allowEmptyName = false } = {}) {
    if (!allowEmptyName && !this.entry.name.trim()) return -1;
    const { jm_price: price, jm } = this.entry;
    // One that is missing must not make the line free: it is asked for before the invoice goes out.
    const jm_price = price === '' ? '' : toNumber(exact(price));
    this.rows = [...this.rows, this.#compute({ ...this.entry, jm_price, jm: this.rules.readUnit(jm) })];
    this.#typed = {};
    return this.rows.length - 1;
  }

  /** What stands in the entry row counts, though nobody has pressed Enter. */
  addStartedLine() {
    const { jm_price, quantity } = this.entry;
    const index = this.addLine();
    const line = this.rows[index];
    // Nobody has seen it yet: a price that is no number must not make it free, nor such a quantity one piece.
    if (line) this.changeLine(line, { jm_price, quantity });
  }

  changeEntry(changes: Partial<EntryLine>) {
    this.#typed = { ...this.#typed, ...this.#withCategory(changes) };
  }

  changeLine(line: Pick<InvoiceLine, 'key'>, changes: LineChanges) {
    this.rows = this.rows.map((row) => {
      if (row.key !== line.key) return row;
      const changed = { ...row, ...this.#withCategory(changes) };
      return this.#keepUnread(changed, computeLine(changed, this.rules));
    });
  }

  removeLine(line: Pick<InvoiceLine, 'key'>) {
    this.rows = this.rows.filter(({ key }) => key !== line.key);
  }

  /** Chooses one category for the whole invoice, whatever its articles have. */
  applyTaxCategoryToLines(category: string) {
    this.taxCategory = category || this.rules.defaultCategory;
    const rate = String(this.#blankEntry.tax);
    this.rows = this.rows.map((line) =>
      this.#keepUnread(line, withTaxCategory(line, this.taxCategory, rate, this.rules))
    );
    const { quantity = '', ...typed } = this.#typed;
    const stays = !this.isCorrecting && (isAbove(exact(quantity)) || !isReadable(quantity));
    this.#typed = stays ? { ...typed, quantity } : typed;
  }

  /** The lines as requests carry them. */
  toItems(): NewInvoiceItem[] {
    return this.rows.map(({ key: _, _savingToCatalog, _savedToCatalog, ...line }) => ({
      ...line,
      jm_price: toNumber(exact(line.jm_price)),
      quantity: toNumber(exact(line.quantity))
    }));
  }

  #compute(line: EntryLine): InvoiceLine {
    return computeLine(
      { description: '', allowance_charge_amount: '', ...line, key: (lastKey += 1) },
      this.rules
    );
  }

  /** A quantity that is no number is reckoned as another one, but stays as it was typed until somebody mends it. */
  #keepUnread({ quantity }: Pick<InvoiceLine, 'quantity'>, computed: InvoiceLine): InvoiceLine {
    const isFixed = isCorrection(computed.tax_category, this.rules);
    return isFixed || isReadable(quantity) ? computed : { ...computed, quantity };
  }

  /** Where each line has a rate of its own, its category follows. */
  #withCategory<Changes extends Partial<EntryLine>>(changes: Changes): Changes {
    const { categoryOfRate } = this.rules;
    if (!categoryOfRate || changes.tax === undefined) return changes;
    const tax = changes.tax === '' ? '0' : changes.tax;
    return { ...changes, tax, tax_category: categoryOfRate(tax) };
  }
}
