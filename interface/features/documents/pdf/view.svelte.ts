import type {
  ImageDataLike,
  PdfAnnotationObject,
  PdfDocumentObject,
  PdfEngine,
  PdfErrorReason,
  PdfLinkAnnoObject,
  PdfPageObject,
  PdfTask,
  SearchResult
} from '@embedpdf/models';
import { tick } from 'svelte';
import { fitZoom, type PdfFitMode, type Size } from './fit.ts';
import { gap, pageAt, placePages } from './layout.ts';

/** A place on a page, each side as a part of the page's own, measured from its top left corner. */
export type EvidenceBox = { x: number; y: number; width: number; height: number };

type Failure = 'password' | 'wrong-password' | 'damaged';
/** Numbers of the engine. */
const wrongPassword = 4;
const linkAnnotation = 2;

const zoomSteps = [0.25, 0.5, 0.75, 1, 1.25, 1.5, 2, 3, 4];
const [smallest, largest] = [0.1, 6];
/** A canvas beyond this many pixels fails on some machines, and shows no more. */
const mostPixels = 16_000_000;

/**
 * One open PDF: what of it is shown, and how. `PdfViewer` draws it; a toolbar elsewhere on the screen, or a host that
 * wants to lead to a page, uses the same object. Everything is forgotten by `cleanupPdf`, also before another is loaded.
 */
export class PdfView {
  fitMode = $state<PdfFitMode>('width');
  pdfRotation = $state(0);
  currentPage = $state(1);
  pdfLoading = $state(false);
  pdfError = $state<Failure>();

  document = $state.raw<PdfDocumentObject>();
  /** The room for the pages; told by the viewer. */
  room = $state.raw<Size>({ width: 0, height: 0 });
  scrollTop = $state(0);
  container?: HTMLElement;

