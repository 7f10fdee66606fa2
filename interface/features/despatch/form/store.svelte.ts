import {
  addDespatchDraft,
  changeDespatchDraft,
  getDespatchAdvice,
  sendDespatchAdvice,
  type DespatchAdvice,
  type DespatchAdviceForm
} from '#contract/despatch-advices.ts';
import type { Answer } from '#contract/endpoint.ts';
import type { Invoice } from '#contract/invoices.ts';
import { arrivesBeforeDeparture, emptyParty, findDespatchFault } from '#domain/despatch.ts';
import { normalizeUnitCode } from '#domain/units.ts';
import { buildErrorDiagnostics } from '#core/diagnostics.ts';
import { failureText, isCancelled, reportFailedDeed } from '#core/failures.ts';
import { stableStringify } from '#core/format.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { FormChanges } from '#core/leave-guard.ts';
import { isSafelyRepeated, Operation } from '#core/operation.ts';
import { OwnChanges } from '#core/own-changes.ts';
import { RecordWriter, type RecordCalls } from '#core/record-writer.ts';
import { whileSaving } from '#core/savings.svelte.ts';
import { reportClientError } from '#core/telemetry.ts';
import { reportError, reportSuccess, toastStore } from '#core/toasts.svelte.ts';
import { despatchChanges } from '../changes.svelte.ts';
import { despatchFailures } from '../failures.ts';
import { ItemSuggestions } from '../lines/item-suggestions.svelte.ts';
import { DespatchNumber } from '../next-number.svelte.ts';
import { InvoiceSource } from './invoice-source.svelte.ts';
import { DespatchLines } from './lines.svelte.ts';
import { ChosenParty, Sender } from './parties.svelte.ts';
import { Place } from './places.svelte.ts';
import { VehiclePlates } from './plates.svelte.ts';
import { emptyExcise, newForm, partyOf } from './record.ts';
import { DespatchTemplates, type TemplateData } from './templates.svelte.ts';

const draftCalls: RecordCalls<DespatchAdviceForm, { id: string; version?: number }> = {
  create: async (body) => {
    const draft: Partial<Answer<typeof addDespatchDraft>> & { localDocumentId?: string } =
      await apiClient.call(addDespatchDraft, { body });
    const id = draft.id ?? draft.localDocumentId;
    if (!id) throw new Error('Server nije vratio ID nacrta otpremnice');
    return { ...draft, id };
  },
  update: async (draftId, body) => ({
    ...(await apiClient.call(changeDespatchDraft, { params: { draftId }, body })),
    id: draftId
  })
};

/** An electronic dispatch advice while it is being written. */
export class DespatchEditor {
  /** The fields that have no part of their own below. */
  readonly form = $state(newForm());
  readonly number = new DespatchNumber();
  readonly sender = new Sender();
  readonly receiver = new ChosenParty(() => void this.delivery.open());
  readonly carrier = new ChosenParty();
  readonly pickup = new Place(() => ({ party: this.sender.party, partnerId: null }));
  readonly delivery = new Place(() => ({
    party: this.receiver.party,
    partnerId: this.staysWithin ? null : this.receiver.partnerId
  }));
  readonly lines = new DespatchLines();
  readonly plates = new VehiclePlates();
  readonly templates = new DespatchTemplates();
  readonly invoices = new InvoiceSource();
  readonly suggestions = new ItemSuggestions();

  draftId = $state<string>();
  /** A draft can be changed once it is read; until then, what was typed would be written over. */
  isOpen = $state(true);
  running = $state<'draft' | 'send'>();
  /** Why the service or the exchange refused the document. */
  refusal = $state('');
  wasChecked = $state(false);
  readonly fault = $derived.by(() => (this.wasChecked ? findDespatchFault(this.toRecord()) : undefined));
  readonly arrivesTooEarly = $derived.by(() => arrivesBeforeDeparture(this.form));

