import type { adoptFieldClaim, EntityField, FieldClaim, resolveField } from '#contract/assurance-values.ts';
import type { Body } from '#contract/endpoint.ts';
import { isCancelled, statusOf } from '#core/failures.ts';
import { stableStringify } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';
import { whileSaving } from '#core/savings.svelte.ts';
import { reportError } from '#core/toasts.svelte.ts';
import { assetAssuranceClient, operationKey } from '../client.ts';
import { explainDeed, mapAssetAssuranceError } from '../failures.ts';
import { announcePortfolioChange } from '../frame/portfolios.svelte.ts';
import { formatReviewValue } from '../value-text.ts';
import { parseReviewedFieldValue, toLiteral, WrongFieldValue } from './field-value.ts';
import { countsIn, placeOfClaim, withResolution, type ReviewField } from './fields.ts';

type Entry = { text: string; currency: string; choice: string };
type Adoption = Omit<Body<typeof adoptFieldClaim>, 'operation_id'>;
type Resolution = Omit<Body<typeof resolveField>, 'operation_id'>;

type Declaration = {
  currency?: () => string | undefined;
  /** Follows a decision, with the field as it is now; answers what is said of it. */
  decided: (field: ReviewField) => Promise<string> | string;
};

/** What lies before a reviewer: one field, the values that speak for it, and what he makes of them. */
export class FieldDesk {
  field = $state.raw<ReviewField>();
  claims = $state.raw<FieldClaim[]>([]);
  /** The chosen one; none while he enters a value of his own. */
  claim = $state.raw<FieldClaim>();
  isLoading = $state(false);
  isBusy = $state(false);
  error = $state('');
  message = $state('');
  reason = $state('');
  /** A reason is wanted, and isn't there. */
  lacksReason = $state(false);
  entry = $state.raw<Entry>();
  /** Looked at last: its paper stays in sight while another value is entered. */
  #seen = $state.raw<FieldClaim>();

  readonly portfolioId: string;
  readonly #declaration: Declaration;
  #loading?: AbortController;
  /** Of a value that was asked for before it had arrived. */
  #awaitedNumber = 0;
  /** What was typed of other fields waits until the reviewer comes back to them. */
  readonly #drafts = new Map<string, { entry?: Entry; reason: string; seen?: FieldClaim }>();
  /** The same decision on the same record is one wish, however often it is sent. */
  #held?: { fingerprint: string; key: string };

  constructor(portfolioId: string, declaration: Declaration) {
    this.portfolioId = portfolioId;
    this.#declaration = declaration;
  }

  /** What the reviewer looks at: the chosen value's paper, or at first that of the one that waits. */
  readonly place = $derived.by(() => {
    const claim = this.claim ?? this.#seen;
    return claim ? placeOfClaim(claim) : this.claims.length === 0 ? this.field?.place : undefined;
  });

  /** The value as it would be confirmed; nothing while it can't be. */
  readonly outcome = $derived.by(() => {
    if (!this.field) return;
    if (!this.entry) return this.claim && { value: this.claim.normalized_value };
    const { text, currency, choice } = this.entry;
    if (!text.trim() && this.field.dataType !== 'boolean') return;
    try {
      const isNumber = ['integer', 'decimal', 'money'].includes(this.field.dataType);
      const literal = isNumber ? toLiteral(text) : text;
      return { value: parseReviewedFieldValue(this.field.dataType, literal, currency, choice) };
    } catch (error) {
      if (error instanceof WrongFieldValue) return;
      throw error;
    }
  });
  readonly outcomeText = $derived(
    this.outcome ? formatReviewValue(this.outcome.value, this.field?.dataType ?? '') : ''
  );

  #isTyped = () => Boolean(this.reason.trim() || this.entry?.text.trim() || this.entry?.choice);
  holdsDraft = () => this.#drafts.size > 0 || this.#isTyped();

