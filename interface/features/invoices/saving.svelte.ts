import { isAxiosError } from 'axios';
import {
  createInvoice,
  getInvoice,
  sendInvoice,
  updateInvoice,
  type InvoiceDetail,
  type InvoiceDraftData,
  type InvoiceForm
} from '#contract/invoices.ts';
import { canEdit } from '#domain/invoice-status.ts';
import { errorDetailText } from '#core/diagnostics.ts';
import { failureText, reportFailedDeed, statusOf } from '#core/failures.ts';
import { stableStringify } from '#core/format.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { FormChanges, mayLose } from '#core/leave-guard.ts';
import { Operation } from '#core/operation.ts';
import { OwnChanges, type FieldLabels } from '#core/own-changes.ts';
import { whileSaving } from '#core/savings.svelte.ts';
import { LastFailure, reportError, reportSuccess } from '#core/toasts.svelte.ts';
import { reportCreateFailure } from './creation-failure.ts';
import type { InvoiceLines } from './lines/invoice-lines.svelte.ts';
import { invoiceRefetchStore } from './refetch.svelte.ts';
import { creationFailures } from './failures.ts';
import { parseContents } from './viewer/contents.ts';

/** A form of any kind, as far as it is saved. */
type FormToSave = {
  toRecord: () => InvoiceForm;
  fill: (contents: InvoiceDraftData) => void;
  arrival: () => Promise<void>;
  loadAdvances: () => void;
  lines: Pick<InvoiceLines, 'toItems' | 'entry' | 'addStartedLine'>;
};
type Contents = { invoice: InvoiceForm; items: ReturnType<InvoiceLines['toItems']> };
type Versioned = { contents: Contents; version: number };

/** A buyer changes as a whole: half of one company and half of another are none. */
type Written = Partial<InvoiceForm> & { buyer: Partial<InvoiceForm>; items: Contents['items'] };
const isOfBuyer = ([field]: [string, unknown]) => field.startsWith('client_');
const toWritten = ({ invoice, items }: Contents): Written => ({
  ...Object.fromEntries(Object.entries(invoice).filter((entry) => !isOfBuyer(entry))),
  buyer: Object.fromEntries(Object.entries(invoice).filter(isOfBuyer)),
  items
});
const toContents = ({ buyer, items, ...invoice }: Written) =>
  ({ invoice: { ...invoice, ...buyer }, items }) as InvoiceDraftData;
const labels: FieldLabels<Written> = {
  buyer: 'invoices.buyer',
  items: 'invoices.form.items',
  invoice_date: 'invoices.form.issueDate',
  promet_date: 'invoices.form.tradeDate',
  invoice_due_date: 'invoices.form.dueDate',
  avans_payment_date: 'invoices.form.advancePaymentDate',
  currency: 'invoices.currency',
  bank_account_id: 'invoices.form.bankAccount',
  tax_category: 'invoices.form.taxCategory',
  tax_exemption_reason: 'invoices.form.exemptionReason',
  average_discount: 'invoices.foreignForm.wholeDiscount',
  broj_ugovora: 'invoices.form.contractNumber',
  source_invoices: 'invoices.form.corrects',
  period_from: 'invoices.form.periodFrom',
  period_to: 'invoices.form.periodTo',
  despatch_advices: 'invoices.form.despatchAdvices',
  note: 'invoices.form.note',
  invoice_lang: 'invoices.foreignForm.language',
  odobrenje_type: 'invoices.form.corrects',
  applied_advances: 'invoices.form.advances'
};

/** The form sets these itself while it opens. */
const givenFields = ['bank_account_id', 'currency'] as const;
/** These follow from others, or come from service, exchange and registers. */
const foundFields = [
  'invoice_number',
  'client_mb',
  'client_jbkjs',
  'posalji_na_crf',
  'tax_exemption_basis',
  'applied_advances',
  'total_to_pay'
] as const;

/** Brings the form to the service: exactly one invoice, however often the user tries. */
export class InvoiceSaving {
  /** What is under way; a second start meanwhile does nothing. */
  running = $state<'draft' | 'issue'>();
  /** The service has the invoice in hand; what is typed now would not be in it. */
  isSending = $state(false);
  /** Why the service or the exchange refused the invoice. */
  refusal = $state('');
  /** The invoice, once it is issued. */
  issued = $state.raw<InvoiceDetail>();
  /** The draft or proforma that the form changes. */
  stored = $state.raw<InvoiceDetail>();

