import type { PluginRegistry } from '@embedpdf/core';
import {
  PdfAnnotationSubtype,
  PdfErrorCode,
  PdfTextAlignment,
  type PdfAnnotationObject,
  type PdfBookmarkObject,
  type PdfDocumentObject,
  type PdfWidgetAnnoObject,
  type SearchResult
} from '@embedpdf/models';
import { appendChanges } from '#documents/pdf/append-changes.ts';
import { changePages, extractPage, type PageChange } from '#documents/pdf/change-pages.ts';
import { drawTypedText } from '#documents/pdf/draw-free-text.ts';
import { addBookmark } from '#documents/pdf/outline.ts';
import { openPdf, permittedAdditions } from '#documents/pdf/pdf-objects.ts';
import { attachedFiles } from '#documents/pdf/redaction.ts';
import { confirmDialog } from '#core/confirm.svelte.ts';
import { translate } from '#core/language.svelte.ts';
import { pdfEngine, withOwnEngine } from '#core/pdf-engine.ts';
import { Edits } from '../edits.svelte.ts';
import { pdfFonts } from './fonts.ts';
import { readPicture } from './picture.ts';
import { withReadable, type Read } from './readable.ts';
import { redact } from './redact.ts';
import { findSignatureLooks, type SignatureLook } from './signature-looks.ts';
import { placeOfText, TextStyles } from './text-styles.ts';
import { fieldTools, kindOf, lookOf, patchFor, toolsLike, type Look, type Tool } from './tools.ts';
import {
  addCover,
  annotationsOf,
  designingForms,
  documentsOf,
  fillingForms,
  onceLaidOut,
  typingOverShapes,
  viewerOf,
  type Viewer
} from './viewer.ts';

/** A state of the whole file that the user can go back to. */
type Step = { pdf: Uint8Array; page: number };
const mostSteps = 20;

/** The open PDF: its bytes, what the user does to it, and what the toolbar shows of that. */
export class PdfEditor {
  /** The one that is shown; a change of pages brings another. */
  documentId = $state<string>();
  document = $state.raw<PdfDocumentObject>();
  failure = $state<'damaged' | 'encrypted'>();
  currentPage = $state(1);
  zoom = $state(1);
  bookmarks = $state.raw<PdfBookmarkObject[]>([]);
  signatureLooks = $state.raw<SignatureLook[]>([]);
  /** Grows with each change on a page, for its small picture. */
  pageChanges = $state<Record<number, number>>({});

  tool = $state<Tool>('select');
  selected = $state.raw<PdfAnnotationObject[]>([]);
  look = $state<Look>({
    color: '#ffd83d',
    opacity: 1,
    strokeWidth: 2,
    family: 'sans',
    isBold: false,
    isItalic: false,
    isUnderlined: false,
    isStruckThrough: false,
    fontSize: 14,
    textAlign: PdfTextAlignment.Left
  });
  redactions = $state(0);
  /** Typed ones that no font has, so that the file can't show them. */
  missingSigns = $state.raw<string[]>([]);

  isFinding = $state(false);
  searched = $state('');
  isSearching = $state(false);
  matches = $state.raw<SearchResult[]>([]);
  currentMatch = $state(0);

  readonly edits = new Edits();
  /** The deed that changes the whole file just now. */
  isBusy = $state(false);

