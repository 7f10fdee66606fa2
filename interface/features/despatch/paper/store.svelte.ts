import {
  addPaperDespatch,
  changePaperDespatch,
  getDespatchAdvice,
  type DespatchAdvice,
  type PaperDespatchForm
} from '#contract/despatch-advices.ts';
import type { Answer } from '#contract/endpoint.ts';
import { deliveredQuantity, findPaperFault } from '#domain/despatch.ts';
import { exact, moneyText, times, type Amount } from '#domain/money.ts';
import { coreApi } from '#core/core-api.ts';
import { isCancelled, reportFailedDeed } from '#core/failures.ts';
import { localDay } from '#core/format.ts';
import { apiClient } from '#core/http.ts';
import { FormChanges } from '#core/leave-guard.ts';
import { OwnChanges } from '#core/own-changes.ts';
import { RecordWriter, type RecordCalls } from '#core/record-writer.ts';
import { whileSaving } from '#core/savings.svelte.ts';
import { LastFailure, reportError, reportSuccess, toastStore } from '#core/toasts.svelte.ts';
import { documentPanels } from '#features/documents/index.ts';
import {
  PartnerSearch,
  rememberedBuyers,
  type KnownBuyer,
  type RegisterBuyer,
  type TypedBuyer
} from '#features/partners/index.ts';
import type { Partner } from '#contract/partners.ts';
import { openAdvice } from '../list/store.svelte.ts';
import { despatchChanges } from '../changes.svelte.ts';
import { despatchFailures } from '../failures.ts';
import { DespatchNumber } from '../next-number.svelte.ts';

type PaperItem = PaperDespatchForm['items'][number];
export type PaperLine = PaperItem & { key: number };
type Buyer = PaperDespatchForm['kupac'];

const emptyRow = () => ({
  sifra: '',
  naziv: '',
  jm: 'kom',
  kolicina_trazena: '' as string | number,
  kolicina_isporucena: '' as string | number,
  cena: '' as string | number
});

const isTyped = (value: Amount) => String(value ?? '').trim() !== '';

/** What was delivered costs; without a price there is no amount. */
export const normalizePaperLine = (line: PaperItem): PaperItem => ({
  ...line,
  iznos: isTyped(line.cena) ? moneyText(times(exact(line.cena), exact(deliveredQuantity(line)))) : ''
});

let lastKey = 0;

const noteCalls: RecordCalls<PaperDespatchForm, Answer<typeof addPaperDespatch>> = {
  create: (body) => apiClient.call(addPaperDespatch, { body }),
  update: (adviceId, body) => apiClient.call(changePaperDespatch, { params: { adviceId }, body })
};

/** A dispatch note that stays outside the exchange. Its texts are Serbian, as on the paper itself. */
export class PaperNote {
  readonly number = new DespatchNumber();
  day = $state(localDay());
  note = $state('');
  buyer = $state<Buyer>({ naziv: '' });
  buyerState = $state<'pick' | 'edit' | 'selected'>('pick');
  partners = $state.raw<Partner[]>([]);
  readonly partnerSearch = new PartnerSearch(undefined, (found) => (this.partners = found));
  lines = $state.raw<PaperLine[]>([]);
  entry = $state.raw(emptyRow());
  isSaving = $state(false);
  /** A stored note can be changed once it is read. */
  isOpen = $state(true);
  /** Of a stored note. */
  id = $state<string>();

  #isSaved = false;
  readonly #toldFault = new LastFailure();
  readonly #own = new OwnChanges<
    PaperDespatchForm,
    { id: string; version?: number; form: PaperDespatchForm }
  >({
    read: (id) => this.#read(id),
    formOf: ({ form }) => form,
    labels: {
      broj: 'despatch.number',
      datum: 'despatch.issueDate',
      kupac: 'despatch.receiver',
      napomena: 'preview.note',
      items: 'invoices.form.items'
    },
    written: () => this.toPayload(),
    fill: (form) => this.#fill(form),
    started: () => this.#typing.start()
  });
  #writer = new RecordWriter(noteCalls, undefined, this.#own);
  readonly #typing = new FormChanges(() => [this.buyer, this.note, this.lines, this.entry, this.day]);

  constructor() {
    this.#typing.start();
  }

  get holdsEdits() {
    return !this.#isSaved && this.#typing.exist();
  }

  async open(adviceId: string | undefined, signal: AbortSignal) {
    if (!adviceId) return this.number.requestNextNumber('PAPER');
    this.isOpen = false;
    const note = await this.#read(adviceId, signal);
    this.id = adviceId;
    this.#writer = new RecordWriter(noteCalls, note, this.#own);
    this.#fill(note.form);
    this.#typing.start();
    this.#own.start();
    this.isOpen = true;
  }