  readonly #invoice: FormToSave;
  readonly #component: string;
  readonly #creation = new Operation<{ contents: Contents; isDraft: boolean }>();
  readonly #change = new Operation<Versioned>();
  readonly #sending = new Operation<Versioned>();
  readonly #failure = new LastFailure();
  readonly #typing = new FormChanges(() => this.#written());
  readonly #choices = new FormChanges(() => this.#given());
  /** Until then the form itself may still choose. */
  #isSettled = false;
  readonly #own: OwnChanges<Written, InvoiceDetail>;

  constructor(invoice: FormToSave, component: string) {
    this.#invoice = invoice;
    this.#component = component;
    this.#own = new OwnChanges({
      read: async () => {
        const latest = await this.#read();
        return canEdit(latest) ? latest : undefined;
      },
      formOf: (latest) => toWritten(parseContents(latest)),
      labels,
      written: () => toWritten({ ...this.#contents(), invoice: this.#chosen() }),
      fill: (written) => this.#invoice.fill(toContents(written)),
      started: (latest) => this.keep(latest)
    });
    this.#typing.start();
  }

  /** Whether leaving the form would cost the user his typing. */
  get holdsEdits() {
    return !this.issued && (this.#typing.exist() || (this.#isSettled && this.#choices.exist()));
  }

  mayClose = () => mayLose(() => this.holdsEdits);

  /** The form is open: from now on account and currency change by the user's hand alone, too. */
  settle() {
    this.#choices.start();
    this.#isSettled = true;
  }

  /** An issued proforma can still be changed, and then its changes are only saved. */
  get isIssued() {
    return this.stored !== undefined && this.stored.status !== 'draft';
  }

  /** What stands in the form now is where the user starts from. */
  begin() {
    this.#typing.start();
    this.settle();
    this.#own.start();
  }

  /** From now on the form changes this draft or proforma. */
  keep(stored: InvoiceDetail) {
    this.stored = stored;
    this.begin();
  }

  /** `mayIssue` asks the user where there is something to consider. */
  issue(mayIssue: () => Promise<boolean>) {
    return this.#run('issue', async () => {
      if (!(await mayIssue())) return;
      this.isSending = true;
      this.issued = await whileSaving(this.#issue());
      invoiceRefetchStore.triggerRefetch(this.issued.id);
    });
  }

