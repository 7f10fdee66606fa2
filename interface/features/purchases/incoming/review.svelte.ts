/*
 * Holds the draft of one incoming invoice while it is corrected, and brings it into the books. The
 * draft is a deep copy of the candidate's invoice; totals, doubts and the marked place are derived
 * from it and follow every edit. Saving sends the draft with the candidate's version and takes the
 * answer as the new base. Importing checks for faults, asks when the sum differs, saves, and then
 * imports exactly the version that the saving gave back.
 */
import {
  readFields,
  type FieldReading,
  type IncomingInvoiceCandidate,
  type IncomingInvoiceDraft,
  type IncomingItem,
  type ReadField
} from '#contract/incoming-invoices.ts';
import { currentRegion } from '#core/addresses.ts';
import { confirmDialog } from '#core/confirm.svelte.ts';
import { codeOf, failureText } from '#core/failures.ts';
import { stableStringify } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';
import {
  findReviewFaults,
  recomputeCandidateLine,
  totalsOfReviewed,
  type ReviewFault
} from '#domain/incoming-invoices.ts';
import { isContradictory } from '#domain/invoice-lines.ts';
import { moneyText, sumOf } from '#domain/money.ts';
import { moneyIn } from './currencies.ts';
import { incomingImportApi, normaliseIncomingDraft } from './import-api.ts';
import type { Notice } from './queue.svelte.ts';

/**
 * A confidence of exactly 0.75 is no longer doubtful.
 */
export const lowConfidence = 0.75;
const contradictsTotal = 'amount_to_pay_contradicts_total';
const importFailures = { ALREADY_THERE: 'purchases.alreadyThere' } as const;

/** Fields without which there is no invoice. */
const needed = ['client_firm_name', 'invoice_number', 'invoice_date', 'currency'] as const;
type Imported = { invoiceId: string; candidate: IncomingInvoiceCandidate };
/**
 * A second reading in other makes a field doubtful however high the confidence. No reading at all
 * is neither doubtful nor, below, sure.
 */
const isDoubtful = (reading: FieldReading | null | undefined) =>
  Boolean(reading && (reading.confidence < lowConfidence || reading.other));
const isSure = (reading: FieldReading | undefined) => Boolean(reading) && !isDoubtful(reading);
const looked = (reading: FieldReading): FieldReading => ({ ...reading, confidence: 1, other: '' });

/** One document's invoice while somebody compares it with the document. */
export class CandidateReview {
  /**
   * The stored state that the draft is based on; its id and version go with the next saving.
   */
  candidate: IncomingInvoiceCandidate;
  draft = $state() as IncomingInvoiceDraft;
  faults = $state.raw<Record<string, ReviewFault>>({});
  notice = $state.raw<Notice>();
  isSaving = $state(false);
  isImporting = $state(false);
  /** The field or line that is looked at; its place is marked in the document. */
  focused = $state('');
  /**
   * The stored invoice as text, to be compared with the draft. It must change together with
   * candidate, or isUnsaved would judge by the wrong base.
   */
  #saved = $state('');