  /** The goods only move between the company's own places. */
  get staysWithin() {
    const { pib } = this.sender.party;
    return pib !== '' && pib === this.receiver.party.pib;
  }

  /** The service holds the advice: from here on, nobody must send it again. */
  #despatchCreated = false;
  readonly #own = new OwnChanges<
    DespatchAdviceForm,
    { id: string; version?: number; form: DespatchAdviceForm }
  >({
    read: (id) => this.#readDraft(id),
    formOf: ({ form }) => form,
    labels: {
      broj_otpremnice: 'despatch.number',
      datum_izdavanja: 'despatch.issueDate',
      tip_otpremnice: 'despatch.kind',
      nacin_otpreme: 'despatch.way',
      primalac: 'despatch.receiver',
      prevoznik: 'despatch.carrier',
      preuzimanje: 'despatch.from',
      isporuka: 'despatch.to',
      stavke: 'invoices.form.items',
      napomena: 'preview.note',
      reference_porudzbine: 'despatch.orderReference',
      broj_prodajne_porudzbine: 'despatch.salesOrder',
      broj_ugovora: 'despatch.contract',
      registarska_oznaka: 'despatch.vehiclePlate',
      stvarni_polazak_datum: 'despatch.departure',
      stvarni_polazak_vreme: 'despatch.departure',
      kraj_isporuke_datum: 'despatch.deliveryEnd',
      kraj_isporuke_vreme: 'despatch.deliveryEnd',
      akciza: 'despatch.excise.add'
    },
    // Where a line stands, and whether its details show, nobody has written.
    written: () => ({
      ...this.toRecord(),
      stavke: this.lines.rows.map((line) => ({ ...line, redni_broj: 0, _expanded: false }))
    }),
    fill: (form) => this.#fill(form),
    started: () => this.#typing.start()
  });
  #draft = new RecordWriter(draftCalls, undefined, this.#own);
  #senderArrival: Promise<void> | undefined;
  readonly #sending = new Operation<{ form: DespatchAdviceForm; draft?: { id: string; version?: number } }>();
  readonly #typing = new FormChanges(() => this.#written());

  constructor() {
    this.#typing.start();
  }

  get holdsEdits() {
    return !this.#despatchCreated && this.#typing.exist();
  }

  /** Each part stands by itself: the form is of use without any of them. */
  async open(draftId: string | undefined, signal: AbortSignal) {
    this.isOpen = !draftId;
    this.#senderArrival = this.sender.fillSenderFromCompany();
    const opening = [this.#senderArrival, this.plates.loadVehiclePlates(), this.suggestions.load(signal)];
    if (draftId) await this.#openDraft(draftId, signal);
    else await Promise.all([this.number.requestNextNumber(this.form.tip_otpremnice), this.pickup.open()]);
    await Promise.all(opening);
  }

  async #readDraft(adviceId: string, signal?: AbortSignal) {
    const { data: draft } = await apiClient.call(getDespatchAdvice, { params: { adviceId }, signal });
    if (draft?.status !== 'Draft' || !draft.form_data) throw new Error('This is no draft');
    return { ...draft, form: JSON.parse(draft.form_data) as DespatchAdviceForm };
  }

