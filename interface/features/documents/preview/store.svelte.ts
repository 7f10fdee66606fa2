import { appEventBus } from '#core/app-events.svelte.ts';
import { codeOf, failureReason, failureText, isCancelled, reportFailure } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';
import { reportError, reportSuccess, toastStore } from '#core/toasts.svelte.ts';
import { drivePermission } from '#contract/drive.ts';
import { saveToComputer } from '#core/save-to-computer.ts';
import { platformProvider } from '#platform/provider.ts';
import { toPdf } from '../convert.ts';
import { documentPanels } from '../panels.svelte.ts';
import { isProtectedDocument, type DocumentRecord } from '../record.ts';
import { inspectPdfSignatures, mayBeSigned, type SignatureInspection } from '../signatures/inspect.ts';
import { signingObstacle } from '../signing/signing.svelte.ts';
import type { ViewerProps } from '../viewers.ts';
import { nodeIdOf, readContent } from './content.ts';
import { editors, type EditingMode, type EditorSaveRequest, type Unavailable } from './editors.ts';
import { readEnvelope } from './envelope.ts';
import { describeLoadFailure, requestOf, type LoadFailure } from './load-failure.ts';
import { decidePreview, type PreviewDecision, type PreviewKind } from './policy.ts';
import { realKindOf } from './real-kind.ts';
import {
  acquireContentEditSession,
  ContentSaves,
  isRevisionConflict,
  putBack,
  readSessionContent,
  renameToModernFormat,
  storingFailures
} from './saves.ts';

type Panel = ViewerProps['state'];
type Content = {
  kind: PreviewKind;
  file: Blob;
  /** Of an XML document, with the PDF that it may hold. */
  xmlText?: string;
  pdf?: Blob;
  /** The last one that was known before the file came, which may hold a newer one. */
  revision?: unknown;
  /** A value was read in this version, and there is a newer one. */
  isOlder?: boolean;
};

const openXml = 'application/vnd.openxmlformats-officedocument';
/** How each editor's saves are sent, and why one is refused. */
const saving = {
  word: {
    tag: 'web-word',
    type: `${openXml}.wordprocessingml.document`,
    readOnly: () => 'This document is read-only.',
    noNode: () => 'Cannot save Word document without a drive node.',
    busy: () => 'A Word document save is already in progress.',
    empty: () => 'The Word editor did not provide document bytes.'
  },
  excel: {
    tag: 'web-spreadsheet',
    type: `${openXml}.spreadsheetml.sheet`,
    readOnly: () => 'This spreadsheet is read-only.',
    noNode: () => 'Cannot save spreadsheet without a drive node.',
    busy: () => 'A spreadsheet save is already in progress.',
    empty: () => 'The spreadsheet editor did not provide workbook bytes.'
  },
  pdf: {
    tag: 'web-pdf',
    type: 'application/pdf',
    readOnly: () => translate('errors.noPermission'),
    noNode: () => translate('errors.contentEditSessionUnavailable'),
    busy: () => translate('errors.savingDocument'),
    empty: () => translate('errors.savingDocument')
  }
};

const printing: Partial<Record<PreviewKind, Parameters<typeof toPdf>[1]>> = {
  word: 'docx-to-pdf',
  excel: 'xlsx-to-pdf',
  presentation: 'pptx-to-pdf'
};

/** What one panel shows of its document, and the edits of it. */
export class PreviewStore {
  readonly #readPanel: () => Panel;
  readonly #saves = new ContentSaves();

  decision = $state.raw<PreviewDecision>();
  content = $state.raw<Content>();
  failure = $state.raw<LoadFailure>();
  isLoading = $state(false);
  /** Of a PDF that may be signed; read after it is shown. */
  signatures = $state.raw<SignatureInspection>();

  /** The editor that has taken the preview's place. */
  editing = $state.raw<{ mode: EditingMode; file: File; wasFullscreen: boolean }>();
  isOpeningEditor = $state(false);
  unavailable = $state.raw<Unavailable>();
  #isSaving = false;
  #lastLoad?: object;

  constructor(readPanel: () => Panel) {
    this.#readPanel = readPanel;
  }