  readonly isUnsaved = $derived(stableStringify(this.draft) !== this.#saved);
  readonly totals = $derived(totalsOfReviewed(this.draft));
  /** The document itself asks for another sum. */
  readonly isSumOff = $derived(
    this.draft.total_read !== '' && moneyText(this.totals.total_to_pay) !== this.draft.total_read
  );
  readonly isPayableDoubtful = $derived(this.draft.warnings.includes(contradictsTotal));
  /** Of a document whose own amount to pay was in doubt: it can be typed. */
  hasOwnPayable = $state(false);
  /** Only a total that was surely read proves anything, and none whose document asks for another amount to pay. */
  readonly isSumProven = $derived(
    !this.isSumOff &&
      !this.isPayableDoubtful &&
      isSure(this.draft.total_read ? this.draft.readings.total_read : undefined)
  );
  /**
   * The hint to look at the category goes away once there is one; a doubtful one still counts
   * among the doubts.
   */
  readonly warnings = $derived(
    this.draft.warnings.filter(
      (code) => code !== 'expense_category_needs_review' || !this.draft.expense_category
    )
  );
  /**
   * Names what needs a look: field names, 'items.2' for the third line, and 'payable'. A line is
   * named in the same form that focused is read in.
   */
  readonly doubts = $derived([
    ...readFields.filter((field) => this.isInDoubt(field)),
    ...(this.draft.expense_category && this.draft.expense_category_confidence < lowConfidence
      ? ['expense_category']
      : []),
    ...this.draft.items.flatMap(({ reading }, index) => (isDoubtful(reading) ? [`items.${index}`] : [])),
    ...(this.isPayableDoubtful ? ['payable'] : [])
  ]);
  readonly place = $derived.by(() => {
    // 'items.2' gives the reading of the third line, and a plain field name has no index. A name
    // that fits nothing ends as undefined, and no place is marked.
    const [field, index] = this.focused.split('.');
    const reading =
      field === 'items' ? this.draft.items[Number(index)]?.reading : this.draft.readings[field as ReadField];
    return reading?.place ?? undefined;
  });

  constructor(candidate: IncomingInvoiceCandidate) {
    this.candidate = candidate;
    this.#take(candidate);
  }

  get isBusy() {
    return this.isSaving || this.isImporting;
  }

  /**
   * A needed field that is empty is in doubt even if nothing was read for it. The total read is
   * left out, as isSumOff and isSumProven deal with it.
   */
  isInDoubt(field: ReadField) {
    if (field === 'total_read') return false;
    const isMissing = needed.some((name) => name === field) && !this.draft[field].trim();
    return isMissing || isDoubtful(this.draft.readings[field]);
  }

  /** What somebody has typed or looked at is certain. */
  change<Field extends ReadField>(field: Field, value: IncomingInvoiceDraft[Field]) {
    this.draft[field] = value;
    this.confirm(field);
  }

  confirm(field: ReadField) {
    const reading = this.draft.readings[field];
    if (reading) this.draft.readings[field] = looked(reading);
  }

  /**
   * A choice by hand counts as certain. Taking the category away clears its confidence and source
   * too, which is also how the service is sent it.
   */
  chooseCategory(category: IncomingInvoiceDraft['expense_category']) {
    this.draft.expense_category = category;
    this.draft.expense_category_confidence = category ? 1 : 0;
    this.draft.expense_category_source = category ? 'user' : '';
  }

  /**
   * The amounts are worked out again from the merged line, so 3 pieces at 50 give 150. The line's
   * reading then counts as looked at; a line added by hand has none.
   */
  changeItem(index: number, changes: Partial<IncomingItem>) {
    const item = this.draft.items[index];
    if (!item) return;
    const changed = recomputeCandidateLine({ ...item, ...changes });
    this.draft.items[index] = { ...changed, reading: item.reading && looked(item.reading) };
  }

  addItem() {
    // A new line most likely shares the first line's tax. In an empty list it starts with '0' and
    // 'Z'.
    const [usual] = this.draft.items;
    const rates = { tax: usual?.tax ?? '0', tax_category: usual?.tax_category ?? 'Z' };
    this.draft.items.push({
      name: '',
      quantity: 1,
      jm: '',
      jm_price: '',
      discount: 0,
      ...rates,
      total: 0,
      pdv: 0
    });
  }

  changePayable(payable: number) {
    const { stated } = this.draft;
    // What shows is the stated amount plus what changed in the lines, so the stated amount moves
    // by the difference. With 10 stated and 60 shown, typing 150 stores 10 + 150 − 60 = 100, and
    // 150 shows.
    if (stated) stated.payable = sumOf([stated.payable, payable, -this.totals.payable]);
    this.confirmPayable();
  }

  confirmPayable() {
    this.draft.warnings = this.draft.warnings.filter((code) => code !== contradictsTotal);
  }

  removeItem(index: number) {
    this.draft.items.splice(index, 1);
  }

  /** Answers the saved candidate; nothing where it couldn't be saved, and then the notice says why. */
  async save(): Promise<IncomingInvoiceCandidate | undefined> {
    if (!this.#isComplete()) return;
    this.isSaving = true;
    this.notice = undefined;
    const { id, version } = this.candidate;
    try {
      // The snapshot turns the reactive draft into a plain object before it is sent.
      const saved = await incomingImportApi.saveIncomingCandidate(id, version, $state.snapshot(this.draft));
      this.#take(saved);
      return saved;
    } catch (error) {
      const code = codeOf(error);
      // Perhaps by this user, when the answer got lost: importing tells.
      if (code === 'CANDIDATE_IMPORTED') return { ...this.candidate, status: 'imported' };
      // Awaited so that isSaving stays true until the stored version has been fetched and
      // compared.
      if (code === 'VERSION_CONFLICT') return await this.#meetOthers();
      this.notice = { text: failureText(error), tone: 'red' };
    } finally {
      this.isSaving = false;
    }
  }

  #isComplete() {
    // Faults are replaced as a whole, so those that were put right disappear at the next try.
    this.faults = findReviewFaults(this.draft, currentRegion());
    const isComplete = Object.keys(this.faults).length === 0;
    if (!isComplete) this.notice = { text: translate('invoices.incomingImport.fixFields'), tone: 'red' };
    return isComplete;
  }

  /** An invoice in the books can't be taken back to be reviewed again. */
  #askAboutSum() {
    const { total_read: read, currency } = this.draft;
    const values = { sum: moneyIn(this.totals.total_to_pay, currency), read: moneyIn(read, currency) };
    return confirmDialog({
      title: translate('purchases.sumQuestion'),
      message: translate('purchases.sumDiffers', { values }),
      confirmText: translate('purchases.importAnyway'),
      cancelText: translate('purchases.checkItems')
    });
  }

