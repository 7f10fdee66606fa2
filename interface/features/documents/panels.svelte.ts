import { tick } from 'svelte';
import { layers } from '#components/layers.svelte.ts';
import { confirmDialog } from '#core/confirm.svelte.ts';
import { translate } from '#core/language.svelte.ts';
import type { DocumentPing } from '#core/document-ping.ts';
import { fetchPdfEngineFile } from '#core/pdf-engine-file.ts';
import { savings } from '#core/savings.svelte.ts';
import {
  createDocumentPanel,
  dedupKeyOf,
  isSameRecord,
  type DocumentPanel,
  type DocumentPanelOptions,
  type DocumentPanelType
} from './panel.ts';
import { isPdfItem, officeKindOf, type DocumentRecord, type OfficeKind } from './record.ts';
import { titleOf } from './title.ts';
import type { ViewerHandle } from './viewers.ts';

type NewDocument = { isNewDocument?: boolean; newDocumentFile?: File | null };

/** The place of the panels among the dialogs, while they lie above one. */
export const panelLayer = Symbol('document panels');

/** How many documents that the user went past stay ready, for the case that he comes back to them. */
const keptAside = 5;

/**
 * The open document panels and the one way to open a document. One panel is shown at most; the others are
 * minimised, or hidden behind it and found again as they were left when their record is opened once more.
 */
class DocumentPanels {
  tabs = $state.raw<DocumentPanel[]>([]);
  _activeId = $state.raw<string>();

  readonly active = $derived(this.tabs.find(({ id }) => id === this._activeId));
  readonly item = $derived(this.active?.item);
  readonly isOpen = $derived(this.tabs.length > 0);
  readonly minimized = $derived(this.tabs.filter((panel) => panel.minimized));

  /** The dialogs from which documents were opened. */
  readonly #dialogs = new Map<string, symbol | undefined>();
  /** The dialog from which the shown panel was opened: the panel lies above it for as long as it is there. */
  get dialog() {
    const dialog = this.active && this.#dialogs.get(this.active.id);
    return dialog && layers.has(dialog) ? dialog : undefined;
  }

  readonly #viewers = new Map<string, ViewerHandle>();
  /** What had the focus when a panel opened: it gets it back, and with it the panel in which it lies. */
  readonly #openers = new Map<string, HTMLElement>();

  open(
    item: DocumentRecord,
    type: DocumentPanelType = 'document',
    options: DocumentPanelOptions & NewDocument = {}
  ) {
    const { isNewDocument, newDocumentFile, ...panelOptions } = options;
    const panel = createDocumentPanel({ item, type, options: panelOptions, isNewDocument, newDocumentFile });
    const known = this.tabs.find(({ dedupKey }) => dedupKey !== null && dedupKey === panel.dedupKey);
    const id = known?.id ?? panel.id;
    if (known) {
      const { evidenceTarget = null, assuranceContentTarget = null } = panelOptions;
      // Another version would take the place of what is being edited.
      const target = this.#holdsEdits(id) ? {} : { evidenceTarget, assuranceContentTarget };
      this.updateTab(id, {
        ...panelOptions,
        evidenceTarget: known.evidenceTarget,
        assuranceContentTarget: known.assuranceContentTarget,
        ...target,
        item: { ...known.item, ...item }
      });
    } else this.tabs = [...this.tabs, panel];

    const opener = globalThis.document?.activeElement as HTMLElement | null;
    if (opener && panelAround(opener) !== id) this.#openers.set(id, opener);
    this.#dialogs.set(id, layers.top === panelLayer ? this.dialog : layers.top);
    this.#show(id);
    this.#forgetOldest();
    // The heaviest part of what a PDF waits for is on its way before its viewer is there.
    if (globalThis.Worker && isPdfItem(item))
      void Promise.all([
        fetchPdfEngineFile(),
        import('#core/pdf-engine.ts').then(({ pdfEngine }) => pdfEngine())
      ]).catch(() => {});
  }

  /** The panel that is shown gets another record and, with another type, another viewer. */
  replaceActive(item: DocumentRecord, type: DocumentPanelType) {
    if (this._activeId) this.updateTab(this._activeId, { item, type });
  }

  /** After a change of the record itself: every panel that shows it follows, and keeps what else it knows of it. */
  updateItem(item: DocumentRecord, type: DocumentPanelType = 'document') {
    for (const panel of this.tabs)
      if (isSameRecord(panel, item, type)) this.updateTab(panel.id, { item: { ...panel.item, ...item } });
  }

  updateTab(id: string, patch: Partial<Omit<DocumentPanel, 'id'>>) {
    this.tabs = this.tabs.map((panel) => {
      if (panel.id !== id) return panel;
      const changed = { ...panel, ...patch };
      if (!patch.item && !patch.type) return changed;
      const { item, type, compareWith } = changed;
      const dedupKey = changed.isNewDocument ? null : dedupKeyOf(item, type, compareWith);
      return { ...changed, title: titleOf(item, type), dedupKey };
    });
  }

  setFullscreen(on: boolean, panelId: string) {
    this.updateTab(panelId, { fullscreen: on });
  }

  setPingContext(ping: DocumentPing | null, panelId: string) {
    this.updateTab(panelId, { pingContext: ping });
  }

