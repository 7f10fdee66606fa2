import type { PluginRegistry } from '@embedpdf/core';
import {
  PdfAnnotationSubtype,
  PdfErrorCode,
  PdfTextAlignment,
  type PdfAnnotationObject,
  type PdfBookmarkObject,
  type PdfDocumentObject,
  type PdfWidgetAnnoObject
} from '@embedpdf/models';
import { createContext } from 'svelte';
import { appendChanges } from '#documents/pdf/append-changes.ts';
import { changePages, extractPage, type PageChange } from '#documents/pdf/change-pages.ts';
import { drawTypedText, type Edited } from '#documents/pdf/draw-free-text.ts';
import { addBookmark } from '#documents/pdf/outline.ts';
import { openPdf } from '#documents/pdf/pdf-objects.ts';
import { attachedFiles } from '#documents/pdf/redaction.ts';
import { translate } from '#core/language.svelte.ts';
import { pdfEngine, withOwnEngine } from '#core/pdf-engine.ts';
import { Edits } from '../edits.svelte.ts';
import { pdfFonts } from './fonts.ts';
import {
  areSame,
  changesAny,
  changesBetween,
  joinChanges,
  notesOf,
  repeatChanges,
  stylesOf,
  whenWritten,
  type Change,
  type Notes
} from './notes.ts';
import { changeMarks, newMarks, type PageMark } from './page-marks.ts';
import { readPicture } from './picture.ts';
import { withReadable, type Read } from './readable.ts';
import { redact } from './redact.ts';
import { Search } from './search.svelte.ts';
import { findSignatureLooks, type SignatureLook } from './signature-looks.ts';
import { Signers } from './signers.ts';
import { isBegun, withRoom } from './text-styles.ts';
import { fieldTools, kindOf, lookOf, patchFor, toolsLike, type Look, type Tool } from './tools.ts';
import { ViewerEngine } from './viewer-engine.ts';
import {
  addTools,
  annotationsOf,
  designingForms,
  documentsOf,
  drawingWith,
  fillingForms,
  onceLaidOut,
  openIn,
  viewerOf,
  type Viewer
} from './viewer.ts';

/** What the user did since he asked for something, up to when the pages were as in `notes`. */
type Since = { changes: Change[]; notes: Notes };

/** A state of the whole file that the user can go back to. */
type Step = { pdf: Uint8Array; page: number; marks: PageMark[] };
const mostSteps = 20;

/** What takes the place of the file, beside its bytes. */
type Next = {
  page: number;
  marks?: (count: number) => PageMark[];
  undoable: Step[];
  redoable: Step[];
  /** What lay on the pages in the state that it follows, where that isn't the one that was read last. */
  known?: Notes;
  /** What is done again there; missing, it is all that was done since then. */
  again?: Since;
};

/** What becomes of the file. */
type Plan = Pick<Next, 'page' | 'marks'> & {
  write: (pdf: Uint8Array, read: Read) => Promise<Uint8Array>;
};

/** Asked for, and perhaps done. */
type PagesChange = { isDone: boolean };

/** The open PDF: its bytes, what the user does to it, and what the toolbar shows of that. */
export class PdfEditor {
  /** The one that is shown; a change of pages brings another. */
  document = $state.raw<PdfDocumentObject>();
  /** It takes the place of that one once its pages are laid out: in between a touch would find none. */
  coming = $state.raw<PdfDocumentObject>();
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