  open(field: ReviewField | undefined, claimId = field?.claimId ?? '') {
    const isSame = field?.id === this.field?.id;
    if (!isSame) {
      if (this.field && this.#isTyped())
        this.#drafts.set(this.field.id, { entry: this.entry, reason: this.reason, seen: this.#seen });
      const draft = field && this.#drafts.get(field.id);
      if (field) this.#drafts.delete(field.id);
      this.claims = [];
      this.claim = undefined;
      this.#awaitedNumber = 0;
      this.message = '';
      this.entry = draft?.entry;
      this.#seen = draft?.seen;
      [this.reason, this.error, this.lacksReason] = [draft?.reason ?? '', '', false];
    }
    this.field = field;
    return field ? this.#load(claimId) : this.stop();
  }

  /** The same record again, where somebody may have added to it. What was typed stays. */
  async #load(claimId: string) {
    this.#loading?.abort();
    const { signal } = (this.#loading = new AbortController());
    const { entityId, fieldKey } = this.field!;
    this.isLoading = true;
    try {
      const { items } = await assetAssuranceClient.fieldClaims(this.portfolioId, entityId, fieldKey, {
        signal
      });
      if (signal.aborted) return;
      this.claims = items;
      const wanted = this.claim?.id ?? claimId;
      const isDecided = this.field!.state === 'verified';
      const awaited = items[this.#awaitedNumber - 1];
      this.#awaitedNumber = 0;
      if (!this.entry)
        this.claim =
          awaited ??
          items.find(({ id }) => id === wanted) ??
          // What a person has confirmed changes only by a choice, not by Enter alone.
          (isDecided ? items.find((one) => countsIn(this.field!, one)) : undefined) ??
          items.find(({ evidence }) => evidence?.content_version_id) ??
          items[0];
    } catch (error) {
      if (!signal.aborted && !isCancelled(error)) this.error = translate(mapAssetAssuranceError(error));
    } finally {
      if (!signal.aborted) this.isLoading = false;
    }
  }

  loadAgain = () => {
    this.error = '';
    if (this.field) void this.#load(this.field.claimId);
  };

  choose(claim: FieldClaim) {
    this.claim = claim;
    this.entry = undefined;
  }

  /** From 1 on, as they stand below each other. */
  chooseByNumber = (number: number) => {
    // A digit belongs to the value that is being entered.
    if (this.entry) return;
    const claim = this.claims[number - 1];
    if (claim) this.choose(claim);
    else if (this.claims.length === 0) this.#awaitedNumber = number;
  };

  /** A value that no paper tells, or none rightly. */
  enterOther() {
    this.#seen = this.claim ?? this.#seen;
    // A corrected rent is in the currency of the one that was read.
    const read = this.#seen?.normalized_value as { currency?: string } | null | undefined;
    const currency = read?.currency ?? this.#declaration.currency?.() ?? 'EUR';
    this.entry ??= { text: '', currency, choice: '' };
    this.claim = undefined;
  }

  type(change: Partial<Entry>) {
    if (this.entry) this.entry = { ...this.entry, ...change };
  }

  /** Confirms the chosen value, or the entered one. */
  confirm = () => {
    const { outcome, reason } = this;
    return this.#do(
      async (field) => {
        let { claim } = this;
        if (this.entry) {
          if (!outcome) {
            this.error = translate('assetAssurance.fieldReview.errors.dataType');
            return;
          }
          if (!this.#hasReason()) return;
          claim = await this.#enter(field, this.entry, outcome.value);
          if (this.#isOpen(field)) [this.claim, this.entry] = [claim, undefined];
        }
        if (!claim) return;
        const body: Adoption = {
          controlling_claim_id: claim.id,
          resolution_reason: reason.trim() || translate('assetAssurance.review.confirmedNote'),
          expected_version: field.version,
          expected_claim_version: claim.version
        };
        return assetAssuranceClient.adoptFieldClaim(
          this.portfolioId,
          field.entityId,
          field.fieldKey,
          body,
          this.#keyFor(field, body)
        );
      },
      ({ state, resolved }) =>
        state === 'verified' &&
        outcome !== undefined &&
        stableStringify(resolved) === stableStringify(outcome.value)
    );
  };

  /** While something is decided, the reviewer may go on and write about the next. */
  #isOpen = ({ id }: ReviewField) => this.field?.id === id;

  /** There is no such value at this place. */
  ruleOut = () =>
    this.#do(
      async (field) => {
        if (!this.#hasReason()) return;
        const body: Resolution = {
          controlling_claim_id: '',
          resolution_reason: this.reason.trim(),
          expected_version: field.version,
          state: 'not_applicable'
        };
        return assetAssuranceClient.resolveField(
          this.portfolioId,
          field.entityId,
          field.fieldKey,
          body,
          this.#keyFor(field, body)
        );
      },
      ({ state }) => state === 'not_applicable'
    );

  #hasReason() {
    this.lacksReason = !this.reason.trim();
    return !this.lacksReason;
  }

  #keyFor(field: ReviewField, body: object) {
    const fingerprint = `${field.id}:${JSON.stringify(body)}`;
    if (this.#held?.fingerprint !== fingerprint)
      this.#held = { fingerprint, key: operationKey('field-adopt') };
    return this.#held.key;
  }

  #enter(field: ReviewField, { text }: Entry, value: unknown) {
    return assetAssuranceClient.createFieldClaim(
      this.portfolioId,
      field.entityId,
      field.fieldKey,
      {
        source_kind: 'manual',
        document_record_id: '',
        import_run_id: '',
        evidence_span_id: '',
        source_system: 'manual_review',
        source_record_id: '',
        processing_run_id: '',
        raw_value: text,
        normalized_value: value,
        confidence: null,
        derivation_method: 'entered',
        provenance: { reason: this.reason },
        observed_at: new Date().toISOString()
      },
      operationKey('claim-create')
    );
  }

  /** Answers whether it was decided, also where a colleague has decided the same a moment ago. */
  async #do(
    work: (field: ReviewField) => Promise<EntityField | undefined>,
    isFulfilled: (field: ReviewField) => boolean
  ) {
    const { field } = this;
    if (!field || this.isBusy) return false;
    this.isBusy = true;
    [this.error, this.message] = ['', ''];
    try {
      const decided = await whileSaving(work(field));
      if (!decided) return false;
      await this.#finish(withResolution(field, decided));
      return true;
    } catch (error) {
      const current = statusOf(error) === 409 ? await this.#follow(field) : undefined;
      if (current && isFulfilled(current)) {
        await this.#finish(current);
        return true;
      }
      // Loading clears what was said before, so it is said last.
      const reason = current ? newsOf(current) : explainDeed(error);
      if (this.#isOpen(field)) this.error = reason;
      else reportError({ text: field.label, details: reason });
      return false;
    } finally {
      this.isBusy = false;
    }
  }

  async #finish(field: ReviewField) {
    this.#held = undefined;
    if (this.#isOpen(field)) [this.reason, this.entry] = ['', undefined];
    else this.#drafts.delete(field.id);
    announcePortfolioChange(this.portfolioId);
    this.message = await this.#declaration.decided(field);
  }

  /** Somebody else was faster: what he has decided is loaded, and what was typed here stays. */
  async #follow(field: ReviewField) {
    try {
      const { items } = await assetAssuranceClient.entityFields(this.portfolioId, field.entityId);
      const current = items.find(({ definition }) => definition.field_key === field.fieldKey);
      if (!current) return;
      const latest = withResolution(field, current);
      if (this.#isOpen(field)) {
        this.field = latest;
        await this.#load(field.claimId);
      }
      return latest;
    } catch {
      // The refusal itself is said then.
    }
  }

  stop() {
    this.#loading?.abort();
  }
}

function newsOf({ state, value, dataType }: ReviewField) {
  const text = formatReviewValue(value, dataType);
  return state === 'verified' && text
    ? translate('assetAssurance.fieldReview.decidedMeanwhile', { values: { value: text } })
    : translate('assetAssurance.fieldReview.changedMeanwhile');
}