  async #read(adviceId: string, signal?: AbortSignal) {
    const { data } = await apiClient.call(getDespatchAdvice, { params: { adviceId }, signal });
    if (data?.status !== 'Paper' || !data.form_data) throw new Error('This is no note on paper');
    return { ...data, form: JSON.parse(data.form_data) as PaperDespatchForm };
  }

  #fill(form: PaperDespatchForm) {
    this.number.value = form.broj;
    this.day = form.datum;
    this.note = form.napomena;
    this.buyer = form.kupac;
    this.buyerState = 'selected';
    this.lines = form.items.map((line) => ({ ...line, key: (lastKey += 1) }));
  }

  select = (buyer: KnownBuyer | RegisterBuyer) => {
    if ('id' in buyer) rememberedBuyers.rememberRecentPartner(buyer);
    this.buyer = {
      naziv: buyer.firm_name,
      pib: buyer.pib,
      mb: buyer.mb,
      adresa: buyer.address,
      grad: buyer.city,
      postanski_broj: buyer.zip
    };
    this.buyerState = 'selected';
  };

  enterManually = ({ name, pib }: TypedBuyer) => {
    this.buyer = { naziv: name, pib, mb: '', adresa: '', grad: '', postanski_broj: '' };
    this.buyerState = 'edit';
  };

  changeEntry(changes: Partial<ReturnType<typeof emptyRow>>) {
    this.entry = { ...this.entry, ...changes };
  }

  addPaperLine() {
    const { naziv, jm, kolicina_trazena: ordered, kolicina_isporucena: delivered, ...rest } = this.entry;
    if (!naziv.trim()) return;
    const line = normalizePaperLine({
      ...rest,
      naziv: naziv.trim(),
      jm: jm.trim() || 'kom',
      kolicina_trazena: ordered,
      kolicina_isporucena: isTyped(delivered) ? delivered : ordered,
      iznos: ''
    });
    this.lines = [...this.lines, { ...line, key: (lastKey += 1) }];
    this.entry = emptyRow();
  }

  change({ key }: PaperLine, changes: Partial<PaperItem>) {
    this.lines = this.lines.map((line) =>
      line.key === key ? { key, ...normalizePaperLine({ ...line, ...changes }) } : line
    );
  }

  remove({ key }: PaperLine) {
    this.lines = this.lines.filter((line) => line.key !== key);
  }

  toPayload(): PaperDespatchForm {
    return {
      broj: this.number.value.trim(),
      datum: this.day,
      kupac: $state.snapshot(this.buyer),
      napomena: this.note,
      items: this.lines.map(({ key: _key, ...line }) => line)
    };
  }

  /** Answers the note, unless something is missing; that is told. */
  #check() {
    this.#toldFault.takeBack();
    this.addPaperLine();
    const payload = this.toPayload();
    const fault = findPaperFault(payload);
    if (!fault) return payload;
    this.#toldFault.keep(reportError(fault));
  }

  /** Answers whether the note is stored now. */
  async savePaperNote() {
    await this.number.arrived();
    if (this.isSaving || this.#isSaved || !this.isOpen) return false;
    const payload = this.#check();
    if (!payload) return false;
    this.isSaving = true;
    toastStore.withdraw(['despatch.paper.changeFailed', 'despatch.paper.saveFailed']);
    try {
      const { error } = await whileSaving(this.#write(payload));
      if (error) {
        this.#toldFault.keep(reportError(error));
        return false;
      }
      this.#isSaved = true;
      closePreviews();
      despatchChanges.tell();
      reportSuccess(this.id ? 'Izmene su sačuvane' : 'Papirna otpremnica je sačuvana');
      return true;
    } catch (error) {
      if (!isCancelled(error)) {
        reportFailedDeed(
          this.id ? 'despatch.paper.changeFailed' : 'despatch.paper.saveFailed',
          error,
          despatchFailures
        );
      }
      return false;
    } finally {
      this.isSaving = false;
    }
  }

  /** Two open forms are offered the same number, and the later one moves on. */
  async #write(payload: PaperDespatchForm, tries = 5): Promise<Answer<typeof addPaperDespatch>> {
    try {
      return await this.#writer.write(payload);
    } catch (error) {
      if (!this.number.heed(error) || tries === 0) throw error;
      return this.#write({ ...payload, broj: this.number.value }, tries - 1);
    }
  }

  async previewPaperNote() {
    await this.number.arrived();
    const payload = this.#check();
    if (!payload) return;
    const company = await coreApi.getCompanyData();
    openAdvice({
      id: `preview-${Date.now()}`,
      api_document_id: '',
      format: 'paper',
      status: 'Paper',
      direction: 'OUT',
      doc_kind: 'DESPATCH',
      external_id: payload.broj,
      issue_date: payload.datum,
      sender_name: company?.name ?? '',
      receiver_name: payload.kupac.naziv,
      receiver_pib: payload.kupac.pib,
      note_short: payload.napomena,
      form_data: JSON.stringify(payload)
    } satisfies DespatchAdvice);
  }
}

/** Beside the stored note they would pass for it, though it may have changed since. */
function closePreviews() {
  for (const { id, item } of documentPanels.tabs) {
    if (String(item.id).startsWith('preview-')) void documentPanels.close(id);
  }
}
