/*
 * Holds the state of one document while it is brought into the archive: its draft, what was read
 * from its file, and where its paper goes. A chosen or signed file passes through #takeFile, which
 * clears what was known of the former one and starts the reading and the signature check. Both
 * finish in their own time and compare a counter or the file itself after waiting, so late results
 * are dropped. A reading ends with a quiet request for a type if none is chosen. Both ways of
 * archiving end in #submit, which lets one sending run at a time.
 */
import { quickArchiveFile, suggestDocumentType, type TypeSuggestion } from '#contract/archive.ts';
import type { DocumentType } from '#contract/company.ts';
import type { PdfCertificateEntry } from '#contract/signer.ts';
import type { ExtractionResult } from '#documents/extraction/extract.ts';
import { choiceOf } from '#domain/retention.ts';
import {
  archiveDocument,
  newDraft,
  noStorage,
  rememberStorage,
  titleOf,
  usualStorage,
  type ArchiveDocumentDraft,
  type StorageChoice
} from '#core/archiving.ts';
import { coreApi } from '#core/core-api.ts';
import { reportFailedDeed, reportFailure, type PlainMessageKey } from '#core/failures.ts';
import { localDay, stableStringify } from '#core/format.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { FormChanges } from '#core/leave-guard.ts';
import { whileSaving } from '#core/savings.svelte.ts';
import { findDigitalFault } from '#core/signatures.ts';
import { reportError, reportSuccess } from '#core/toasts.svelte.ts';
import { documentPanels, inspectPdfSignatures, mayBeSigned } from '#features/documents/index.ts';
import { PlatformCapability, platformProvider } from '#platform/provider.ts';
import { Storages } from '../storages/store.svelte.ts';
import { certificateEnd, isPdf } from './chosen-file.ts';
import { TypeTree, type TypeMap } from './type-tree.svelte.ts';

export type ExtractionStatus = 'idle' | 'extracting' | 'ready' | 'needs_ocr' | 'error';

/**
 * The text sent along with a request for a type is cut to this many characters.
 */
const longestText = 20_000;

/** One document on its way into the archive, from its file to the place where it is kept. */
export class ArchiveWizard {
  step = $state<1 | 2 | 3>(1);
  draft = $state(newDraft());
  storage = $state.raw<StorageChoice>(noStorage);
  /** Chosen without asking. */
  usual = $state.raw<StorageChoice>();
  /** The file itself is what is kept, and not the paper. */
  digital = $state(true);
  /**
   * Lets step 1 pass without a file; chooseFile takes it back.
   */
  physicalWithoutFile = $state(false);
  /** Why this file can't be kept without its paper. */
  digitalFault = $state('');

  extraction = $state.raw<ExtractionResult>();
  extractionStatus = $state<ExtractionStatus>('idle');
  signatures = $state.raw<PdfCertificateEntry[]>([]);
  /** The date was read in the document, and nobody has changed it yet. */
  isDateRead = $state(false);
  suggestion = $state.raw<TypeSuggestion>();
  analyzing = $state(false);
  submitting = $state(false);

  readonly tree: TypeTree;
  readonly storages = new Storages();
  /**
   * Undefined while the draft's type isn't in the tree, which #findFault reports as an invalid
   * type.
   */
  readonly type = $derived.by(() => this.tree.find(this.draft.type));
  readonly place = $derived(this.storages.locations?.find(({ id }) => id === this.storage.location));
  readonly canSign = $derived(
    this.draft.file !== null &&
      isPdf(this.draft.file) &&
      platformProvider.supports(PlatformCapability.NATIVE_SIGNING)
  );
  /**
   * A name of blanks doesn't pass step 2. Step 3 is done at once for a digital document, since
   * only paper needs a storage.
   */
  readonly isStepDone = $derived.by(() => {
    const { name, type, date, file } = this.draft;
    if (this.step === 1) return file !== null || this.physicalWithoutFile;
    if (this.step === 2) return Boolean(name.trim() && type && date);
    return this.digital || Boolean(this.storage.storage);
  });