  readonly search = new Search(() => ({ viewer: this.#viewer, page: this.currentPage }));

  /** One for each page of `document`. */
  marks: PageMark[] = [];

  readonly edits = new Edits();
  /** Changes of the whole file that were asked for and aren't done. */
  #deeds = $state(0);
  readonly isBusy = $derived(this.#deeds > 0);

  /** The text into which the user types. */
  typedText = $state<string>();
  /** What lay on the pages when the file was opened, and when it was read last. */
  #opened: Notes = new Map();
  #known = this.#opened;
  /** How often the user has touched something that he can write into, now and when the last deed was asked for. */
  #touches = 0;
  #touchesBefore = 0;
  #hasUndo = $state(false);
  #hasRedo = $state(false);
  #undoable = $state.raw<Step[]>([]);
  #redoable = $state.raw<Step[]>([]);
  readonly canUndo = $derived(this.#hasUndo || this.#undoable.length > 0);
  readonly canRedo = $derived(this.#hasRedo || this.#redoable.length > 0);

  readonly engine = new ViewerEngine();
  #registry?: PluginRegistry;
  #viewer?: Viewer;
  #unsubscribe: (() => void)[] = [];
  /** As it was loaded, signed or rewritten. Nothing else keeps signatures valid. */
  #base = new Uint8Array();
  signers = new Signers(this.#base);
  /** What `read` answered last, and at which count of edits. */
  #written = { count: 0, pdf: this.#base };
  #last: Promise<unknown> = Promise.resolve();

  async start(registry: PluginRegistry, pdf: Uint8Array<ArrayBuffer>) {
    this.#registry = registry;
    addTools(registry);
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

  async #show(pdf: Uint8Array<ArrayBuffer>, next?: Next) {
    const registry = this.#registry!;
    const document = await openIn(registry, pdf);
    if (document.isEncrypted) {
      this.failure = 'encrypted';
      return;
    }
    const viewer = viewerOf(registry, document.id);
    const { page = 1, marks = newMarks, undoable = [], redoable = [] } = next ?? {};
    if (next) {
      this.#copyZoom(viewer);
      this.coming = document;
      await onceLaidOut(registry, document.id);
      viewer.scroll.scrollToPage({ pageNumber: page, behavior: 'instant' });
      await this.#untilIdle();
      this.#copyZoom(viewer);
    }
    // A closed menu may have led back into a text, which would go on writing while its page is taken away.
    endTyping();
    if (this.#viewer) this.#addUp();
    const before = {
      document: this.document,
      viewer: this.#viewer,
      marks: this.marks,
      known: next?.known ?? this.#known,
      tool: this.tool
    };
    this.stop();
    this.#viewer = viewer;
    this.#listen(viewer);
    const redactions = viewer.redaction.getState().pendingCount;
    const nothing = { coming: undefined, selected: [], typedText: undefined, signatureLooks: [] };
    Object.assign(this, { ...nothing, document, redactions });
    // What it has found may stand on other pages now, or nowhere.
    this.search.endSearch();
    this.#hasUndo = this.#hasRedo = false;
    [this.#undoable, this.#redoable] = [undoable, redoable];
    this.marks = marks(document.pageCount);
    this.#opened = this.#known = notesOf(viewer);
    this.#base = pdf;
    this.signers = new Signers(pdf);
    if (next) this.edits.add();
    this.#written = { count: this.edits.count, pdf };
    this.tool = 'select';
    this.choose(before.tool);
    this.currentPage = page;
    if (before.viewer) {
      const again =
        next?.again?.changes ?? changesBetween(before.known, notesOf(before.viewer), before.marks);
      this.#repeat(again, before.viewer, viewer, before.marks);
      this.#goOn();
      await documentsOf(registry).closeDocument(before.document!.id).toPromise();
    }
    void this.#readBookmarks(document);
    if (this.signers.mayExist) {
      const looks = await findSignatureLooks(pdf);
      if (document === this.document) this.signatureLooks = looks;
    }
  }

  /** What the user did on pages that go away is done on those that come, and what he took back there can come again. */
  #repeat(again: Change[], from: Viewer, to: Viewer, marks: PageMark[]) {
    const [last, takenBack, mayRedo] = [this.#lastChange, this.#takenBack, this.#mayRedo];
    const now = notesOf(from);
    const isAskedLast = areSame(now, this.#asked.notes);
    const repeat = (changes: Change[]) => {
      if (changes.length) this.signers.hasAgreed = true;
      repeatChanges(changes, to, this.marks);
    };
    repeat(again);
    // What comes now is no part of an answer that was just given.
    to.fields.deselectField();
    const repeated = notesOf(to);
    let steps = 0;
    const stop = to.history.onHistoryChange(() => (steps += 1));
    for (let step = 0; step < takenBack && from.history.canRedo(); step += 1) from.history.redo();
    repeat(changesBetween(now, notesOf(from), marks));
    stop();
    this.#takenBack = steps;
    for (; steps > 0; steps -= 1) to.history.undo();
    this.#asked.notes = isAskedLast ? repeated : this.#opened;
    [this.#lastChange, this.#mayRedo] = [last, mayRedo];
  }

  /** For each deed that isn't done, what the user did since he asked for it. */
  readonly #waiting = new Set<Since>();
  /** Before something changes the pages that isn't his newest deed. */
  #addUp() {
    for (const since of this.#waiting) {
      const changes = changesBetween(since.notes, notesOf(this.#viewer!), this.marks);
      since.changes = joinChanges(since.changes, changes);
    }
  }
  /** After it. */
  #goOn() {
    for (const since of this.#waiting) since.notes = notesOf(this.#viewer!);
  }

  #copyZoom({ zoom }: Viewer) {
    const { zoomLevel } = this.#viewer!.zoom.getState();
    if (zoomLevel !== zoom.getState().zoomLevel) zoom.requestZoom(zoomLevel);
  }

  /** Until the user has put his pen down and left what he writes on the pages that go away. */
  async #untilIdle() {
    const isAtWork = () =>
      document.querySelector(`${pages}:active`) !== null ||
      (isWriting() && (this.edits.isTyping || this.#touches > this.#touchesBefore));
    for (let touches = -1; touches !== this.#touches || isAtWork();) {
      while (isAtWork()) await pause(50);
      touches = this.#touches;
      await this.#commit();
    }
  }

  async #readBookmarks(document: PdfDocumentObject) {
    const { bookmarks } = await pdfEngine().getBookmarks(document).toPromise();
    if (document === this.document) this.bookmarks = bookmarks;
  }

  #listen({ annotations, fields, forms, history, redaction, scroll, zoom }: Viewer) {
    forms.mayFill = this.#mayFill;
    forms.onanswer = () => this.#change();
    this.#unsubscribe = [
      annotations.onAnnotationEvent((event) => {
        if (event.type === 'loaded') return;
        this.pageChanges[event.pageIndex] = (this.pageChanges[event.pageIndex] ?? 0) + 1;
        const { annotation } = event;
        if (event.committed) return;
        if (event.type === 'create' && isBegun(annotation)) this.typedText = annotation.id;
        // The words of a callout are said once more whenever somebody leaves it.
        if (isBegun(annotation) || (event.type === 'update' && !changesAny(annotation, event.patch))) return;
        this.#change();
        if (!addsNothing(annotation)) this.#confirmChange();
        if (event.type !== 'create') return;
        nameOptions(annotation);
        if (annotation.type === PdfAnnotationSubtype.WIDGET) {
          // The next thing to do is to name it.
          annotations.setActiveTool(null);
          if (fieldTools.includes(this.tool)) annotations.setLocked(designingForms);
          setTimeout(() => annotations.selectAnnotation(event.pageIndex, annotation.id));
        }
      }),
      annotations.onStateChange(() => {
        this.selected = annotations.getSelectedAnnotations().map(({ object }) => object);
        if (this.selected[0]) Object.assign(this.look, lookOf(this.selected[0]));
      }),
      fields.onFieldValueChange(({ pageIndex }) => {
        this.pageChanges[pageIndex] = (this.pageChanges[pageIndex] ?? 0) + 1;
      }),
      history.onHistoryChange(() => {
        this.#hasUndo = history.canUndo();
        this.#hasRedo = history.canRedo();
        if (!this.#hasRedo) this.#takenBack = 0;
      }),
      redaction.onStateChange(({ pendingCount }) => (this.redactions = pendingCount)),
      scroll.onPageChange(({ pageNumber }) => (this.currentPage = pageNumber)),
      zoom.onStateChange(({ currentZoomLevel }) => (this.zoom = currentZoomLevel))
    ];
  }

  /** Takes over the words of a text. Before the user has left it, they may still be to come. */
  write(id: string, contents: string, isLeft: boolean) {
    // The browser may take the keyboard from a text only as its page goes away.
    if (!this.#viewer) return;
    const { annotations, history } = this.#viewer;
    const { object: text, commitState } = annotations.getAnnotationById(id) ?? {};
    if (!text || commitState === 'deleted') return;
    const { pageIndex } = text;
    const isEmpty = !contents.trim();
    if (isBegun(text) && isEmpty && !isLeft) return;
    if ((isLeft || isEmpty) && this.typedText === id) this.typedText = undefined;
    if (contents === text.contents) return;
    const change = withRoom(text, { contents }, this.document!.pages[pageIndex]!.size);
    if (!isBegun(text) && !isEmpty) {
      annotations.updateAnnotation(pageIndex, id, change);
      return;
    }
    const { selectedUids } = annotations.getState();
    // Nobody would find a box without words again.
    annotations.deleteAnnotation(pageIndex, id);
    if (!isBegun(text)) return;
    // The empty box was no step of its own: one takes back the whole text.
    history.purgeByMetadata<{ annotationIds?: string[] }>(
      (about) => about?.annotationIds?.includes(id) ?? false
    );
    if (isEmpty) return;
    annotations.createAnnotation(pageIndex, { ...text, ...change } as PdfAnnotationObject);
    annotations.setSelection(selectedUids);
  }

  #change() {
    this.edits.add();
    if (!this.#redosToCome) this.#redoable = [];
    this.#mayRedo = false;
    this.#lastChange = undefined;
  }
  /** Asked for before whatever is drawn now. */
  #redosToCome = 0;
  /** Nothing new was done or asked for since a step was taken back, which may be still to come. */
  #mayRedo = false;
  /** The one of the pages that was asked for last, as long as the user has touched nothing on them since. */
  #lastChange?: PagesChange;
  /** That one, whatever was touched since, and what lay on the pages then. */
  #asked: { change?: PagesChange; notes: Notes } = { notes: this.#opened };
  /** How many steps on the pages were taken back while others were to come, and can be done again. */
  #takenBack = 0;

  // ---- The file

  /** The whole document with all that the user did; untouched, the very bytes that were loaded. */
  read = () => {
    this.leaveText();
    return this.readOn();
  };
  /** For a save that was asked for before: by now the user may type something else. */
  readOn = () => this.#inTurn(() => this.#read());

  async #read(): Promise<Uint8Array<ArrayBuffer>> {
    await this.#commit();
    const { count } = this.edits;
    if (count === this.#written.count) return this.#written.pdf;
    const { copy, typed } = await this.#copy();
    const pdf = (await this.signers.exist())
      ? await appendChanges(this.#base, copy, pdfFonts, { ...typed, mayAnnotate: this.signers.hasAgreed })
      : await this.#drawTyped(copy, typed);
    this.#written = { count, pdf: pdf as Uint8Array<ArrayBuffer> };
    return this.#written.pdf;
  }

  #drawTyped = (copy: Uint8Array, typed: Edited) => {
    // A damaged one may be readable for the engine alone.
    const before = () => openPdf(this.#base).catch(() => undefined);
    return drawTypedText(copy, pdfFonts, { ...typed, before });
  };

  async #copy() {
    const { annotations, copy, forms } = this.#viewer!;
    // Of a damaged file the engine writes title and author only once it has read them.
    await pdfEngine().getMetadata(this.document!).toPromise();
    // Fields may be filled in while notes are written, and the other way round.
    do {
      await whenWritten(annotations);
      await forms.whenTaken();
    } while (annotations.getState().hasPendingChanges);
    this.engine.checkTaken(this.document!.id);
    this.#known = notesOf(this.#viewer!);
    // As it is now: until the copy has come, the user may delete something else.
    const typed: Edited = {
      styles: stylesOf(this.#known, this.#opened),
      deleted: this.engine.deletedIn(this.document!.id),
      onmissing: (signs) => (this.missingSigns = signs)
    };
    return { copy: new Uint8Array(await copy.saveAsCopy().toPromise()), typed };
  }

  async #whenWritten() {
    await whenWritten(this.#viewer!.annotations);
    this.engine.checkTaken(this.document!.id);
  }

  /**
   * What others have signed can be dragged and deleted without any tool, and a tool may have been taken up before a change of
   * the pages. Who thinks better of it gets it back.
   */
  #confirmChange() {
    this.#confirming ??= this.signers
      .allowAddition('pdfEditor.changeAnyway')
      .then((agreed) => void (agreed || this.#viewer?.history.undo()))
      .finally(() => (this.#confirming = undefined));
  }
  /** Nothing is saved while the question stands. */
  #confirming?: Promise<void>;

  #mayFill = () => !this.signers.mayExist || this.#askToFill();
  async #askToFill() {
    if (await this.signers.leaveFieldsOpen()) return true;
    // Left now, the field shows afterwards what the document holds.
    endTyping();
    return this.signers.allowAddition();
  }

  followTyping = ({ target }: Event) => {
    this.edits.isTyping ||= (target as Element).closest(places) !== null;
  };
  followTouch = ({ target }: Event) => {
    if (!(target as Element).closest(places)) return;
    this.#touches += 1;
    this.#lastChange = undefined;
  };
  /** What was typed counts as a change by now. */
  followLeaving = () => void (this.edits.isTyping = false);

  /** Half-typed text, strokes that are still wet and filled fields become part of the document. */
  commitPending = () => this.#inTurn(() => this.#commit());

  /** What the user asks for now may wait for a change of the pages, which waits for the end of his typing. */
  leaveText = () => void (this.isBusy && endTyping());

  async #commit() {
    keepTyped();
    this.edits.isTyping = false;
    // A stroke that just ended is kept a moment later.
    await pause(0);
    // What a field couldn't take isn't stored either; reading the document says so.
    await this.#viewer?.forms.whenTaken().catch(() => this.#change());
    await this.#confirming;
  }

  /** For what can't be undone: there is no way back behind a signature. */
  replace = (change: (pdf: Uint8Array<ArrayBuffer>) => Promise<Uint8Array>) =>
    this.#alone(async () => {
      const pdf = await change(await this.#read());
      const marks = () => this.marks;
      await this.#show(pdf as Uint8Array<ArrayBuffer>, {
        page: this.currentPage,
        marks,
        undoable: [],
        redoable: []
      });
    });

  /** Removes what is marked for good, and nothing of it stays in the file. */
  applyRedactions = (asPictures: number[]) =>
    this.replace((pdf) =>
      withOwnEngine((engine) => withReadable(async (read) => redact(await read(pdf), engine, asPictures)))
    );

  /** The names of the files inside this one, which redaction leaves alone. */
  async attachedFiles() {
    const pdf = await this.read();
    return withReadable(async (read) => attachedFiles(await read(pdf)));
  }

  // ---- Pages

  changePages = (change: PageChange) =>
    this.#rewrite(change.page, (page) => {
      const { pageCount } = this.document!;
      const next = { ...change, page };
      // Whoever moves a page up twice means two places, also where he sees the first one only later.
      if (next.type === 'move')
        next.target = Math.max(1, Math.min(pageCount, page + next.target - change.page));
      // An earlier change has brought it there.
      if (next.type === 'move' && next.target === page) return;
      const shown = {
        move: next.type === 'move' ? next.target : page,
        rotate: page,
        delete: Math.min(page, pageCount - 1),
        duplicate: page + 1,
        insert: page + 1,
        import: page + 1
      }[next.type];
      return {
        page: shown,
        marks: (count) => changeMarks(this.marks, next, count),
        write: async (pdf, read) =>
          changePages(pdf, next.type === 'import' ? { ...next, bytes: await read(next.bytes) } : next)
      };
    });

  addBookmark = (title: string, seen: number) =>
    this.#rewrite(seen, (page) => ({ page, write: (pdf) => addBookmark(pdf, title, page) }));

  extractPage(seen: number) {
    const mark = this.marks[seen - 1]!;
    this.leaveText();
    return this.#inTurn(async () => {
      const pdf = await this.#read();
      return withReadable(async (read) => extractPage(await read(pdf), this.marks.indexOf(mark) + 1));
    });
  }

  /** The page that was seen may stand elsewhere, or nowhere, once this has its turn. */
  #rewrite(seen: number, plan: (page: number) => Plan | undefined) {
    const mark = this.marks[seen - 1]!;
    endTyping();
    this.#mayRedo = false;
    const last = this.isBusy ? this.#lastChange : undefined;
    const change = { isDone: false };
    return this.#alone(async () => {
      const isAllowed = await this.signers.allowRewriting();
      const place = this.marks.indexOf(mark);
      const planned = isAllowed && place >= 0 && plan(place + 1);
      if (!planned) return;
      const { write, page, marks = () => this.marks } = planned;
      const { known, ...before } = await this.#stateAt(last);
      const after = await withReadable(async (read) => write(await read(before.pdf), read));
      const undoable = this.#undoableFrom(before);
      const next = { page, marks, undoable, redoable: [], known };
      await this.#show(after as Uint8Array<ArrayBuffer>, next);
      change.isDone = true;
      // Its signatures have ended, and he knows it.
      this.signers.hasAgreed = true;
    }, change);
  }

  /** What was done on the pages since they changed last is one step from now on, and none if it was taken away again. */
  #undoableFrom(state: Step) {
    const isChanged = state.pdf !== this.#base && !areSame(this.#known, this.#opened);
    const untouched = isChanged ? [{ ...state, pdf: this.#base }] : [];
    return [...this.#undoable, ...untouched, state].slice(-mostSteps);
  }

  #state = async (): Promise<Step> => ({
    pdf: await this.#read(),
    page: this.currentPage,
    marks: this.marks
  });

  /** What was done on the pages after `change` was asked for is left out, and repeated on those that come. */
  async #stateAt(change?: PagesChange): Promise<Step & { known?: Notes }> {
    const place = { page: this.currentPage, marks: this.marks };
    if (change?.isDone && this.#hasUndo) return { ...place, pdf: this.#base, known: this.#opened };
    const { count, pdf } = this.#written;
    // Reading it once more takes time, in which the user may do something.
    return change?.isDone && count === this.edits.count ? { ...place, pdf } : this.#state();
  }

  /** One after the other: each finds the file that the one before has left, and none that is just going away. */
  #inTurn<Result>(work: () => Promise<Result>) {
    const run = this.#last.then(work);
    this.#last = run.catch(() => {});
    return run;
  }

  /** For what changes the whole file. */
  async #alone(work: (since: Since) => Promise<void>, change?: PagesChange) {
    const isFirst = !this.isBusy;
    this.#deeds += 1;
    this.#touchesBefore = this.#touches;
    this.leaveText();
    const notes = notesOf(this.#viewer!);
    const since: Since = { changes: [], notes };
    this.#waiting.add(since);
    const run = this.#inTurn(() => work(since));
    // A tool that is chosen from now on stays in the user's hand.
    if (isFirst) this.choose('select');
    this.#lastChange = change;
    this.#asked = { change, notes };
    try {
      await run;
    } finally {
      this.#waiting.delete(since);
      this.#deeds -= 1;
    }
  }

  // ---- Undoing: first what was done since the pages changed, then that

  undo = () => this.#travel('undo');
  redo = () => this.#travel('redo');

  async #travel(way: 'undo' | 'redo') {
    endTyping();
    if (!this.isBusy) await this.#viewer?.forms.whenAllowed();
    const isOnPage = () => (way === 'undo' ? this.#hasUndo : this.#hasRedo);
    if (isOnPage() && !this.isBusy) return this.#travelOnPage(way);
    if (!this.isBusy && !(way === 'undo' ? this.canUndo : this.canRedo)) return;
    if (this.isBusy && this.#travelMeanwhile(way)) return;
    const isRedo = way === 'redo';
    if (isRedo && this.isBusy && !this.#mayRedo) return;
    this.#mayRedo = true;
    if (isRedo) this.#redosToCome += 1;
    const meant = this.isBusy ? this.#lastChange : { isDone: true };
    await this.#alone(async (since) => {
      if (isRedo) this.#redosToCome -= 1;
      if (isOnPage() && !meant?.isDone) {
        this.#addUp();
        // It would take back something newer.
        if (!since.changes.length) this.#travelOnPage(way);
        this.#goOn();
        return;
      }
      const [undoable, redoable] = [this.#undoable, this.#redoable];
      const target = (way === 'undo' ? undoable : redoable).at(-1);
      if (!target) return;
      const now: Step = await this.#stateAt(meant);
      // What was taken back on these pages comes again in one step.
      const undone = way === 'undo' && this.#hasRedo ? [await this.#allRedone()] : [];
      await this.#show(target.pdf as Uint8Array<ArrayBuffer>, {
        page: target.page,
        marks: () => target.marks,
        undoable: way === 'undo' ? undoable.slice(0, -1) : this.#undoableFrom(now),
        redoable: way === 'undo' ? [...redoable, ...undone, now] : redoable.slice(0, -1),
        again: since
      });
    }, meant);
  }

  /**
   * What was done on the pages since the last change of them was asked for is taken back at once: by the time that the change is
   * done, something newer may lie there.
   */
  #travelMeanwhile(way: 'undo' | 'redo') {
    const { change, notes } = this.#asked;
    const isChanged = () => !areSame(notesOf(this.#viewer!), notes);
    if (this.#lastChange) return false;
    if (way === 'undo' ? this.#hasUndo && isChanged() : this.#hasRedo && this.#takenBack > 0) {
      const takenBack = this.#takenBack + (way === 'undo' ? 1 : -1);
      this.#travelOnPage(way);
      this.#takenBack = takenBack;
      return true;
    }
    if (!isChanged()) this.#lastChange = change;
    return false;
  }

  #allRedone() {
    const last = this.#lastChange;
    this.#addUp();
    while (this.#hasRedo) this.#travelOnPage('redo');
    this.#goOn();
    this.#lastChange = last;
    this.#asked.notes = notesOf(this.#viewer!);
    return this.#state();
  }

  #travelOnPage(way: 'undo' | 'redo') {
    const mayRedo = this.#mayRedo;
    this.#viewer!.history[way]();
    this.#change();
    this.#mayRedo = mayRedo;
  }

  // ---- Moving about

  goToPage = (pageNumber: number) => this.#viewer?.scroll.scrollToPage({ pageNumber, behavior: 'instant' });
  zoomIn = () => this.#viewer?.zoom.zoomIn();
  zoomOut = () => this.#viewer?.zoom.zoomOut();
  zoomTo = (level: Parameters<Viewer['zoom']['requestZoom']>[0]) => this.#viewer?.zoom.requestZoom(level);

  // ---- Tools

  /** As the user does it. Marks for redaction add nothing. */
  async pick(tool: Tool) {
    const addsNothing = tool === 'select' || tool === 'redact' || tool === this.tool;
    if (addsNothing || (await this.signers.allowAddition())) this.choose(tool);
  }

  /** The same tool again is put away. */
  choose(tool: Tool) {
    const { annotations, redaction } = this.#viewer ?? {};
    if (!annotations || !redaction) return;
    this.tool = tool === this.tool ? 'select' : tool;
    annotations.setLocked(this.tool === 'select' ? fillingForms : drawingWith(this.tool));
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
    const changes = this.selected
      .filter((annotation) => !annotations.isAnnotationStructurallyLocked(annotation))
      .map((annotation) => {
        const { id, pageIndex, type } = annotation;
        const page = this.document!.pages[pageIndex]!.size;
        return { id, pageIndex, annotation, patch: withRoom(annotation, patchFor(type, this.look), page) };
      });
    // What looks so already keeps the drawing that it has.
    annotations.updateAnnotations(changes.filter(({ annotation, patch }) => changesAny(annotation, patch)));
  }

  change(annotation: PdfAnnotationObject, patch: Partial<PdfAnnotationObject>) {
    this.#viewer!.annotations.updateAnnotation(annotation.pageIndex, annotation.id, patch);
  }

  deleteSelected() {
    this.#viewer!.annotations.deleteAnnotations(
      this.selected.map(({ pageIndex, id }) => ({ pageIndex, id }))
    );
  }

  duplicateSelected = () =>
    this.#inTurn(async () => {
      await this.#commit();
      const [annotation] = this.selected;
      const { annotations } = this.#viewer!;
      if (!annotation || annotations.isAnnotationStructurallyLocked(annotation)) return;
      if (!(await this.signers.allowAddition())) return;
      const { pageIndex, rect } = annotation;
      // Of a picture the engine has the drawing.
      await this.#whenWritten();
      const items = await annotations.exportAnnotations({ pageIndex }).toPromise();
      const item = items.find((other) => other.annotation.id === annotation.id);
      if (!item) return;
      const page = this.document!.pages[pageIndex]!.size;
      const origin = {
        x: Math.max(0, Math.min(page.width - rect.size.width, rect.origin.x + 12)),
        y: Math.max(0, Math.min(page.height - rect.size.height, rect.origin.y + 12))
      };
      const place = annotationsOf(this.#registry!).transformAnnotation(item.annotation, {
        type: 'move',
        changes: { rect: { ...rect, origin } }
      });
      const id = crypto.randomUUID();
      const copy = { ...item.annotation, ...place, id } as PdfAnnotationObject;
      annotations.createAnnotation(pageIndex, copy, item.ctx as never);
      annotations.selectAnnotation(pageIndex, id);
    });

  async placePicture(file: File) {
    // A tool that is chosen from now on stays in the user's hand.
    this.choose('select');
    const { data, mimeType, width, height } = await readPicture(file);
    if (!(await this.signers.allowAddition())) return;
    const { annotations } = this.#viewer!;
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

/** For what the viewer draws inside its pages. */
export const [getEditor, setEditor] = createContext<PdfEditor>();

/** Marks for redaction aren't part of the document yet, and about fields the user is asked before. */
const addsNothing = ({ type }: PdfAnnotationObject) =>
  type === PdfAnnotationSubtype.REDACT || type === PdfAnnotationSubtype.WIDGET;

const pause = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

const pages = '[data-pdf-pages]';
/** Where the user writes into the document. */
const places = `${pages}, [data-pdf-selection]`;

export function endTyping(place = places) {
  const { activeElement } = document;
  if (activeElement instanceof HTMLElement && activeElement.closest(place)) activeElement.blur();
}

const isWriting = () =>
  document.activeElement?.closest(places) &&
  document.activeElement.matches(
    'input:not([type=checkbox], [type=radio]), textarea, [contenteditable=true]'
  );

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