  async #issue() {
    const contents = this.#contents();
    if (!this.stored) {
      const created = await this.#create(contents, false);
      if (created.status !== 'draft') return created;
      // An earlier save as a draft was stored, though its answer was lost.
      this.stored = created;
    }
    // From here on the invoice exists, whatever fails.
    return this.#sendDraft(contents);
  }

  /** Stores without sending. Until `leave` is through, nothing can be typed into a form that is about to go. */
  save(leave?: (draft: InvoiceDetail) => Promise<unknown>) {
    return this.#run('draft', async () => {
      this.#invoice.lines.addStartedLine();
      this.isSending = true;
      const isNew = !this.stored;
      const answer = await whileSaving(this.#store());
      invoiceRefetchStore.triggerRefetch(answer.id);
      if (isNew && answer.status !== 'draft') {
        // It was issued before, though that answer was lost.
        this.issued = answer;
        return;
      }
      this.keep(answer);
      reportSuccess('invoices.form.draftSaved');
      await leave?.(answer);
    });
  }

  async #store() {
    await this.#invoice.arrival();
    const contents = this.#contents();
    return this.stored ? this.#update(contents) : this.#create(contents, true);
  }

  async #run(kind: 'draft' | 'issue', work: () => Promise<void>) {
    if (this.running || this.issued) return;
    this.running = kind;
    this.refusal = '';
    // What an earlier try has said must not stand beside the success of this one.
    this.#failure.takeBack();
    try {
      await work();
    } catch (error) {
      // The user hears of it, and his next try counts, over what somebody else has stored.
      if (codeOf(error) === 'VERSION_CONFLICT' && this.stored) await this.#own.catchUp(this.stored.id, error);
      // Another invoice has taken of them meanwhile: the form shows what is left.
      if (codeOf(error)?.startsWith('ADVANCE_')) this.#invoice.loadAdvances();
      this.refusal = refusalText(error);
      const { refusal } = this;
      const created = { invoiceCreated: Boolean(this.issued), component: this.#component, refusal };
      this.#failure.keep(
        kind === 'draft'
          ? reportFailedDeed('errors.saving', error, creationFailures)
          : reportCreateFailure(error, created)
      );
    } finally {
      this.running = undefined;
      this.isSending = false;
    }
  }

  #given() {
    const record = this.#invoice.toRecord();
    return givenFields.map((field) => record[field]);
  }

  #written() {
    const { lines } = this.#invoice;
    const record: Partial<InvoiceForm> = this.#invoice.toRecord();
    for (const field of [...givenFields, ...foundFields]) delete record[field];
    return [record, lines.toItems(), lines.entry.name];
  }

  /** With the account and the currency of the stored invoice, unless the user has chosen others. */
  #chosen(): InvoiceForm {
    const record = this.#invoice.toRecord();
    if (!this.stored || this.#choices.exist()) return record;
    const { invoice } = parseContents(this.stored);
    return { ...record, ...Object.fromEntries(givenFields.map((field) => [field, invoice[field]])) };
  }

  #contents(): Contents {
    return { invoice: this.#invoice.toRecord(), items: this.#invoice.lines.toItems() };
  }

  #create(contents: Contents, isDraft: boolean) {
    return this.#creation.send(
      { contents, isDraft },
      (sent, operation_id) =>
        apiClient.call(createInvoice, {
          body: { operation_id, for_approval: sent.isDraft, ...sent.contents }
        }),
      async (created, { contents: first }) => {
        if (isSame(first, contents)) return created;
        if (!canEdit(created)) return this.#tellOfChanges(created);
        this.stored = created;
        return this.#update(contents);
      }
    );
  }

  async #update(contents: Contents): Promise<InvoiceDetail> {
    const { id: invoiceId, version } = this.stored!;
    return this.#change.send(
      { contents, version },
      (sent, operation_id) =>
        apiClient.call(updateInvoice, {
          params: { invoiceId },
          body: { operation_id, version: sent.version, ...sent.contents }
        }),
      (changed) => {
        this.stored = changed;
        return this.#update(contents);
      }
    );
  }

  async #sendDraft(contents: Contents) {
    const { unanswered } = this.#sending;
    if (unanswered) {
      const current = await this.#read();
      if (current.status !== 'draft') {
        return isSame(unanswered.contents, contents) ? current : this.#tellOfChanges(current);
      }
    }
    this.stored = await this.#update(contents);
    const { id: invoiceId, version } = this.stored;
    return this.#sending.send({ contents, version }, (sent, operation_id) =>
      apiClient.call(sendInvoice, { params: { invoiceId }, body: { operation_id, version: sent.version } })
    );
  }

  #read = () => apiClient.call(getInvoice, { params: { invoiceId: this.stored!.id } });

  /** An earlier try has issued the invoice, and what was changed since can't come into it. */
  #tellOfChanges(issued: InvoiceDetail) {
    const number = issued.invoice_number;
    reportError(translate('errors.createdBeforeChanges', { values: { number } }));
    return issued;
  }
}

/** Whether the user still wants the same; its number is the service's own. */
const isSame = (one: Contents, other: Contents) => withoutNumber(one) === withoutNumber(other);

const withoutNumber = ({ invoice, items }: Contents) =>
  stableStringify([{ ...invoice, invoice_number: '' }, items]);

const codeOf = (error: unknown) =>
  isAxiosError<{ code?: string } | undefined>(error) ? error.response?.data?.code : undefined;

/** The exchange's reason in its own words; for our own rules we have better ones. Nothing for an outage. */
function refusalText(error: unknown) {
  const code = codeOf(error) ?? '';
  if (code in creationFailures) return failureText(error, creationFailures);
  return statusOf(error) === 422 ? errorDetailText(error) : '';
}