  #ownZoom = $state(1);
  readonly #sizes = $derived<Size[]>(this.document?.pages.map(({ size }) => size) ?? []);
  readonly pdfZoom = $derived(
    fitZoom(
      this.fitMode,
      { width: this.room.width - 2 * gap, height: this.room.height - 2 * gap },
      this.#sizes,
      this.pdfRotation
    ) ?? this.#ownZoom
  );
  readonly totalPages = $derived(this.document?.pageCount ?? 0);
  readonly pages = $derived(placePages(this.#sizes, this.pdfZoom, this.pdfRotation));
  /** Before it has room, no page lies where it will be. */
  readonly isPlaced = $derived(this.document !== undefined && this.room.height > 0);

  /** Marked on a page until another document or place is asked for. */
  highlight = $state.raw<{ page: number; boxes: EvidenceBox[] }>();

  showsThumbnails = $state(false);
  isFinding = $state(false);
  searched = $state('');
  isSearching = $state(false);
  matches = $state.raw<SearchResult[]>([]);
  currentMatch = $state(0);

  readonly #initialFitMode: PdfFitMode;
  #engine?: PdfEngine<Blob>;
  #load = 0;
  #search?: ReturnType<PdfEngine<Blob>['searchAllPages']>;

  constructor({ initialFitMode = 'width' }: { initialFitMode?: PdfFitMode } = {}) {
    this.#initialFitMode = initialFitMode;
    this.fitMode = initialFitMode;
  }

  async loadPdf(pdf: Blob, password?: string) {
    this.cleanupPdf();
    const load = this.#load;
    this.pdfLoading = true;
    try {
      const [{ pdfEngine }, content] = await Promise.all([import('#core/pdf-engine.ts'), pdf.arrayBuffer()]);
      if (load !== this.#load) return;
      const engine = (this.#engine = pdfEngine());
      const document = await engine
        .openDocumentBuffer({ id: crypto.randomUUID(), content }, { password })
        .toPromise();
      if (load !== this.#load) return void engine.closeDocument(document);
      this.document = document;
    } catch (error) {
      if (load !== this.#load) return;
      console.warn('A PDF could not be opened', error);
      const isLocked = reasonOf(error)?.code === wrongPassword;
      this.pdfError = !isLocked ? 'damaged' : password === undefined ? 'password' : 'wrong-password';
    } finally {
      if (load === this.#load) this.pdfLoading = false;
    }
  }

  cleanupPdf() {
    this.#load += 1;
    this.endSearch();
    if (this.document) this.#engine?.closeDocument(this.document).wait(ignore, ignore);
    this.document = undefined;
    this.highlight = undefined;
    this.pdfError = undefined;
    this.pdfLoading = false;
    this.currentPage = 1;
    this.scrollTop = 0;
    this.#ownZoom = 1;
    this.pdfRotation = 0;
    this.fitMode = this.#initialFitMode;
  }

  // ---- Moving about

  followScroll(scrollTop: number) {
    this.scrollTop = scrollTop;
    // The page that fills most of what is seen, but the last one as soon as the end is reached.
    const page = pageAt(this.pages, scrollTop + this.room.height / 3);
    if (page) this.currentPage = page.index + 1;
  }

  zoomIn = () => this.setZoom(zoomSteps.find((step) => step > this.pdfZoom + 0.01) ?? largest);
  zoomOut = () => this.setZoom(zoomSteps.findLast((step) => step < this.pdfZoom - 0.01) ?? smallest);
  resetZoom = () => this.setZoom(1);
  setZoom = (factor: number) =>
    this.#keepPlace(() => {
      this.#ownZoom = Math.min(largest, Math.max(smallest, factor));
      this.fitMode = 'manual';
    });
  fitToPage = () => this.#keepPlace(() => (this.fitMode = 'page'));
  fitToWidth = () => this.#keepPlace(() => (this.fitMode = 'width'));
  rotatePage = () => this.#keepPlace(() => (this.pdfRotation = (this.pdfRotation + 90) % 360));

  /** `boxes` are marked on the page; an earlier mark goes. */
  async goToPage(
    page: number,
    options: { coordinateSpace?: 'normalized-top-left'; boxes?: EvidenceBox[] } | null = null
  ) {
    const boxes = options?.boxes ?? [];
    this.highlight = boxes.length > 0 ? { page, boxes } : undefined;
    await this.#scrollTo(page, Math.min(1, ...boxes.map(({ y }) => y)) % 1);
  }

  async #scrollTo(page: number, part: number) {
    await tick();
    const placed = this.pages[page - 1];
    if (!placed || !this.container) return;
    const offset = part > 0 ? part * placed.height - this.room.height / 3 : -gap;
    this.container.scrollTop = placed.top + Math.max(-gap, offset);
    this.followScroll(this.container.scrollTop);
    this.currentPage = page;
  }

  /** What is in the middle stays there. */
  #keepPlace(change: () => unknown) {
    const middle = this.scrollTop + this.room.height / 2;
    const page = pageAt(this.pages, middle);
    const part = page ? (middle - page.top) / page.height : 0;
    change();
    void tick().then(() => {
      const placed = page && this.pages[page.index];
      if (placed && this.container)
        this.container.scrollTop = placed.top + part * placed.height - this.room.height / 2;
    });
  }

  // ---- What the pages hold

  /** Pixels for a page at this zoom, sharp on this screen. */
  draw(page: PdfPageObject, zoom: number): PdfTask<ImageDataLike> {
    const { width, height } = page.size;
    const sharp = zoom * Math.min(devicePixelRatio || 1, 2);
    const scaleFactor = Math.min(sharp, Math.sqrt(mostPixels / (width * height)));
    return this.#engine!.renderPageRaw(this.document!, page, {
      scaleFactor,
      withAnnotations: true,
      withForms: true
    });
  }

  async readText(page: PdfPageObject) {
    return (await this.#engine!.getPageTextRuns(this.document!, page).toPromise()).runs;
  }

  async readLinks(page: PdfPageObject): Promise<PdfLinkAnnoObject[]> {
    const annotations = await this.#engine!.getPageAnnotations(this.document!, page).toPromise();
    return annotations.filter(
      (annotation: PdfAnnotationObject): annotation is PdfLinkAnnoObject =>
        (annotation.type as number) === linkAnnotation
    );
  }

  // ---- Searching

  find(text: string) {
    this.endSearch();
    this.searched = text;
    if (!this.document || !text.trim()) return;
    this.isSearching = true;
    const found: SearchResult[][] = [];
    const search = this.#engine!.searchAllPages(this.document, text.trim());
    this.#search = search;
    const isCurrent = () => this.#search === search;
    const show = (results: SearchResult[]) => {
      const isFirst = this.matches.length === 0 && results.length > 0;
      this.matches = results;
      if (isFirst)
        this.showMatch(
          Math.max(
            0,
            results.findIndex(({ pageIndex }) => pageIndex + 1 >= this.currentPage)
          )
        );
    };
    search.onProgress(({ page, results }) => {
      found[page] = results;
      if (isCurrent() && results.length > 0) show(found.flat());
    });
    search.wait(
      ({ results }) => {
        if (!isCurrent()) return;
        show(results);
        this.isSearching = false;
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
    const { height } = this.#sizes[pageIndex]!;
    void this.#scrollTo(pageIndex + 1, (rects[0]?.origin.y ?? 0) / height);
  }

  focus() {
    this.container?.focus({ preventScroll: true });
  }

  endSearch() {
    this.#search?.abort({ code: 9, message: 'Another search' });
    this.#search = undefined;
    this.isSearching = false;
    this.searched = '';
    this.matches = [];
    this.currentMatch = 0;
  }
}

function ignore() {}

/** The engine rejects with its reason, alone or wrapped. */
function reasonOf(error: unknown): PdfErrorReason | undefined {
  const { reason, code } = (error ?? {}) as { reason?: PdfErrorReason; code?: number };
  return reason ?? (code === undefined ? undefined : (error as PdfErrorReason));
}
