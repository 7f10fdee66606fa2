import { openPdf, permittedAdditions } from '#documents/pdf/pdf-objects.ts';
import { confirmDialog } from '#core/confirm.svelte.ts';
import { translate } from '#core/language.svelte.ts';

/** What those who have signed a file leave open to others, and what the user knows of it. */
export class Signers {
  readonly #pdf: Uint8Array;
  /** A signature names the bytes that it covers in the clear. */
  readonly mayExist: boolean;
  #permitted?: Promise<number | undefined>;
  /** The user adds to the file all the same. */
  hasAgreed = false;

  constructor(pdf: Uint8Array) {
    this.#pdf = pdf;
    this.mayExist = new TextDecoder('latin1').decode(pdf).includes('/ByteRange');
  }

  exist = async () => (await this.#additions()) !== undefined;

  #additions = () =>
    (this.#permitted ??= this.mayExist
      ? openPdf(this.#pdf).then(permittedAdditions)
      : Promise.resolve(undefined));

  /** What is added to a signed document stands behind its signatures, and who reads it will be told so. */
  async allowAddition(confirmText: 'pdfEditor.addAnyway' | 'pdfEditor.changeAnyway' = 'pdfEditor.addAnyway') {
    const permitted = await this.#additions();
    if (permitted === undefined || this.hasAgreed) return true;
    this.hasAgreed = await askAboutSignatures({
      message: translate(permitted < 3 ? 'pdfEditor.lockedHint' : 'pdfEditor.addedHint'),
      confirmText: translate(confirmText)
    });
    return this.hasAgreed;
  }

  /** Answers in a form are what most signatures leave open. A file that can't be read is refused at saving. */
  async leaveFieldsOpen() {
    const permitted = await this.#additions().catch(() => undefined);
    return permitted !== 1 || this.hasAgreed;
  }

  /** The first signature may have closed the document to all others. */
  allowSignature = async () =>
    (await this.#additions()) !== 1 ||
    confirmDialog({
      title: translate('pdfEditor.signLocked'),
      message: translate('pdfEditor.lockedHint'),
      confirmText: translate('pdfEditor.signAnyway')
    });

  allowRewriting = async () =>
    !(await this.exist()) ||
    askAboutSignatures({
      message: translate('pdfEditor.endSignaturesHint'),
      confirmText: translate('pdfEditor.changeAnyway'),
      danger: true
    });
}

const askAboutSignatures = (question: Omit<Parameters<typeof confirmDialog>[0], 'title'>) =>
  confirmDialog({ title: translate('pdfEditor.endSignatures'), ...question });
