import { isAxiosError } from 'axios';
import {
  createInvoice,
  getInvoice,
  sendInvoice,
  updateInvoice,
  type InvoiceDetail,
  type InvoiceForm
} from '#contract/invoices.ts';
import { canEdit } from '#domain/invoice-status.ts';
import { errorDetailText } from '#core/diagnostics.ts';
import { failureText, reportFailedDeed } from '#core/failures.ts';
import { stableStringify } from '#core/format.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { askToDiscard, FormChanges } from '#core/leave-guard.ts';
import { Operation } from '#core/operation.ts';
import { reportError, reportSuccess, toastStore } from '#core/toasts.svelte.ts';
import { reportCreateFailure } from './creation-failure.ts';
import type { InvoiceLines } from './lines/invoice-lines.svelte.ts';
import { invoiceRefetchStore } from './refetch.svelte.ts';
import { creationFailures } from './failures.ts';
import { parseContents } from './viewer/contents.ts';

/** A form of any kind, as far as it is saved. */
type FormToSave = {
  toRecord: () => InvoiceForm;
  lines: Pick<InvoiceLines, 'toItems' | 'entry' | 'addStartedLine'>;
};
type Contents = { invoice: InvoiceForm; items: ReturnType<InvoiceLines['toItems']> };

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
  readonly #operation = new Operation<Contents>();
  /** The user has heard that somebody else changed the invoice: his next try counts. */
  #knowsOfConflict = false;
  readonly #typing = new FormChanges(() => this.#written());
  readonly #choices = new FormChanges(() => this.#given());
  /** Until then the form itself may still choose. */
  #isSettled = false;

  constructor(invoice: FormToSave, component: string) {
    this.#invoice = invoice;
    this.#component = component;
    this.#typing.start();
  }

  /** Whether leaving the form would cost the user his typing. */
  get holdsEdits() {
    return !this.issued && (this.#typing.exist() || (this.#isSettled && this.#choices.exist()));
  }

  mayClose = () => !this.holdsEdits || askToDiscard();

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
      const contents = this.#contents();
      if (!this.stored) {
        const created = await this.#create(contents, false);
        // An earlier save as a draft was stored, though its answer was lost.
        if (created.status === 'draft') this.stored = created;
        else this.issued = created;
      }
      // From here on the invoice exists, whatever fails.
      this.issued ??= await this.#sendDraft(contents);
      invoiceRefetchStore.triggerRefetch(this.issued.id);
    });
  }

  /** Stores without sending; answers the draft. */
  async save() {
    let saved: InvoiceDetail | undefined;
    await this.#run('draft', async () => {
      this.#invoice.lines.addStartedLine();
      this.isSending = true;
      const contents = this.#contents();
      const isNew = !this.stored;
      const answer = isNew ? await this.#create(contents, true) : await this.#update(contents);
      invoiceRefetchStore.triggerRefetch(answer.id);
      if (isNew && answer.status !== 'draft') {
        // It was issued before, though that answer was lost.
        this.issued = answer;
        return;
      }
      saved = answer;
      this.keep(saved);
      reportSuccess('invoices.form.draftSaved');
    });
    return saved;
  }

  async #run(kind: 'draft' | 'issue', work: () => Promise<void>) {
    if (this.running || this.issued) return;
    this.running = kind;
    this.refusal = '';
    // What an earlier try has said must not stand beside the success of this one.
    toastStore.withdraw(['errors.createInvoice', 'errors.saving', 'errors.resultUnknown']);
    try {
      await work();
    } catch (error) {
      this.refusal = refusalText(error);
      this.#knowsOfConflict = codeOf(error) === 'VERSION_CONFLICT';
      if (kind === 'draft') reportFailedDeed('errors.saving', error, creationFailures);
      else {
        reportCreateFailure(error, {
          invoiceCreated: Boolean(this.issued),
          component: this.#component,
          refusal: this.refusal
        });
      }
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

  #contents(): Contents {
    return { invoice: this.#invoice.toRecord(), items: this.#invoice.lines.toItems() };
  }

  async #create(contents: Contents, isDraft: boolean) {
    const isRepeated = this.#operation.unanswered !== undefined;
    const created = await this.#operation.send(contents, () =>
      apiClient.call(createInvoice, {
        body: { operation_id: this.#operation.id, for_approval: isDraft, ...contents }
      })
    );
    if (!isRepeated || holds(created, contents)) return created;
    // The earlier try was stored after all. Only a draft can still take what the user has changed since.
    if (created.status === 'draft') {
      this.stored = created;
      return this.#update(contents);
    }
    const number = created.invoice_number;
    reportError(translate('invoices.form.createdBeforeChanges', { values: { number } }));
    return created;
  }

  async #update(contents: Contents) {
    await this.#catchUp();
    const { id: invoiceId, version } = this.stored!;
    return this.#operation.send(contents, () =>
      apiClient.call(updateInvoice, { params: { invoiceId }, body: { version, ...contents } })
    );
  }

  async #sendDraft(contents: Contents) {
    await this.#catchUp();
    if (!canEdit(this.stored!)) return this.stored!;
    this.stored = await this.#update(contents);
    const { id: invoiceId, version } = this.stored;
    return this.#operation.send(contents, () =>
      apiClient.call(sendInvoice, {
        params: { invoiceId },
        body: { operation_id: this.#operation.id, version }
      })
    );
  }

  /** After a lost answer the draft may have moved on by our own hand; a change by others stays a conflict. */
  async #catchUp() {
    const { unanswered } = this.#operation;
    if (!unanswered && !this.#knowsOfConflict) return;
    const current = await apiClient.call(getInvoice, { params: { invoiceId: this.stored!.id } });
    const isOurs = unanswered && holds(current, unanswered);
    if (this.#knowsOfConflict || !canEdit(current) || isOurs) this.stored = current;
    this.#operation.unanswered = undefined;
    this.#knowsOfConflict = false;
  }
}

/** Whether a stored invoice is what the form had sent; number and advances are the service's own. */
function holds(stored: InvoiceDetail, { invoice, items }: Contents) {
  const data = parseContents(stored);
  const computed = ['invoice_number', 'applied_advances', 'total_to_pay'];
  const fields = Object.keys(invoice).filter((field) => !computed.includes(field));
  const pick = (record: object) =>
    stableStringify(fields.map((field) => (record as Record<string, unknown>)[field]));
  return pick(data.invoice) === pick(invoice) && stableStringify(data.items) === stableStringify(items);
}

const codeOf = (error: unknown) =>
  isAxiosError<{ code?: string } | undefined>(error) ? error.response?.data?.code : undefined;

/** The exchange's reason in its own words; for our own rules we have better ones. Nothing for an outage. */
function refusalText(error: unknown) {
  const code = codeOf(error) ?? '';
  if (code in creationFailures) return failureText(error, creationFailures);
  return isAxiosError(error) && error.response?.status === 422 ? errorDetailText(error) : '';
}
