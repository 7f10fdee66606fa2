/*
 * Lists the stored acts and leads a new one from the form through the PDF preview to signing and
 * saving. The form values are trimmed in one place, and the number check, the PDF and the request
 * all use that result. A preview begins a new operation and forgets the earlier signature, while a
 * repeated signAndSave on the same preview keeps both. Saving ends with an emptied form and a
 * reloaded list.
 */
import {
  checkActNumber,
  createInternalAct,
  listInternalActs,
  type InternalAct
} from '#contract/internal-acts.ts';
import type { SigningCertificate } from '#contract/signer.ts';
import { coreApi } from '#core/core-api.ts';
import { failureReason, reportFailedDeed } from '#core/failures.ts';
import { formatDate, localDay } from '#core/format.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { Operation } from '#core/operation.ts';
import { pdfBuilder } from '#core/pdf-builder.ts';
import { whileSaving } from '#core/savings.svelte.ts';
import { signingFailures } from '#core/signing-failures.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { internalActSignature } from '#pdf-templates/internal-act.ts';
import { readPersistedKey } from '#platform/persisted-keys.ts';
import { signPdf } from '#features/documents/index.ts';

export type ShownAct = InternalAct & { valid_until_display: string; created_at_display: string };
export type Phase = 'generating' | 'signing' | 'saving';

/**
 * Error codes with the texts shown for them; the act's own are added to those of signing.
 */
const failures = {
  ...signingFailures,
  ACT_NUMBER_TAKEN: 'internalAct.actNumberExists',
  NOT_SIGNED: 'internalAct.notSigned'
} as const;

/**
 * In milliseconds.
 */
const typingPause = 400;
/**
 * Copied wherever it is used, since the form is edited in place.
 */
const emptyForm = { personName: '', personPosition: '', actNumber: '' };

/** The acts by which the company says with whose certificate its archive is signed. */
export class InternalActs {
  acts = $state.raw<ShownAct[]>([]);
  /**
   * True before load is first called, and load only clears it, so the reload after saving doesn't
   * bring the loading state back.
   */
  isLoading = $state(true);

  form = $state({ ...emptyForm });
  certificate = $state.raw<SigningCertificate>();
  company = $state.raw<Awaited<ReturnType<typeof coreApi.getCompanyData>>>();
  isLoadingCompany = $state(false);
  step = $state<'form' | 'preview'>('form');

  isCheckingNumber = $state(false);
  numberFault = $state<string>();
  /**
   * Grows with each checkNumber. An answer counts only if the number it was asked under is still
   * the latest.
   */
  #numberChanges = 0;
  #pause: ReturnType<typeof setTimeout> | undefined;

  preview = $state.raw<Blob>();
  hasPreviewFailed = $state(false);
  isGenerating = $state(false);
  /**
   * Undefined while nothing is being signed or saved; signAndSave also uses it to refuse a second
   * start.
   */
  phase = $state<Phase>();
  /** Why the act wasn't saved. */
  fault = $state<string>();
  #operation = new Operation<Blob>();
  /**
   * Kept after a failed save, so that trying again doesn't ask for another signature.
   */
  #signed?: Blob;