  /** What was typed stays; the next saving replaces the others' version knowingly. */
  async #meetOthers() {
    // If the fetching fails too, the old version stays the base, and the next saving meets the
    // conflict again.
    try {
      const stored = await incomingImportApi.getIncomingCandidate(this.candidate.id);
      // The first try had arrived, and only its answer got lost.
      if (this.isAsReviewed(stored)) {
        this.#take(stored);
        return stored;
      }
      this.notice = { text: translate('invoices.incomingImport.versionConflict'), tone: 'red' };
      // Just the base moves on to the stored version; the draft is left alone. Nothing is
      // returned, so an import that was under way stops here.
      this.candidate = stored;
      this.#saved = stableStringify(this.candidate.invoice);
    } catch (error) {
      this.notice = { text: failureText(error), tone: 'red' };
    }
  }

  async import(): Promise<Imported | undefined> {
    if (this.isBusy || !this.#isComplete()) return;
    // Asked before anything is sent, so declining leaves the service untouched.
    if (this.isSumOff && !(await this.#askAboutSum())) return;
    const saved = await this.save();
    if (!saved) return;
    this.isImporting = true;
    try {
      // The version comes from the saving just made, as the one from before it would be outdated.
      const { invoice_id: invoiceId, candidate } = await incomingImportApi.importIncomingCandidate(
        saved.id,
        saved.version
      );
      return { invoiceId, candidate };
    } catch (error) {
      // An invoice that is in the books already gets a text of its own; other failures keep their
      // general one.
      this.notice = { text: failureText(error, importFailures), tone: 'red' };
    } finally {
      this.isImporting = false;
    }
  }

  /** Whether the invoice in the books is the one that was reviewed here, and not a colleague's. */
  isAsReviewed = ({ invoice }: IncomingInvoiceCandidate) =>
    stableStringify(invoice) === stableStringify(normaliseIncomingDraft($state.snapshot(this.draft)));

  /**
   * Makes a candidate the new base, both at the start and after a saving. The draft has to be set
   * before hasOwnPayable, which is worked out from its warnings and stated amounts.
   */
  #take(candidate: IncomingInvoiceCandidate) {
    this.candidate = candidate;
    // A deep copy, so that typing never changes the candidate's own invoice.
    this.draft = structuredClone(candidate.invoice!);
    const { stated, currency } = this.draft;
    // Kept as a state of its own: confirming the amount removes the warning, but the field must
    // stay open for typing.
    this.hasOwnPayable = this.isPayableDoubtful || Boolean(stated && isContradictory(stated, currency));
    this.#saved = stableStringify(candidate.invoice);
  }
}
