import { listBuyerAdvances, type InvoiceForm, type OpenAdvance } from '#contract/invoices.ts';
import { computeAdvanceDeduction, isTaxedIn, largestDeduction, takeFromAdvance } from '#domain/advances.ts';
import type { InvoiceTotals } from '#domain/invoice-lines.ts';
import { takesAdvances } from '#domain/invoice-types.ts';
import { exact, minus, rounded, smaller } from '#domain/money.ts';
import { defaultTaxCategory } from '#domain/tax.ts';
import { apiClient } from '#core/http.ts';
import { createRequestScope } from '#core/request-scope.ts';
import type { DomesticForm } from './form-record.ts';

const mostOffered = 10;

type AdvanceForm = Pick<DomesticForm, 'has_avans' | 'client_pib' | 'client_firm_name' | 'currency'> & {
  type: string;
  client_jmbg?: string;
};

/** Without an amount the invoice takes as much of the advance as it can. */
type Choice = { id: string; total?: number };
type Taken = { id: string; invoice_number: string } & ReturnType<typeof takeFromAdvance<string>>;

/** The advances that the buyer has paid, and what the invoice takes of them. */
export class BuyerAdvances {
  offered = $state.raw<OpenAdvance[]>([]);
  state = $state<'loading' | 'failed' | 'ready'>('ready');
  /** Ends when those that were asked for last are known, or can't be. */
  arrival = Promise.resolve();
  /** What was taken before the buyer's advances were asked for: it holds until they are known. */
  #held = $state.raw<Taken[]>([]);
  /** Whose advances were asked for last. */
  #asked = '';
  #choices = $state.raw<Choice[]>([]);
  readonly #form: AdvanceForm;
  readonly #totals: () => InvoiceTotals;
  readonly #requests = createRequestScope();

  readonly isPossible = $derived.by(() => takesAdvances(this.#form.type));

  /** In the order of their choice, each no higher than its balance and what the others leave to pay. */
  readonly applied = $derived.by((): Taken[] => {
    if (!this.isPossible || !this.#form.has_avans) return [];
    if (this.state !== 'ready') return this.#held;
    let rest = this.#totals().total_to_pay;
    return this.#choices.flatMap(({ id, total }) => {
      const advance = this.offered.find((known) => known.id === id);
      if (!advance) return [];
      const most = largestDeduction(advance.remaining_amount, rest);
      const taken = takeFromAdvance(smaller(exact(total ?? most), exact(most)), advance);
      rest = rounded(minus(exact(rest), exact(taken.total)));
      return [{ id, invoice_number: advance.invoice_number, ...taken }];
    });
  });

  readonly deduction = $derived.by(() => {
    const { total_to_pay, groups } = this.#totals();
    return computeAdvanceDeduction(total_to_pay, groups, this.applied);
  });

  constructor(form: AdvanceForm, totals: () => InvoiceTotals) {
    this.#form = form;
    this.#totals = totals;
  }

  isChosen = (advance: OpenAdvance) => this.#choices.some(({ id }) => id === advance.id);
  takenOf = (advance: OpenAdvance) => this.applied.find(({ id }) => id === advance.id)?.total ?? 0;
  /** Whether the invoice takes of an advance that was taxed at a rate which it lacks itself. */
  taxesElsewhere({ id }: OpenAdvance) {
    const taken = this.applied.find((advance) => advance.id === id);
    const { groups } = this.#totals();
    return taken !== undefined && groups.length > 0 && !groups.some((group) => isTaxedIn(group, taken));
  }

  /** What the invoice could take of this advance beside the others. */
  roomFor = (advance: OpenAdvance) => this.deduction.payable + this.takenOf(advance);

  toggle(advance: OpenAdvance) {
    this.#choices = this.isChosen(advance)
      ? this.#choices.filter(({ id }) => id !== advance.id)
      : [...this.#choices, { id: advance.id }];
  }

  take({ id }: OpenAdvance, total: number) {
    this.#choices = this.#choices.map((choice) => (choice.id === id ? { id, total } : choice));
  }

  /** What a stored draft had taken. */
  restore(applied: InvoiceForm['applied_advances'] = []) {
    this.#choices = applied.map(({ id, total }) => ({ id, total: Number(total) }));
    this.#held = applied.map(
      ({ id, invoice_number = '', total, price, tax_category = defaultTaxCategory, tax = 0 }) => ({
        id,
        invoice_number,
        ...takeFromAdvance(total, {
          tax_category,
          tax: String(tax),
          remaining_amount: total,
          remaining_net: price
        })
      })
    );
  }

  /** Those of the buyer and currency that the form has now. */
  load = () => (this.arrival = this.#load());

  async #load() {
    const { client_pib, client_jmbg, client_firm_name, currency } = this.#form;
    const query = { client_pib, client_jmbg, client_firm_name, currency };
    const asked = JSON.stringify(query);
    if (this.#asked) this.#held = asked === this.#asked ? this.applied : [];
    this.#asked = asked;
    const { signal, isCurrent } = this.#requests.begin();
    this.offered = [];
    this.state = 'ready';
    if (!this.isPossible || !(client_pib || client_jmbg || client_firm_name)) return;
    this.state = 'loading';
    try {
      const advances = await apiClient.call(listBuyerAdvances, { query, signal });
      // A draft may have taken an older one.
      const isOffered = (advance: OpenAdvance, place: number) =>
        place < mostOffered || this.isChosen(advance);
      if (!isCurrent()) return;
      this.offered = advances.filter(isOffered);
      this.state = 'ready';
    } catch (error) {
      if (!isCurrent()) return;
      this.state = 'failed';
      console.error('Failed to fetch the buyer’s advances:', error);
    }
  }
}