  readonly #written = $derived({
    personName: this.form.personName.trim(),
    personPosition: this.form.personPosition.trim(),
    actNumber: this.form.actNumber.trim()
  });
  /**
   * A certificate may be used through its last day. One without an end date gives an empty string,
   * which sorts before any day and so fails. A number check still running doesn't hold the form
   * back.
   */
  readonly isComplete = $derived(
    Object.values(this.#written).every(Boolean) &&
      this.certificate !== undefined &&
      expiryDateOf(this.certificate) >= localDay() &&
      Boolean(this.company) &&
      !this.numberFault
  );
  /**
   * Counts typed text alone: blanks, the certificate and the company don't make the form changed.
   */
  isChanged = () => Object.values(this.#written).some(Boolean);

  load = async (signal?: AbortSignal) => {
    try {
      const acts = await apiClient.call(listInternalActs, { signal });
      this.acts = (acts ?? []).map(describe);
    } finally {
      // An aborted load leaves the flag alone.
      if (!signal?.aborted) this.isLoading = false;
    }
  };

  loadCompany = async () => {
    this.isLoadingCompany = true;
    this.company = await coreApi.getCompanyData();
    this.isLoadingCompany = false;
  };

  /** Whether the number is free is asked once the typing pauses; only the last answer counts. */
  checkNumber = () => {
    clearTimeout(this.#pause);
    // Counted before the test for an empty number, so that clearing the field also makes an answer
    // under way worthless.
    const change = (this.#numberChanges += 1);
    this.numberFault = undefined;
    // A check for the former text may have left this on, and its own finally no longer clears it
    // once the count has moved.
    this.isCheckingNumber = false;
    const number = this.#written.actNumber;
    if (!number) return;
    this.isCheckingNumber = true;
    this.#pause = setTimeout(() => void this.#askForNumber(number, change), typingPause);
  };

  async #askForNumber(number: string, change: number) {
    try {
      const body = { company_id: readPersistedKey('company_id') ?? '', act_number: number };
      const { exists } = await apiClient.call(checkActNumber, { body });
      if (exists && change === this.#numberChanges) {
        this.numberFault = translate('internalAct.actNumberExists');
      }
    } catch (error) {
      // The service checks the number again when the act is saved.
      console.warn('[internal acts]', error);
    } finally {
      if (change === this.#numberChanges) this.isCheckingNumber = false;
    }
  }

  showPreview = async () => {
    if (!this.isComplete || this.isGenerating) return;
    this.step = 'preview';
    this.fault = undefined;
    // The new PDF is another file, so neither the former operation nor the former signature may be
    // reused for it.
    this.#operation = new Operation();
    this.#signed = undefined;
    await this.#generate();
  };

  /**
   * The text stays as typed; the next showPreview builds the PDF anew.
   */
  back = () => {
    this.step = 'form';
  };

  /**
   * Doesn't throw when building fails: it sets hasPreviewFailed and leaves preview undefined,
   * which is what callers have to look at.
   */
  async #generate() {
    const { certificate, company } = this;
    if (!certificate || !company) return;
    this.isGenerating = true;
    this.hasPreviewFailed = false;
    // Cleared first, so that a failure can't leave an older PDF there to be signed.
    this.preview = undefined;
    try {
      const pdf = await pdfBuilder.generateInternalAct({
        company,
        certificate: { CN: certificate.CN, SerialNumber: certificate.SerialNumber },
        ...this.#written,
        expiryDate: expiryDateOf(certificate)
      });
      this.preview = new Blob([pdf], { type: 'application/pdf' });
    } catch (error) {
      console.error('PDF generation error:', error);
      this.hasPreviewFailed = true;
    } finally {
      this.isGenerating = false;
    }
  }

  /** Signs what the user has seen, and nothing else. */
  signAndSave = async () => {
    const { certificate } = this;
    // Refuses a second click while one run is going on, and a start while the preview is still
    // being built.
    if (this.phase || this.isGenerating || !certificate) return;
    this.fault = undefined;
    try {
      this.phase = 'generating';
      // After a failed preview this is one more attempt. If it fails too, the method ends without
      // a fault text, as hasPreviewFailed already tells of it.
      if (!this.preview) await this.#generate();
      if (!this.preview) return;
      await whileSaving(this.#signAndSend(this.preview, certificate));
    } catch (error) {
      console.error('[internal acts]', error);
      this.fault = failureReason(error, failures);
      return;
    } finally {
      // Runs on the early returns as well, or the guard at the top would block every later
      // attempt.
      this.phase = undefined;
    }
    // Reached only once the act is stored. A list that then can't be loaded is reported as just
    // that, not as a failed save.
    reportSuccess('internalAct.saved');
    this.#reset();
    await this.load().catch((error: unknown) => reportFailedDeed('errors.loadingInternalActs', error));
  };

  async #signAndSend(preview: Blob, certificate: SigningCertificate) {
    this.phase = 'signing';
    // After a lost answer the same signed file goes again, and the service knows it.
    const signed = (this.#signed ??= await sign(preview, certificate));
    this.phase = 'saving';
    await this.#operation.send(signed, (file, operationId) => this.#save(file, certificate, operationId));
  }

  #save(signed: Blob, { SerialNumber }: SigningCertificate, operationId: string) {
    const { actNumber, personName, personPosition } = this.#written;
    return apiClient.call(createInternalAct, {
      params: { companyId: readPersistedKey('company_id') ?? '' },
      body: {
        act_number: actNumber,
        person_name: personName,
        person_position: personPosition,
        serial_number: SerialNumber,
        operation_id: operationId
      },
      files: { file: new File([signed], 'interni-akt.pdf', { type: 'application/pdf' }) }
    });
  }

  /**
   * The certificate and the company stay for the next act; the operation is renewed by
   * showPreview.
   */
  #reset() {
    this.form = { ...emptyForm };
    this.preview = undefined;
    this.#signed = undefined;
    this.step = 'form';
  }
}

async function sign(pdf: Blob, certificate: SigningCertificate) {
  const { page, x, y, width, height } = internalActSignature;
  const place = { page, x, y, width, height };
  return new Blob([await signPdf(await pdf.arrayBuffer(), { certificate, place })], {
    type: 'application/pdf'
  });
}

/**
 * Cuts the text at the "T" without converting time zones: "2027-03-01T10:00:00+01:00" gives
 * "2027-03-01". A missing date gives an empty string, though the type doesn't foresee one.
 */
export const expiryDateOf = ({ ValidTo }: Pick<SigningCertificate, 'ValidTo'>) =>
  (ValidTo as string | undefined)?.split('T')[0] ?? '';

/**
 * An act still counts as valid on the day of valid_until and is marked as expired from the next
 * day on.
 */
function describe(act: InternalAct): ShownAct {
  const until = formatDate(act.valid_until);
  const isExpired = act.valid_until < localDay();
  return {
    ...act,
    valid_until_display: isExpired ? `${until} (${translate('internalAct.expired')})` : until,
    created_at_display: formatDate(act.created_at)
  };
}