  /**
   * The number of the latest reading; one that finds a higher number here after waiting writes
   * nothing.
   */
  #extractions = 0;
  /**
   * Raised by a request for a type and also by a change of file, so an answer that belongs to
   * either earlier state is ignored.
   */
  #suggestions = 0;
  /**
   * The content last sent, and the key it went with.
   */
  #sent = { text: '', operationId: '' };
  /**
   * Only these four fields count as changes; the file, its signature and the storage don't.
   */
  readonly #changes = new FormChanges(() => {
    const { name, type, date, duration } = this.draft;
    return { name, type, date, duration };
  });

  constructor(documentTypes: () => TypeMap) {
    this.tree = new TypeTree(documentTypes);
    this.#changes.start();
  }

  isChanged = () => this.#changes.exist();
  /**
   * While a document is being sent the answer is no, and the guard isn't even asked.
   */
  mayClose = () => !this.submitting && this.#changes.mayBeLost();

  /** Begins anew with another file. */
  chooseFile(file: File) {
    // Refused before anything of the former file is touched.
    if (file.size === 0) return reportError('contextMenu.reasons.empty');
    const { name, file: former } = this.draft;
    // A name was typed by hand if it isn't blank and differs from the former file's title. After
    // "Nalog 3.txt" the name "Nalog 3" gives way to the next title, but "Put u Niš" stays. The
    // former file has to be read before #takeFile replaces it.
    const isOwnName = name.trim() !== '' && name !== (former && titleOf(former));
    this.draft.name = isOwnName ? name : titleOf(file);
    this.physicalWithoutFile = false;
    this.digital = true;
    this.#takeFile(file);
    // Comes after the name is set, so that a title taken from the file isn't itself counted as a
    // change.
    this.#changes.start();
  }

  goWithoutFile() {
    this.#takeFile(null);
    this.physicalWithoutFile = true;
    this.digital = false;
    this.step = 2;
  }

  /** What was known of the former file's signature says nothing about this one. */
  #takeFile(file: File | null, signature: Partial<ArchiveDocumentDraft> = {}) {
    // The signature fields are emptied first and the given ones laid over them; only takeSigned
    // gives any.
    Object.assign(this.draft, { file, signed: false, certificate: '', valid_until: '', ...signature });
    this.suggestion = undefined;
    // One that is still on its way was asked for about the former file.
    this.#suggestions += 1;
    this.analyzing = false;
    this.signatures = [];
    this.digitalFault = '';
    // Neither of the two is awaited, and each deals with its own failures.
    void this.#extract(file);
    if (file && isPdf(file)) void this.#checkSignatures(file);
  }

  async #extract(file: File | null) {
    // Counted even without a file, so that goWithoutFile also puts an end to a reading under way.
    const extraction = ++this.#extractions;
    this.extraction = undefined;
    this.extractionStatus = file ? 'extracting' : 'idle';
    if (!file) return;
    try {
      // Loaded when a file is first read; a failed load ends in the same catch as a failed
      // reading.
      const { extract } = await import('../extraction/extract.ts');
      const result = await extract(file);
      if (extraction !== this.#extractions) return;
      this.extraction = result;
      // An error outweighs needsOCR, and either makes suggest send the file itself.
      this.extractionStatus = result.error ? 'error' : result.needsOCR ? 'needs_ocr' : 'ready';
      this.#takeDate(result);
    } catch (error) {
      if (extraction !== this.#extractions) return;
      console.error('[ArchiveModal] extraction error:', error);
      this.extractionStatus = 'error';
    }
    // Reached after a failed reading too, since the service can still judge by the file. A type
    // already chosen isn't questioned.
    if (!this.draft.type) void this.suggest({ quietly: true });
  }

  /** The first date of a document is nearly always its own. */
  #takeDate({ text = '', candidates }: ExtractionResult) {
    const today = localDay();
    // A date that differs from today and wasn't read in a document stays as it is.
    if (this.draft.date !== today && !this.isDateRead) return;
    // Asked before the date is set, since setting it would be a change too.
    const isUntouched = !this.#changes.exist();
    // ISO days compare rightly as text, and "1950-01-01" is greater than "1950", so the range runs
    // from 1950 through today. In "Beograd, 12.03.2020. Rok: 01.02.2020" the dates stand at 9 and
    // 26, so 2020-03-12 is taken, whatever the order of the candidates.
    const [first] = (candidates.date ?? [])
      .filter(({ value: { iso } }) => iso > '1950' && iso <= today)
      .sort((one, other) => text.indexOf(one.value.raw) - text.indexOf(other.value.raw));
    this.isDateRead = first !== undefined;
    // Without a usable date it goes back to today, so that a date read in the former file doesn't
    // linger.
    this.draft.date = first?.value.iso ?? today;
    // A date filled in by the page is no change of the user's. If something was typed during the
    // reading, the old starting point stays and isChanged remains true.
    if (isUntouched) this.#changes.start();
  }

  /** Who signed it; and without its paper only such a file is kept whose certificate the company has registered. */
  async #checkSignatures(file: File) {
    try {
      if (!(await mayBeSigned(file))) return;
      const { certificates } = await inspectPdfSignatures(new Uint8Array(await file.arrayBuffer()));
      // The file itself serves as the mark here: signatures of a replaced one are dropped.
      if (this.draft.file !== file) return;
      this.signatures = certificates;
      const fault = certificates.length > 0 ? await findDigitalFault(file) : '';
      // Asked again, because findDigitalFault was another wait in which the file could change.
      if (this.draft.file !== file || !fault) return;
      this.digitalFault = fault;
      // Turns the document to paper, so a storage is now required.
      this.digital = false;
    } catch (error) {
      // A failed check doesn't hinder archiving; digital stays as it was.
      console.warn('The signatures of a file could not be checked', error);
    }
  }

  /** The document lies above the wizard until it is signed or closed. */
  sign() {
    const { file } = this.draft;
    if (!file) return;
    documentPanels.open({ name: file.name }, 'document', {
      isNewDocument: true,
      newDocumentFile: file,
      allowSigning: true,
      canShare: false,
      onDocumentSigned: async (signed) => {
        // Noted before the wait, as another panel may be the active one afterwards.
        const panelId = documentPanels.active?.id;
        await this.takeSigned(signed as File);
        // The editor has to hear first that the document is stored.
        if (panelId) setTimeout(() => void documentPanels.close(panelId));
      }
    });
  }

  async takeSigned(file: File) {
    // The checks below take a path and not bytes, so the file is saved first.
    const path = await coreApi.saveFile(await file.arrayBuffer());
    const { valid, status } = await coreApi.isSignatureValid(path);
    // The draft keeps the file it had before signing.
    if (!valid) return reportError(translate('creation.signatureInvalid', { values: { status } }));
    const certificates = await coreApi.listPdfCertficates(path);
    // The last certificate listed is the one recorded; with none, number and end are both empty.
    const last = Array.isArray(certificates) ? certificates.at(-1) : undefined;
    // The signed file is read and checked anew like any other, while the name and the step stay.
    this.#takeFile(file, {
      signed: true,
      certificate: last?.SerialNumber ?? '',
      valid_until: certificateEnd(last?.ValidTo ?? '')
    });
    reportSuccess('creation.documentSignedSuccess');
  }

  /**
   * Type and duration are set together, or the period of the former type would remain.
   */
  chooseType({ id, rok_cuvanja_tip: kind, save_duration: months }: DocumentType) {
    this.draft.type = id;
    this.draft.duration = choiceOf({ kind, months });
  }

  /**
   * A sure suggestion goes before a possible one. If the tree doesn't have the suggested type,
   * there is nothing to apply.
   */
  readonly suggestedType = $derived.by(() => {
    const suggested = this.suggestion?.sure ?? this.suggestion?.maybe;
    return suggested && this.tree.find(suggested.type_id);
  });

  applySuggestion() {
    if (this.suggestedType) this.chooseType(this.suggestedType);
  }

  /** By the text that the page has read. What it couldn't read goes to the service whole. */
  async suggest({ quietly = false } = {}) {
    const { name, file } = this.draft;
    const text = this.extraction?.text?.slice(0, longestText);
    const isUnread = this.extractionStatus === 'needs_ocr' || this.extractionStatus === 'error';
    // Numbered before the wait, so that a later request or another file makes this answer stale.
    const asked = ++this.#suggestions;
    this.analyzing = true;
    try {
      const suggestion = await apiClient.call(suggestDocumentType, {
        body: { name: name.slice(0, 255), text },
        files: file && isUnread ? { file } : {},
        skipErrorReportPrompt: true
      });
      if (asked !== this.#suggestions) return;
      this.suggestion = suggestion;
      if (!quietly && !suggestion.sure && !suggestion.maybe) reportError('creation.noSuggestion');
    } catch (error) {
      if (quietly) console.warn('No type could be suggested', error);
      else if (asked === this.#suggestions) reportFailure(error);
    } finally {
      // A newer request owns the flag by now; clearing it here would hide that it is still
      // running.
      if (asked === this.#suggestions) this.analyzing = false;
    }
  }

  async loadPlaces(signal?: AbortSignal) {
    await this.storages.load(signal);
    this.usual = usualStorage(this.storages.locations ?? []);
    // Fills an empty choice only; a storage already chosen survives loading again.
    if (!this.storage.storage) this.storage = this.usual ?? noStorage;
  }

  /**
   * Gives the first thing that is missing, in the order of the steps. A digital document needs its
   * file, paper needs both a location and a unit.
   */
  #findFault(): PlainMessageKey | undefined {
    const { name, type, date, file } = this.draft;
    if (!name) return 'creation.nameRequired';
    if (!type) return 'creation.typeRequired';
    if (!this.type) return 'creation.typeInvalid';
    if (!date) return 'creation.dateRequired';
    if (this.digital) return file ? undefined : 'creation.digitalFileRequired';
    return this.storage.location && this.storage.storage ? undefined : 'creation.storageRequired';
  }

  async archive() {
    const fault = this.#findFault();
    if (fault) {
      reportError(fault);
      return false;
    }
    // Emptied for a digital document even if loadPlaces has filled in the usual unit.
    const storage = this.digital ? '' : this.storage.storage;
    const isDone = await this.#submit({ ...this.draft, storage }, (operationId) =>
      archiveDocument(this.draft, storage, operationId)
    );
    if (!isDone) return false;
    // Remembered only after paper was really archived.
    if (storage) rememberStorage(this.storage);
    reportSuccess('creation.archived');
    return true;
  }

  /** Somebody settles its type later, in the review queue. */
  async quickArchive() {
    const { file, signed, certificate, valid_until } = this.draft;
    if (!file) return false;
    // No name, type or date is asked for. Spreading false adds nothing, so an unsigned file goes
    // without the three signature fields.
    const isDone = await this.#submit({ file }, (operationId) =>
      apiClient.call(quickArchiveFile, {
        body: { ...(signed && { signed, certificate, valid_until }), operation_id: operationId },
        files: { file },
        skipErrorReportPrompt: true
      })
    );
    if (isDone) reportSuccess('creation.sentToReview');
    return isDone;
  }

  /** After a lost answer the same document isn't archived twice, but a corrected one is archived as corrected. */
  async #submit(content: object, send: (operationId: string) => Promise<unknown>) {
    // A second call during a sending sends nothing and gives false.
    if (this.submitting) return false;
    const { file, ...fields } = content as { file: File | null };
    // The file is told apart by name, size and time of last change; its bytes aren't compared.
    const text = stableStringify({ ...fields, file: file && [file.name, file.size, file.lastModified] });
    // The key outlives a failure: "Nalog 3" sent twice goes with one key, and "Nalog 4" after it
    // gets a new one.
    if (text !== this.#sent.text) this.#sent = { text, operationId: crypto.randomUUID() };
    this.submitting = true;
    try {
      await whileSaving(send(this.#sent.operationId));
      return true;
    } catch (error) {
      reportFailedDeed('creation.notArchived', error);
      return false;
    } finally {
      this.submitting = false;
    }
  }
}