  async #openDraft(draftId: string, signal: AbortSignal) {
    const draft = await this.#readDraft(draftId, signal);
    this.draftId = draftId;
    this.#draft = new RecordWriter(draftCalls, draft, this.#own);
    await this.#fill(draft.form, signal);
    this.#typing.start();
    this.#own.start();
    this.isOpen = true;
  }

  #fill(form: DespatchAdviceForm, signal?: AbortSignal) {
    this.number.restore(form.broj_otpremnice, form.is_number_offered ?? false);
    void this.number.requestNextNumber(form.tip_otpremnice);
    Object.assign(this.form, form, { akciza: form.akciza ?? emptyExcise() });
    return this.#restore(form, signal);
  }

  /** All of it stands at once; afterwards it is only recognised, as a partner or a kept address. */
  async #restore(form: TemplateData, signal?: AbortSignal) {
    this.lines.load(form.stavke);
    const receiver = this.receiver.restore(form.primalac, signal);
    await Promise.all([
      this.pickup.restore(form.preuzimanje, this.#senderArrival),
      this.carrier.restore(form.prevoznik, signal),
      this.delivery.restore(form.isporuka, receiver)
    ]);
  }

  async chooseKind(kind: string) {
    void this.number.requestNextNumber(kind);
    if (kind !== 'TRANSFER') return this.#forgetTransfer();
    await this.#senderArrival;
    if (this.form.tip_otpremnice !== kind || this.receiver.chosenId !== '') return;
    await this.delivery.open(this.receiver.restore($state.snapshot(this.sender.party)));
  }

  /** Goods go to the company itself only while it moves its own. */
  #forgetTransfer() {
    if (this.receiver.chosenId && this.receiver.party.pib === this.sender.party.pib) this.receiver.clear();
  }

  /** Keeps number and date: a template says nothing about this one dispatch. */
  async applyTemplate(data?: TemplateData) {
    if (!data) return;
    const { datum_izdavanja } = this.form;
    Object.assign(this.form, data, { datum_izdavanja });
    await this.#restore({ ...this.toRecord(), ...data });
    reportSuccess('despatch.templates.applied');
  }

  async fillFromInvoice(invoice: Invoice) {
    const contents = await this.invoices.read(invoice);
    // Who closes the list instead of waiting for it goes on by hand.
    if (!contents || !this.invoices.isOpen) return;
    const { invoice: buyer, items } = contents;
    this.invoices.isOpen = false;
    const goods = items.filter(({ sellable_id: id }) => !this.suggestions.isService(id ?? ''));
    this.lines.load(
      (goods.length > 0 ? goods : items).map((item) => ({
        naziv_artikla: item.name,
        sifra_artikla: item.buyers_item_id ?? '',
        kolicina: String(item.quantity),
        jedinica: normalizeUnitCode(item.jm)
      }))
    );
    this.form.broj_ugovora = buyer.broj_ugovora || this.form.broj_ugovora;
    const receiver = this.receiver.restore(
      partyOf({
        firm_name: buyer.client_firm_name,
        pib: buyer.client_pib,
        mb: buyer.client_mb,
        jbkjs: buyer.client_jbkjs,
        address: buyer.client_address,
        city: buyer.client_city,
        zip: buyer.client_zip,
        country: buyer.client_country
      })
    );
    await this.delivery.open(receiver);
  }

  /** What is sent and stored. */
  toRecord(): DespatchAdviceForm {
    return {
      ...$state.snapshot(this.form),
      broj_otpremnice: this.number.value.trim(),
      is_number_offered: this.number.isFilled,
      posiljalac: $state.snapshot(this.sender.party),
      primalac: $state.snapshot(this.receiver.party),
      // Whoever drives himself has no carrier, also when one was chosen before.
      prevoznik: this.form.nacin_otpreme === 'CARRIER' ? $state.snapshot(this.carrier.party) : emptyParty(),
      preuzimanje: this.pickup.address,
      isporuka: this.delivery.address,
      stavke: this.lines.rows
    };
  }

  #written() {
    // The number, the sender and his place are filled in by the page itself.
    const {
      broj_otpremnice: _number,
      is_number_offered: _isOffered,
      posiljalac: _sender,
      preuzimanje: _pickup,
      ...record
    } = this.toRecord();
    return [record, this.pickup.typed, this.lines.entry.naziv_artikla];
  }

  /** Until `leave` is through, nothing can be typed into a form that is about to go. */
  async saveDraft(leave?: (draftId: string) => Promise<unknown>) {
    return this.#run('draft', async () => {
      this.lines.addItemLine();
      toastStore.withdraw(['despatch.draftSaveError']);
      try {
        this.draftId = (await whileSaving(this.#draft.write(this.toRecord()))).id;
      } catch (error) {
        console.error('Failed to save server despatch draft:', error);
        reportFailedDeed('despatch.draftSaveError', error, despatchFailures);
        return;
      }
      this.#typing.start();
      reportSuccess('despatch.draftSaved');
      await leave?.(this.draftId);
    });
  }

  /** Whether the form can go to the exchange; from now on its fault shows. */
  async check() {
    this.lines.addItemLine();
    // Whoever is quicker than the service isn't told that his own company is unknown.
    await Promise.all([this.#senderArrival, this.number.arrived()]);
    this.wasChecked = true;
    if (this.fault === 'primalac') this.receiver.isEditing = this.receiver.chosenId !== '';
    if (this.fault === 'prevoznik') this.carrier.isEditing = this.carrier.chosenId !== '';
    return this.fault === undefined;
  }

  /** Sends exactly one advice, however often the user tries. Answers it. */
  async send() {
    let sent: DespatchAdvice | undefined;
    await this.#run('send', async () => {
      this.refusal = '';
      toastStore.withdraw(['despatch.despatchCreateError']);
      try {
        sent = await whileSaving(this.#sendWithFreeNumber());
        this.#despatchCreated = true;
        despatchChanges.tell();
        reportSuccess(sent.status === 'Created' ? 'despatch.beingSent' : 'despatch.sentSuccess');
      } catch (error) {
        this.reportCreationError(error);
      }
    });
    return sent;
  }

  /** Two open forms are offered the same number: the later one moves on, unless its number was typed. */
  async #sendWithFreeNumber(tries = 5): Promise<DespatchAdvice> {
    const form = this.toRecord();
    try {
      return await this.#sending.send(
        { form, draft: this.#draft.known },
        (sent, operation_id) =>
          apiClient.call(sendDespatchAdvice, {
            body: { form: sent.form, draft_id: sent.draft?.id, version: sent.draft?.version, operation_id }
          }),
        async (advice, first) => {
          // What was changed since the first try can't come into it any more.
          if (stableStringify(first.form) !== stableStringify(form)) {
            const number = advice.external_id ?? '';
            reportError(translate('errors.createdBeforeChanges', { values: { number } }));
          }
          return advice;
        }
      );
    } catch (error) {
      await this.#draft.heed(error);
      if (!this.number.heed(error) || tries === 0) throw error;
      return this.#sendWithFreeNumber(tries - 1);
    }
  }

  /** The one way in which a failure of the creation reaches the user. */
  reportCreationError(error: unknown) {
    if (isCancelled(error)) return;
    const created = this.#despatchCreated;
    const isUnknown = !created && isSafelyRepeated(error);
    const diagnostics = buildErrorDiagnostics(error, { despatchCreated: created });
    if (diagnostics.code in despatchFailures) this.refusal = failureText(error, despatchFailures);
    else if (diagnostics.statusCode === 422) this.refusal = diagnostics.message;
    diagnostics.recovery = created
      ? 'despatch.despatchCreatedDoNotRetry'
      : isUnknown
        ? 'errors.repeatIsSafe'
        : 'despatch.despatchCreateRetry';
    console.error('[despatch-creation]', diagnostics, error);
    if (diagnostics.source === 'javascript') {
      reportClientError(error, { source: 'despatch_creation', component: 'DespatchCreate' });
    }
    reportError({
      text: created
        ? 'despatch.despatchCreatedClientError'
        : isUnknown
          ? 'errors.resultUnknown'
          : 'despatch.despatchCreateError',
      statusCode: diagnostics.statusCode,
      requestId: diagnostics.requestId,
      diagnostics: { ...diagnostics, message: this.refusal || diagnostics.message }
    });
  }

  async #run(kind: 'draft' | 'send', work: () => Promise<void>) {
    if (this.running || this.#despatchCreated || !this.isOpen) return;
    this.running = kind;
    try {
      await work();
    } finally {
      this.running = undefined;
    }
  }
}