  /** A text without words so far, which is nothing yet. */
  #begunText?: string;
  /** What was changed since the engine took it last. */
  readonly #unwritten = new Set<string>();
  #hasUndo = $state(false);
  #hasRedo = $state(false);
  #undoable = $state.raw<Step[]>([]);
  #redoable = $state.raw<Step[]>([]);
  readonly canUndo = $derived(this.#hasUndo || this.#undoable.length > 0);
  readonly canRedo = $derived(this.#hasRedo || this.#redoable.length > 0);

  #texts = new TextStyles();
  #registry?: PluginRegistry;
  #viewer?: Viewer;
  #unsubscribe: (() => void)[] = [];
  /** As it was loaded, signed or rewritten. Nothing else keeps signatures valid. */
  #base = new Uint8Array();
  /** What `read` answered last, and at which count of edits. */
  #written = { count: 0, pdf: this.#base };
  #last: Promise<void> = Promise.resolve();

  async start(registry: PluginRegistry, pdf: Uint8Array<ArrayBuffer>) {
    this.#registry = registry;
    addCover(registry);
    try {
      await this.#show(pdf);
    } catch (error) {
      console.warn('A PDF could not be opened for editing', error);
      const { reason } = (error ?? {}) as { reason?: { code: number } };
      this.failure = reason?.code === PdfErrorCode.Password ? 'encrypted' : 'damaged';
    }
  }

  stop() {
    for (const unsubscribe of this.#unsubscribe.splice(0)) unsubscribe();
    this.#viewer = undefined;
  }

  async #show(pdf: Uint8Array<ArrayBuffer>, page = 1) {
    const registry = this.#registry!;
    const documents = documentsOf(registry);
    const before = { documentId: this.documentId, zoom: this.#viewer?.zoom.getState().zoomLevel };
    const { documentId, task } = await documents
      .openDocumentBuffer({
        buffer: pdf.slice().buffer,
        name: 'document.pdf',
        documentId: crypto.randomUUID()
      })
      .toPromise();
    const document = await task.toPromise();
    if (document.isEncrypted) {
      this.failure = 'encrypted';
      return;
    }
    const viewer = viewerOf(registry, documentId);
    await annotationsRead(viewer);
    // A closed menu may have led back into a text, which would go on writing while its page is taken away.
    endTyping();
    this.stop();
    this.#viewer = viewer;
    this.#listen(viewer);
    const redactions = viewer.redaction.getState().pendingCount;
    if (page > 1) onceLaidOut(registry, documentId, () => this.goToPage(page));
    Object.assign(this, { documentId, document, selected: [], redactions, signatureLooks: [] });
    this.#hasUndo = this.#hasRedo = false;
    this.#unwritten.clear();
    this.#texts = new TextStyles();
    this.#base = pdf;
    this.#permitted = undefined;
    this.#written = { count: this.edits.count, pdf };
    this.choose('select');
    if (before.zoom) viewer.zoom.requestZoom(before.zoom);
    this.currentPage = page;
    if (before.documentId) await documents.closeDocument(before.documentId).toPromise();
    void this.#readBookmarks(document);
    if (this.#mayBeSigned()) {
      const looks = await findSignatureLooks(pdf);
      if (document === this.document) this.signatureLooks = looks;
    }
  }

  async #readBookmarks(document: PdfDocumentObject) {
    const { bookmarks } = await pdfEngine().getBookmarks(document).toPromise();
    if (document === this.document) this.bookmarks = bookmarks;
  }

  #listen({ annotations, fields, forms, history, redaction, scroll, zoom }: Viewer) {
    forms.mayFill = this.#mayFill;
    this.#unsubscribe = [
      annotations.onAnnotationEvent((event) => {
        if (event.type === 'loaded') return;
        this.pageChanges[event.pageIndex] = (this.pageChanges[event.pageIndex] ?? 0) + 1;
        const { id } = event.annotation;
        if (event.committed) {
          // It may have been changed again while the engine was busy with it, which the viewer forgets.
          const isLatest = annotations.getAnnotationById(id)?.object === event.annotation;
          if (event.type === 'delete' || isLatest) this.#unwritten.delete(id);
          return;
        }
        this.#unwritten.add(id);
        if (event.type === 'update' && this.#texts.isKnown(event.annotation.id, event.patch)) return;
        if (event.type === 'update' && hasLostWords(event.annotation, event.patch)) {
          return queueMicrotask(() => this.#dropText(event.annotation));
        }
        if (event.type === 'create' && event.editAfterCreate) {
          event.annotation.contents = '';
          this.#begunText = id;
        } else {
          if (event.type !== 'delete' || id !== this.#begunText) this.#change();
          if (event.type !== 'create' && !addsNothing(event.annotation)) this.#confirmChange();
          if (id === this.#begunText) this.#begunText = undefined;
        }
        if (event.type === 'delete') return this.#texts.follow(event.annotation, event.annotation);
        if (event.type === 'update') {
          const changed = { ...event.annotation, ...event.patch } as PdfAnnotationObject;
          // What was only moved keeps its drawing.
          if (annotations.getAnnotationById(id)?.dictMode) this.#texts.follow(changed, event.annotation);
          if (this.#texts.styles[id]) this.#fitText(event.annotation, event.patch);
          return;
        }
        nameOptions(event.annotation);
        this.#texts.follow(event.annotation);
        if (event.annotation.type === PdfAnnotationSubtype.WIDGET) {
          // The next thing to do is to name it.
          annotations.setActiveTool(null);
          setTimeout(() => annotations.selectAnnotation(event.pageIndex, event.annotation.id));
        }
      }),
      annotations.onStateChange(() => {
        this.selected = annotations.getSelectedAnnotations().map(({ object }) => object);
        if (this.selected[0]) Object.assign(this.look, lookOf(this.selected[0]));
      }),
      fields.onFieldValueChange(({ pageIndex }) => {
        this.pageChanges[pageIndex] = (this.pageChanges[pageIndex] ?? 0) + 1;
        this.#change();
      }),
      history.onHistoryChange(() => {
        this.#hasUndo = history.canUndo();
        this.#hasRedo = history.canRedo();
      }),
      redaction.onStateChange(({ pendingCount }) => (this.redactions = pendingCount)),
      scroll.onPageChange(({ pageNumber }) => (this.currentPage = pageNumber)),
      zoom.onStateChange(({ currentZoomLevel }) => (this.zoom = currentZoomLevel))
    ];
  }

  /** Nobody would find a box without words again. One that never had any leaves no trace. */
  #dropText({ pageIndex, id, contents }: PdfAnnotationObject) {
    if (!this.#viewer) return;
    const { annotations, history } = this.#viewer;
    if (contents) {
      // Undone, the box comes back with the words that it had.
      history.undo();
      annotations.deleteAnnotation(pageIndex, id);
      return;
    }
    annotations.deleteAnnotation(pageIndex, id);
    history.purgeByMetadata<{ annotationIds?: string[] }>(
      (about) => about?.annotationIds?.includes(id) ?? false
    );
  }

  /** Typed text needs the room that it takes. */
  #fitText(annotation: PdfAnnotationObject, patch: object) {
    if (!('contents' in patch || 'fontSize' in patch || 'fontFamily' in patch)) return;
    const text = { ...annotation, ...patch } as PdfAnnotationObject;
    const place = placeOfText(text, this.document!.pages[annotation.pageIndex]!.size);
    if (place) this.change(text, place);
  }

  #change() {
    this.edits.add();
    this.#redoable = [];
  }

  // ---- The file

  /** The whole document with all that the user did; untouched, the very bytes that were loaded. */
  async read(): Promise<Uint8Array<ArrayBuffer>> {
    await this.commitPending();
    const { count } = this.edits;
    if (count === this.#written.count) return this.#written.pdf;
    const copy = await this.#copy();
    const pdf = (await this.#isSigned())
      ? await appendChanges(this.#base, copy, pdfFonts, {
          ...this.#typed,
          mayAnnotate: this.#additionsTo === this.#base
        })
      : await this.#drawTyped(copy);
    this.#written = { count, pdf: pdf as Uint8Array<ArrayBuffer> };
    return this.#written.pdf;
  }

  get #typed() {
    const onmissing = (signs: string[]) => (this.missingSigns = signs);
    return { styles: this.#texts.styles, onmissing };
  }
  #drawTyped = (copy: Uint8Array) => {
    // A damaged one may be readable for the engine alone.
    const before = () => openPdf(this.#base).catch(() => undefined);
    return drawTypedText(copy, pdfFonts, { ...this.#typed, before });
  };

  async #copy() {
    const { annotations, copy, forms } = this.#viewer!;
    await forms.whenTaken();
    // While an earlier change is being written, it answers at once.
    while (annotations.getState().hasPendingChanges) {
      await annotations.commit().toPromise();
      await pause(10);
    }
    for (const id of this.#unwritten) await this.#write(id);
    // Of a damaged file the engine writes title and author only once it has read them.
    await pdfEngine().getMetadata(this.document!).toPromise();
    return new Uint8Array(await copy.saveAsCopy().toPromise());
  }

  /** What the viewer wrongly holds for written. Where that can't be done, nothing is saved without it. */
  async #write(id: string) {
    const { object, commitState, dictMode } = this.#viewer!.annotations.getAnnotationById(id) ?? {};
    const document = this.document!;
    if (object) {
      const page = document.pages[object.pageIndex]!;
      const written =
        commitState === 'deleted'
          ? pdfEngine().removePageAnnotation(document, page, object)
          : // What was only moved keeps its drawing.
            pdfEngine().updatePageAnnotation(document, page, object, {
              regenerateAppearance: dictMode ?? false
            });
      await written.toPromise();
    }
    this.#unwritten.delete(id);
  }

  /** A signature names the bytes that it covers in the clear. */
  #mayBeSigned = () => new TextDecoder('latin1').decode(this.#base).includes('/ByteRange');
  #permitted?: Promise<number | undefined>;
  #permittedAdditions = () =>
    (this.#permitted ??= this.#mayBeSigned()
      ? openPdf(this.#base).then(permittedAdditions)
      : Promise.resolve(undefined));
  #isSigned = async () => (await this.#permittedAdditions()) !== undefined;

  /** What is added to a signed document stands behind its signatures, and who reads it will be told so. */
  #mayAdd = async (confirmText: 'pdfEditor.addAnyway' | 'pdfEditor.changeAnyway' = 'pdfEditor.addAnyway') => {
    const permitted = await this.#permittedAdditions();
    if (permitted === undefined || this.#additionsTo === this.#base) return true;
    const agreed = await askAboutSignatures({
      message: translate(permitted < 3 ? 'pdfEditor.lockedHint' : 'pdfEditor.addedHint'),
      confirmText: translate(confirmText)
    });
    if (agreed) this.#additionsTo = this.#base;
    return agreed;
  };
  #additionsTo?: Uint8Array;

  /** What others have signed can be dragged and deleted without any tool. Who thinks better of it gets it back. */
  #confirmChange() {
    this.#confirming ??= this.#mayAdd('pdfEditor.changeAnyway')
      .then((agreed) => void (agreed || this.#viewer?.history.undo()))
      .finally(() => (this.#confirming = undefined));
  }
  /** Nothing is saved while the question stands. */
  #confirming?: Promise<void>;

  /** Answers in a form are what most signatures leave open. A file that can't be read is refused at saving. */
  #mayFill = async () => {
    const permitted = await this.#permittedAdditions().catch(() => undefined);
    if (permitted !== 1 || this.#additionsTo === this.#base) return true;
    // Left now, the field shows afterwards what the document holds.
    endTyping();
    return this.#mayAdd();
  };

  /** The first signature may have closed the document to all others. */
  maySign = async () =>
    (await this.#permittedAdditions()) !== 1 ||
    confirmDialog({
      title: translate('pdfEditor.signLocked'),
      message: translate('pdfEditor.lockedHint'),
      confirmText: translate('pdfEditor.signAnyway')
    });

  followTyping = ({ target }: Event) => {
    this.edits.isTyping ||= (target as Element).closest('[data-pdf-pages], [data-pdf-selection]') !== null;
  };
  /** What was typed counts as a change by now. */
  followLeaving = () => void (this.edits.isTyping = false);

  /** Half-typed text, strokes that are still wet and filled fields become part of the document. */
  commitPending = async () => {
    keepTyped();
    this.edits.isTyping = false;
    // A stroke that just ended is kept a moment later.
    await pause(0);
    // What a field couldn't take isn't stored either; reading the document says so.
    await this.#viewer?.forms.whenTaken().catch(() => this.#change());
    await this.#confirming;
  };

  /** Shows a signed or renewed file. There is no way back behind a signature. */
  async replace(pdf: Uint8Array<ArrayBuffer>) {
    this.edits.add();
    this.#undoable = this.#redoable = [];
    await this.#show(pdf, this.currentPage);
  }

  /** Removes what is marked for good, and nothing of it stays in the file. */
  applyRedactions = () =>
    this.#alone(async () => {
      const pdf = await this.read();
      const redacted = await withOwnEngine((engine) =>
        withReadable(async (read) => redact(await read(pdf), engine))
      );
      await this.replace(redacted as Uint8Array<ArrayBuffer>);
    });

  /** The names of the files inside this one, which redaction leaves alone. */
  async attachedFiles() {
    const pdf = await this.read();
    return withReadable(async (read) => attachedFiles(await read(pdf)));
  }

  get endsSignatures() {
    return this.#isSigned();
  }

  // ---- Pages

  async changePages(change: PageChange) {
    const { page } = change;
    const shown =
      change.type === 'move'
        ? change.target
        : change.type === 'rotate'
          ? page
          : change.type === 'delete'
            ? Math.min(page, this.document!.pageCount - 1)
            : page + 1;
    await this.#rewrite(async (pdf, read) => {
      const isImport = change.type === 'import';
      return changePages(pdf, isImport ? { ...change, bytes: await read(change.bytes) } : change);
    }, shown);
  }

  addBookmark = (title: string, page: number) => this.#rewrite((pdf) => addBookmark(pdf, title, page), page);
  async extractPage(page: number) {
    const pdf = await this.read();
    return withReadable(async (read) => extractPage(await read(pdf), page));
  }

  #rewrite = (change: (pdf: Uint8Array, read: Read) => Promise<Uint8Array>, shown: number) =>
    this.#alone(async () => {
      const isAllowed =
        !(await this.#isSigned()) ||
        (await askAboutSignatures({
          message: translate('pdfEditor.endSignaturesHint'),
          confirmText: translate('pdfEditor.changeAnyway'),
          danger: true
        }));
      if (!isAllowed) return;
      const before = { pdf: await this.read(), page: this.currentPage };
      const after = await withReadable(async (read) => change(await read(before.pdf), read));
      this.#change();
      this.#undoable = [...this.#undoable, before].slice(-mostSteps);
      await this.#show(after as Uint8Array<ArrayBuffer>, shown);
    });

  /** One after the other: each starts from the file that the one before has left. */
  #alone(work: () => Promise<void>) {
    const run = this.#last.then(async () => {
      this.isBusy = true;
      try {
        await work();
      } finally {
        this.isBusy = false;
      }
    });
    this.#last = run.catch(() => {});
    return run;
  }

  // ---- Undoing: first what was done since the pages changed, then that

  undo = () => (this.#hasUndo ? this.#viewer?.history.undo() : this.#step('back'));
  redo = () => (this.#hasRedo ? this.#viewer?.history.redo() : this.#step('forth'));

  #step = (way: 'back' | 'forth') =>
    this.#alone(async () => {
      const [undoable, redoable] = [this.#undoable, this.#redoable];
      const target = (way === 'back' ? undoable : redoable).at(-1);
      if (!target) return;
      const now = { pdf: await this.read(), page: this.currentPage };
      this.edits.add();
      await this.#show(target.pdf as Uint8Array<ArrayBuffer>, target.page);
      this.#undoable = way === 'back' ? undoable.slice(0, -1) : [...undoable, now];
      this.#redoable = way === 'back' ? [...redoable, now] : redoable.slice(0, -1);
    });

  // ---- Moving about

  goToPage = (pageNumber: number) => this.#viewer?.scroll.scrollToPage({ pageNumber, behavior: 'instant' });
  zoomIn = () => this.#viewer?.zoom.zoomIn();
  zoomOut = () => this.#viewer?.zoom.zoomOut();
  zoomTo = (level: Parameters<Viewer['zoom']['requestZoom']>[0]) => this.#viewer?.zoom.requestZoom(level);

  find(text: string) {
    this.endSearch();
    const search = this.#viewer?.search;
    this.searched = text;
    if (!search || !text.trim()) return;
    search.startSearch();
    this.isSearching = true;
    const isCurrent = () => this.searched === text;
    search.searchAllPages(text.trim()).wait(
      ({ results }) => {
        if (!isCurrent()) return;
        this.isSearching = false;
        this.matches = results;
        const next = results.findIndex(({ pageIndex }) => pageIndex + 1 >= this.currentPage);
        this.showMatch(Math.max(0, next));
      },
      () => isCurrent() && (this.isSearching = false)
    );
  }

  /** Goes round at the ends. */
  showMatch(place: number) {
    const count = this.matches.length;
    if (count === 0) return;
    this.currentMatch = (place + count) % count;
    const { pageIndex, rects } = this.matches[this.currentMatch]!;
    this.#viewer!.search.goToResult(this.currentMatch);
    this.#viewer!.scroll.scrollToPage({
      pageNumber: pageIndex + 1,
      pageCoordinates: rects[0]?.origin,
      alignY: 40,
      behavior: 'instant'
    });
  }

  endSearch() {
    this.#viewer?.search.stopSearch();
    Object.assign(this, { searched: '', isSearching: false, matches: [], currentMatch: 0 });
  }

  // ---- Tools

  /** As the user does it. Marks for redaction add nothing. */
  async pick(tool: Tool) {
    const addsNothing = tool === 'select' || tool === 'redact' || tool === this.tool;
    if (addsNothing || (await this.#mayAdd())) this.choose(tool);
  }

  /** The same tool again is put away. */
  choose(tool: Tool) {
    const { annotations, redaction } = this.#viewer ?? {};
    if (!annotations || !redaction) return;
    this.tool = tool === this.tool ? 'select' : tool;
    const others = this.tool === 'freeText' ? typingOverShapes : fillingForms;
    annotations.setLocked(fieldTools.includes(this.tool) ? designingForms : others);
    redaction.endRedact();
    annotations.setActiveTool(null);
    // The first touch of a page would only end what is selected, and draw nothing.
    annotations.deselectAnnotation();
    if (this.tool === 'redact') redaction.enableRedact();
    else if (this.tool !== 'select') {
      annotations.setActiveTool(this.tool);
      Object.assign(this.look, lookOf(annotationsOf(this.#registry!).getTool(this.tool)?.defaults ?? {}));
    }
  }

  /** For what is selected, and for what will be drawn next. */
  setLook(look: Partial<Look>) {
    Object.assign(this.look, look);
    const kind = this.selected[0]?.type ?? kindOf(this.tool);
    if (kind === undefined) return;
    const all = annotationsOf(this.#registry!);
    for (const [tool, toolKind] of toolsLike(kind)) all.setToolDefaults(tool, patchFor(toolKind, this.look));
    const { annotations } = this.#viewer!;
    const free = this.selected.filter(
      (annotation) => !annotations.isAnnotationStructurallyLocked(annotation)
    );
    annotations.updateAnnotations(
      free.map((annotation) => ({
        pageIndex: annotation.pageIndex,
        id: annotation.id,
        patch: patchFor(annotation.type, this.look)
      }))
    );
  }

  change(annotation: PdfAnnotationObject, patch: Partial<PdfAnnotationObject>) {
    this.#viewer!.annotations.updateAnnotation(annotation.pageIndex, annotation.id, patch);
  }

  deleteSelected() {
    this.#viewer!.annotations.deleteAnnotations(
      this.selected.map(({ pageIndex, id }) => ({ pageIndex, id }))
    );
  }

  async duplicateSelected() {
    await this.commitPending();
    const [annotation] = this.selected;
    const { annotations } = this.#viewer!;
    if (!annotation || annotations.isAnnotationStructurallyLocked(annotation)) return;
    if (!(await this.#mayAdd())) return;
    const items = await annotations.exportAnnotations({ pageIndex: annotation.pageIndex }).toPromise();
    const item = items.find((other) => other.annotation.id === annotation.id);
    if (!item) return;
    const id = crypto.randomUUID();
    const page = this.document!.pages[annotation.pageIndex]!.size;
    const { origin, size } = annotation.rect;
    const target = {
      x: Math.max(0, Math.min(page.width - size.width, origin.x + 12)),
      y: Math.max(0, Math.min(page.height - size.height, origin.y + 12))
    };
    annotations.importAnnotations([{ ...item, annotation: { ...item.annotation, id } }]);
    annotations.moveAnnotation(annotation.pageIndex, id, target, 'absolute');
    annotations.selectAnnotation(annotation.pageIndex, id);
  }

  async placePicture(file: File) {
    const { data, mimeType, width, height } = await readPicture(file);
    if (!(await this.#mayAdd())) return;
    const { annotations } = this.#viewer!;
    this.choose('select');
    const pageIndex = this.currentPage - 1;
    const id = crypto.randomUUID();
    annotations.createAnnotation(
      pageIndex,
      {
        type: PdfAnnotationSubtype.STAMP,
        id,
        pageIndex,
        rect: { origin: { x: 48, y: 48 }, size: { width, height } },
        contents: file.name,
        flags: ['print'],
        created: new Date()
      },
      { data, mimeType }
    );
    annotations.selectAnnotation(pageIndex, id);
  }

  /** Fields of one name are one field in a PDF: what is typed into one stands in all. */
  async renameField({ id }: PdfAnnotationObject, name: string) {
    const { fields } = this.#viewer!;
    const answer = await fields.renameField(id, name).toPromise();
    if (answer.outcome === 'conflict') await fields.shareField(id, answer.targetAnnotationId).toPromise();
    if (answer.outcome !== 'no-op') this.#change();
  }
}

/** Marks for redaction aren't part of the document yet, and about fields the user is asked before. */
const addsNothing = ({ type }: PdfAnnotationObject) =>
  type === PdfAnnotationSubtype.REDACT || type === PdfAnnotationSubtype.WIDGET;

const hasLostWords = ({ type }: PdfAnnotationObject, { contents }: Partial<PdfAnnotationObject>) =>
  type === PdfAnnotationSubtype.FREETEXT && contents?.trim() === '';

/** A page that can't be read ends the reading without a word. */
const longestReading = 20_000;

/** What is drawn or typed before the viewer has read all annotations of the file is gone once it has. */
const annotationsRead = ({ annotations }: Viewer) =>
  new Promise<void>((resolve) => {
    const timer = setTimeout(resolve, longestReading);
    const stop = annotations.onAnnotationEvent(({ type }) => {
      if (type !== 'loaded') return;
      clearTimeout(timer);
      stop();
      resolve();
    });
  });

const pause = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

export function endTyping(place = '[data-pdf-pages]') {
  const { activeElement } = document;
  if (activeElement instanceof HTMLElement && activeElement.closest(place)) activeElement.blur();
}

/** As if the user had left it, but he types on. */
function keepTyped() {
  const { activeElement: field } = document;
  if (!(field instanceof HTMLElement)) return;
  if (field.closest('[data-pdf-pages]') && field.isContentEditable)
    field.dispatchEvent(new FocusEvent('blur'));
  if (!field.closest('[data-pdf-selection]')) return;
  field.blur();
  field.focus();
}

/** The viewer names the options of a new list in English. Nobody has seen them yet, so this is no step to undo. */
function nameOptions(annotation: PdfAnnotationObject) {
  const { field } = annotation as Partial<PdfWidgetAnnoObject>;
  if (!field || !('options' in field)) return;
  for (const option of field.options) {
    option.label = option.label.replace(/^Option (\d)$/, (_, number: string) =>
      translate('pdfEditor.newOption', { values: { number } })
    );
  }
}

const askAboutSignatures = (question: Omit<Parameters<typeof confirmDialog>[0], 'title'>) =>
  confirmDialog({ title: translate('pdfEditor.endSignatures'), ...question });