  /** Turns the small preview of an office document into its editor, once the office service can edit it. */
  promoteOfficeTab(
    id: string,
    { kind, capabilityVerified }: { kind: OfficeKind; capabilityVerified: boolean }
  ) {
    const panel = this.#find(id);
    if (!panel || panel.readOnly || !capabilityVerified || officeKindOf(panel.item) !== kind) return;
    this.updateTab(id, { fullscreen: true, officeFullscreenRequested: true });
  }

  minimize(panelId: string) {
    const below = this.#below(panelId);
    this.updateTab(panelId, { minimized: true });
    if (below) this.#show(below.id);
    else this.#leave(panelId);
  }

  restore(panelId: string) {
    if (this.#find(panelId)) this.#show(panelId);
  }

  /** Answers false when the user keeps the panel for the sake of his edits. */
  async close(panelId: string) {
    if (!(await this.#mayClose(panelId))) return false;
    this.tabs = this.tabs.filter(({ id }) => id !== panelId);
    this.#leave(panelId);
    this.#openers.delete(panelId);
    return true;
  }

  /** Closes the minimised panels, up to the first that the user wants to keep. */
  async closeAll() {
    for (const { id } of this.minimized) if (!(await this.close(id))) return false;
    return true;
  }

  /**
   * Before the company's pages are left: its panels mean nothing to the next company or user.
   * Answers false when the user stays for the sake of his edits.
   */
  async leaveCompany() {
    for (const { id } of this.tabs) if (!(await this.#mayClose(id))) return false;
    this.clear();
    return true;
  }

  clear() {
    this._activeId = undefined;
    this.#keep([]);
  }

  /** Whether edits may be lost with the panels. */
  get holdsEdits() {
    return this.tabs.some(({ id }) => this.#holdsEdits(id));
  }

  /** The dock names the viewer that a panel has, and answers how to forget it. */
  attachViewer(panelId: string, viewer: ViewerHandle) {
    this.#viewers.set(panelId, viewer);
    return () => {
      if (this.#viewers.get(panelId) === viewer) this.#viewers.delete(panelId);
    };
  }

  #find(panelId: string | undefined) {
    return this.tabs.find(({ id }) => id === panelId);
  }

  /** The panel that lies behind the shown one, as the user left it. */
  #below(panelId: string) {
    if (this._activeId !== panelId) return;
    return this.tabs
      .filter(({ id, minimized }) => id !== panelId && !minimized)
      .reduce<DocumentPanel | undefined>(
        (last, panel) => (last && last.lastActiveAt > panel.lastActiveAt ? last : panel),
        undefined
      );
  }

  #show(panelId: string) {
    this.updateTab(panelId, { minimized: false, lastActiveAt: Date.now() });
    this._activeId = panelId;
  }

  /** After a panel went out of sight the user is back where he opened it. */
  #leave(panelId: string) {
    const opener = this.#openers.get(panelId);
    if (this._activeId !== panelId) return;
    const previous = opener && this.#find(panelAround(opener));
    if (previous) this.#show(previous.id);
    else {
      this._activeId = undefined;
      // Nothing hidden may stay out of reach: what holds edits goes to the bar, the rest was only looked at.
      this.#keep(this.tabs.filter(({ id, minimized }) => minimized || this.#holdsEdits(id)));
      this.tabs = this.tabs.map((panel) => ({ ...panel, minimized: true }));
    }
    if (opener) void tick().then(() => opener.focus());
  }

  #forgetOldest() {
    const aside = this.tabs
      .filter(({ id, minimized }) => id !== this._activeId && !minimized && !this.#holdsEdits(id))
      .sort((a, b) => b.lastActiveAt - a.lastActiveAt)
      .slice(keptAside);
    if (aside.length > 0) this.#keep(this.tabs.filter((panel) => !aside.includes(panel)));
  }

  #keep(panels: DocumentPanel[]) {
    this.tabs = panels;
    for (const id of this.#openers.keys()) if (!this.#find(id)) this.#openers.delete(id);
    for (const id of this.#dialogs.keys()) if (!this.#find(id)) this.#dialogs.delete(id);
  }

  #holdsEdits(panelId: string) {
    const viewer = this.#viewers.get(panelId);
    return viewer?.hasUnsavedEdits ? viewer.hasUnsavedEdits() : viewer?.requestClose !== undefined;
  }

  async #mayClose(panelId: string) {
    const viewer = this.#viewers.get(panelId);
    const holdsEdits = this.#holdsEdits(panelId);
    // The user should see what he is asked about.
    if (holdsEdits) this.#show(panelId);
    if (viewer?.requestClose) return viewer.requestClose();
    if (!holdsEdits) return true;
    // What is being saved or sent isn't lost.
    if (!(await savings.end(true))) return false;
    if (!this.#holdsEdits(panelId)) return true;
    return confirmDialog({
      title: translate('preview.discardEdits'),
      message: this.#find(panelId)?.title,
      confirmText: translate('preview.discard'),
      cancelText: translate('confirm.stay'),
      danger: true
    });
  }
}

const panelAround = (element: Element) => element.closest<HTMLElement>('[data-panel]')?.dataset.panel;

export const documentPanels = new DocumentPanels();
/** The same panels, as their viewers see them. */
export const documentTabs = documentPanels;