  get #panel() {
    return this.#readPanel();
  }

  // ---- Reading

  async open(signal: AbortSignal) {
    const { item, newDocumentFile } = this.#panel;
    this.#lastLoad = undefined;
    this.isLoading = false;
    this.content = undefined;
    this.failure = undefined;
    this.signatures = undefined;
    this.editing = undefined;
    this.unavailable = undefined;
    this.#saves.drop();
    this.decision = decidePreview(
      newDocumentFile ? { name: newDocumentFile.name, size_bytes: newDocumentFile.size } : item
    );
    if (this.decision.action === 'preview') await this.load(signal);
  }

  /** Also when the preview has asked first. */
  async load(signal?: AbortSignal) {
    const load = (this.#lastLoad = {});
    const isSameRecord = this.#watchRecord();
    const isCurrent = () => load === this.#lastLoad && !signal?.aborted && isSameRecord();
    this.isLoading = true;
    this.failure = undefined;
    try {
      const read = await this.#read(signal);
      const { file } = read;
      const kind = await realKindOf(file, this.decision?.kind ?? 'text');
      const content: Content = { kind, ...read };
      if (kind === 'xml') Object.assign(content, await readEnvelope(file));
      if (!isCurrent()) return;
      this.decision = { ...this.decision!, action: 'preview', kind };
      this.content = content;
      void this.#inspect();
    } catch (error) {
      if (!isCurrent() || isCancelled(error)) return;
      console.error(error);
      this.failure = describeLoadFailure(error, requestOf(error));
    } finally {
      if (isCurrent()) this.isLoading = false;
    }
  }

  async #read(signal?: AbortSignal) {
    const { item, newDocumentFile, assuranceContentTarget } = this.#panel;
    const source = { item, newDocumentFile };
    const revision = assuranceContentTarget?.content_version_id;
    if (revision && revision !== item.content_revision) {
      try {
        return { file: await readContent(source, { signal, revision }), revision, isOlder: true };
      } catch (error) {
        // It isn't kept any more: the newest one says what it can.
        if (!isRevisionConflict(error)) throw error;
      }
    }
    return { file: await readContent(source, { signal }), revision: item.content_revision };
  }

  /** The document itself, or the one that its envelope holds. */
  get pdf() {
    return this.content?.kind === 'pdf' ? this.content.file : this.content?.pdf;
  }

  async #inspect() {
    const { pdf } = this;
    this.signatures = undefined;
    if (!pdf || !(await mayBeSigned(pdf))) return;
    const signatures = await inspectPdfSignatures(new Uint8Array(await pdf.arrayBuffer()), {
      includeDetails: true
    });
    if (pdf !== this.pdf) return;
    if (signatures.error) console.warn('Error loading optional PDF signature metadata:', signatures.error);
    this.signatures = signatures;
  }

  /** Office documents print as pages; other content has none. */
  get print() {
    const { content, pdf } = this;
    const operation = content && printing[content.kind];
    if (!pdf && !operation) return;
    return async () => {
      const pages = pdf ?? (await toPdf(content!.file, operation!));
      await platformProvider.printPdf({ buffer: await pages.arrayBuffer(), fileName: this.#panel.title });
    };
  }

  /** To the user's computer, as it was made and not as it is shown. */
  download = async () => {
    const { item, newDocumentFile } = this.#panel;
    const { isOlder, revision } = this.content ?? {};
    const blob = await readContent(
      { item, newDocumentFile },
      { download: true, revision: isOlder ? String(revision) : undefined }
    );
    await saveToComputer(blob, item.name || 'document');
  };

  /** Other companies may share a document only to be looked at. */
  get canCopy() {
    return this.#panel.item.can_save !== false;
  }

  // ---- Editing

  /** The editors that this document could have; which of them exist says `editors`. */
  get modes(): EditingMode[] {
    const { item, type, readOnly, allowSigning } = this.#panel;
    const { kind, file } = this.content ?? {};
    if (readOnly || !kind || !file?.size) return [];
    const mask = typeof item.allow_mask === 'number' ? item.allow_mask : drivePermission.write;
    const canWrite =
      item.viewer_id !== undefined || (nodeIdOf(item) !== undefined && (mask & drivePermission.write) !== 0);
    const modes: EditingMode[] = [];
    if (
      canWrite &&
      !isProtectedDocument(item, type) &&
      (kind === 'pdf' || kind === 'word' || kind === 'excel')
    )
      modes.push(kind);
    if (kind === 'pdf' && (allowSigning || canWrite)) modes.push('signing');
    return modes.filter((mode) => editors[mode]);
  }

  /** Fills the window with the editor, which starts from what is stored now and not from what was shown. */
  async edit(mode: EditingMode) {
    const { id: panelId, item, fullscreen: wasFullscreen } = this.#panel;
    const shown = this.content;
    if (this.isOpeningEditor || this.editing || !shown || !this.modes.includes(mode)) return;
    if (mode === 'signing' && signingObstacle()) return;
    const isCurrent = this.#watchRecord();
    this.isOpeningEditor = true;
    this.unavailable = undefined;
    // Its code comes while the service is asked; whether that worked says the one who mounts it.
    editors[mode]!.load().catch(() => {});
    try {
      const obstacle = await editors[mode]!.findObstacle?.(item, shown.file);
      if (!isCurrent()) return;
      if (obstacle) return void (this.unavailable = obstacle);
      const file = await this.#startSession(item, shown);
      if (!isCurrent()) return;
      this.editing = { mode, file, wasFullscreen };
      documentPanels.setFullscreen(true, panelId);
    } catch (error) {
      if (!isCurrent()) return;
      if (codeOf(error) === 'FORBIDDEN') this.unavailable = 'permission';
      else if (mode === 'word' || mode === 'excel') this.unavailable = 'session';
      else reportFailure(error, storingFailures);
    } finally {
      this.isOpeningEditor = false;
    }
  }

  async #startSession(item: DocumentRecord, { file: shown, revision }: Content) {
    const nodeId = nodeIdOf(item);
    if (!nodeId) return new File([shown], item.name || 'document.pdf', { type: shown.type });
    const session = await acquireContentEditSession(nodeId);
    const { contentRevision, node } = session;
    // Where nobody has saved since before it was read, it needn't come a second time.
    const file =
      contentRevision === revision
        ? new File([shown], node.name, { type: node.mime_type })
        : await readSessionContent(nodeId, session);
    this.#saves.hold(nodeId, session);
    return file;
  }

  /** Back to reading. */
  leaveEditor = () => {
    const { wasFullscreen = false } = this.editing ?? {};
    this.editing = undefined;
    this.#saves.drop();
    documentPanels.setFullscreen(wasFullscreen, this.#panel.id);
  };

  /** Stores what an editor hands over, and tells it how that went. */
  save = async ({ buffer, fileName, resolve, reject }: EditorSaveRequest) => {
    const mode = this.editing?.mode ?? 'pdf';
    const kind = mode === 'signing' ? 'pdf' : mode;
    const texts = saving[kind];
    const { item, readOnly, onDocumentSigned } = this.#panel;
    const refuse = (error: Error) => {
      if (reject) reject(error);
      else reportError(error.message || 'errors.savingDocument');
    };
    if (readOnly) return refuse(new Error(texts.readOnly()));
    if (item.id === undefined && !item.viewer_id && !onDocumentSigned)
      return refuse(new Error(texts.noNode()));
    if (this.#isSaving) return refuse(new Error(texts.busy()));
    if (!buffer) return refuse(new Error(texts.empty()));

    const isCurrent = this.#watchRecord();
    this.#isSaving = true;
    try {
      const file = new File([buffer as BlobPart], fileName || item.name || '', { type: texts.type });
      if (mode === 'signing' && onDocumentSigned) await onDocumentSigned(file);
      else await this.#store(item, file, kind);
      if (isCurrent()) {
        this.content = { kind, file };
        void this.#inspect();
      }
      resolve?.();
      // An earlier attempt has said otherwise.
      toastStore.withdraw(['errors.savingDocument']);
      // Whoever takes the signed copy himself also says what became of it.
      if (mode !== 'signing') reportSuccess('success.documentSaved');
      else if (!onDocumentSigned) reportSuccess('preview.documentSigned');
    } catch (error) {
      console.error('[DocumentPreview] Save error:', error);
      refuse(error instanceof Error ? error : new Error(failureReason(error)));
    } finally {
      this.#isSaving = false;
    }
  };

  async #store(item: DocumentRecord, file: File, kind: keyof typeof saving) {
    if (item.viewer_id) {
      const name = await putBack(item.viewer_id, file);
      return documentPanels.updateTab(this.#panel.id, { item: { ...item, name }, newDocumentFile: file });
    }
    const { node } = await this.#saves.saveEditedContent(item, file, saving[kind].tag);
    // The content is safe by now; under the old name it only opens with a warning elsewhere.
    const renamed = await renameToModernFormat(node, kind).catch((error: unknown) => {
      reportError({ text: 'errors.renamingDocument', details: failureText(error) });
    });
    const { workspace } = item;
    const current = {
      ...item,
      ...(renamed ?? node),
      workspace: { ...(renamed ?? node).workspace, ...workspace }
    };
    documentPanels.updateItem(current, this.#panel.type);
    appEventBus.publish('drive:changed', { node: renamed ?? node });
  }

  /** Answers whether the panel is still open with the record of now: what comes later is dropped. */
  #watchRecord() {
    const { id, item } = this.#panel;
    return () => this.#panel.isOpen && this.#panel.id === id && this.#panel.item.id === item.id;
  }
}
