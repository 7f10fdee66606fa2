import {
  applyStyle,
  clearTextColor,
  createStyleResolver,
  insertTable,
  setFontFamily,
  setFontSize,
  setHighlight,
  setTextColor
} from '@eigenpal/docx-editor-core/prosemirror';
import { getCachedNumberingMap } from '@eigenpal/docx-editor-core/docx';
import { setGoogleFontsEnabled } from '@eigenpal/docx-editor-core/utils';
import { DocxEditor, type DocxEditorRef } from '@eigenpal/docx-editor-react';
import { Plugin, TextSelection, type Command } from 'prosemirror-state';
import type { EditorView } from 'prosemirror-view';
import { createElement } from 'react';
import { createRoot } from 'react-dom/client';
import { withoutBoxLines } from '#documents/word/box-lines.ts';
import type { NewRelation } from '#documents/word/new-relations.ts';
import type { PreparedWord } from '#documents/word/word-package.ts';
import { translate } from '#core/language.svelte.ts';
import { reportError } from '#core/toasts.svelte.ts';
import { readPicture } from '../../pdf-editor/picture.ts';
import type { Edits } from '../../edits.svelte.ts';
import { runEngine } from '../engines.ts';
import { completeTables } from './complete-tables.ts';
import { DocumentLists } from './document-lists.ts';
import { menusGone } from '../menus-gone.ts';
import { findText, type Found } from './find-text.ts';
import { followCursor } from './follow-cursor.ts';
import { fontsAsDrawn, keptAround, lookGoesOn, plainBreaks } from './typed-text.ts';
import {
  chartGuard,
  escapeToTools,
  firstTextPlace,
  isInTextBox,
  noteGuard,
  plainAmongDeleted,
  plainMarks,
  tableLineGuard,
  textBoxGuard
} from './guard.ts';
import { exactColumns } from './table-columns.ts';
import { tabAddsRow } from './table-commands.ts';
import { wholeControls } from './line-controls.ts';
import { lineKeys } from './line-keys.ts';
import { offeredStyles, plainLook, readLook, type Look } from './look.ts';
import { cellsInStyle } from './styled-cells.ts';
import { countedNotes, countNotesAtStart, plainBehindNotes } from './note-numbers.ts';
import { pasting } from './pasted.ts';
import { newRelation } from './pasted-look.ts';
import { cellsAsBefore, savedFormats, standingAsBefore, unnumberedIn } from './paragraph-formats.ts';
import { marginsAt, marginsPlugin, roomAt, setMargins, type Margins } from './margins.ts';

// Fonts that this machine lacks would be asked for outside.
setGoogleFontsEnabled(false);

const twipsPerPixel = 15;
/** In pixels: of most pages, and what stays free beside one. */
const [usualWidth, besidePage] = [816, 32];

/**
 * The library writes headers in another way once they have changed, such as text boxes in paragraphs of their own. So they
 * change right away and stay as they are, or that would seem to be the user's edit.
 */
function touch({ state, dispatch }: EditorView) {
  const place = firstTextPlace(state.doc);
  if (place === undefined) return;
  dispatch(
    state.tr
      .insertText(' ', place)
      .delete(place, place + 1)
      .setMeta('addToHistory', false)
  );
}

const firstWords = (text: string) =>
  text.length > 50 ? `${text.slice(0, 50).replace(/\s+\S*$/, '')}…` : text;

/** The open Word document: what the toolbar shows of it, and what the user does to it. */
export class WordDocument {
  readonly #edits: Edits;
  #editor: DocxEditorRef | null = null;
  #prepared?: PreparedWord;
  /** The document as the library wrote it before any edit; what differs from it later is the user's. */
  #opened?: Uint8Array;
  #unnumberedBefore: string[] = [];
  readonly #lists = new DocumentLists(() => this.#editor!.getDocument()!.package.numbering!);
  readonly #readStyles = () => this.#editor!.getDocument()!.package.styles;
  /** Headers and footers are documents of their own, of which the library doesn't tell when they change. */
  readonly #headers = new WeakMap<EditorView, EditorView['state']['doc']>();

  isReady = $state(false);
  hasFailed = $state(false);
  look = $state.raw<Look>(plainLook);
  styles = $state.raw<{ id: string; name: string }[]>([]);
  zoom = $state(1);
  #pageWidth = $state(usualWidth);
  /** What the widest page takes, so that it can be scrolled into sight. */
  readonly width = $derived(this.#pageWidth * this.zoom);

  isFinding = $state(false);
  isSearching = false;
  searched = $state('');
  matches = $state.raw<Found[]>([]);
  currentMatch = $state(0);

  constructor(edits: Edits) {
    this.#edits = edits;
  }

  /** Draws the document into an element, and answers how it is taken away again. */
  draw(host: HTMLElement, prepared: PreparedWord) {
    this.#prepared = prepared;
    this.zoom = Math.min(1, (host.clientWidth - besidePage) / usualWidth);
    const root = createRoot(host);
    root.render(
      createElement(DocxEditor, {
        ref: (editor) => void (this.#editor = editor),
        documentBuffer: prepared.shown,
        initialZoom: this.zoom,
        showToolbar: false,
        showFileOpen: false,
        showOutlineButton: false,
        showZoomControl: false,
        commentsSidebarOpen: false,
        disableFindReplaceShortcuts: true,
        externalPlugins: [
          textBoxGuard(this.#tellOfTextBox),
          chartGuard(),
          plainMarks(),
          plainAmongDeleted(),
          tableLineGuard(),
          tabAddsRow(),
          wholeControls(),
          lineKeys(host, () => this.#editor!),
          followCursor(host, () => this.#editor),
          escapeToTools(host),
          keptAround(),
          fontsAsDrawn(this.#readStyles),
          standingAsBefore(),
          cellsAsBefore(),
          cellsInStyle(() => this.#editor!.getDocument()!.package),
          savedFormats(this.#lists, this.#readStyles),
          exactColumns(),
          noteGuard(host, () => reportError('officeEditor.noteKept')),
          plainBehindNotes(),
          countedNotes(),
          lookGoesOn(),
          plainBreaks(),
          pasting(this.#lists, this.#readStyles),
          marginsPlugin(() => this.#editor!, this.#edits.add),
          this.#observer()
        ],
        i18n: {
          errors: { loadingDocument: translate('preview.loadingDocument') },
          viewer: { pageIndicator: '{current} / {total}' },
          hyperlinkPopup: {
            displayTextPlaceholder: translate('officeEditor.linkText'),
            copyLink: translate('officeEditor.copyLink'),
            editLink: translate('officeEditor.editLink'),
            removeLink: translate('officeEditor.removeLink')
          },
          headerFooter: {
            header: translate('officeEditor.header'),
            footer: translate('officeEditor.footer'),
            options: translate('officeEditor.insert'),
            insertPageNumber: translate('officeEditor.pageNumber'),
            insertTotalPages: translate('officeEditor.pageCount'),
            remove: `${translate('common.delete')}: {label}`,
            closeEditing: translate('common.close')
          }
        },
        onError: (error) => {
          console.error('[DocumentEditor]', error);
          if (!this.isReady) this.hasFailed = true;
        }
      })
    );
    const watched = ['keydown', 'keyup', 'click', 'drop', 'paste'];
    for (const event of watched) document.addEventListener(event, this.#readHeaders);
    return () => {
      for (const event of watched) document.removeEventListener(event, this.#readHeaders);
      root.unmount();
    };
  }

  get #headerViews() {
    return [...(this.#editor?.getEditorRef()?.getHfPmViews().values() ?? [])];
  }

  #lastFocused?: EditorView;
  readonly #readHeaders = () => {
    if (!this.isReady) return;
    this.#lastFocused =
      [this.#view, ...this.#headerViews].find((view) => view.hasFocus()) ?? this.#lastFocused;
    for (const view of this.#headerViews) {
      const { doc } = view.state;
      if (this.#headers.has(view) && this.#headers.get(view) !== doc) this.#edits.add();
      this.#headers.set(view, doc);
    }
  };

  /** Hears of every change of the text and of the selection. */
  #observer() {
    return new Plugin({
      view: () => {
        void this.#begin();
        return {
          update: (next, before) => {
            if (!this.isReady) return;
            if (!next.state.doc.eq(before.doc)) this.#edits.add();
            this.#read(next);
          }
        };
      }
    });
  }

  async #begin() {
    if (this.#opened) return;
    // Once the text is there, the library still has to take it over.
    while (!this.#editor?.getAgent()) await new Promise(requestAnimationFrame);
    this.#pageWidth = Math.max(usualWidth, ...(this.#layout?.pages.map(({ size }) => size.w) ?? []));
    completeTables(this.#view, this.#editor.getDocument()!.package);
    countNotesAtStart(this.#view);
    for (const header of this.#headerViews) {
      touch(header);
      // The library gives plugins to the text alone.
      const plugins = [...header.state.plugins, textBoxGuard(this.#tellOfTextBox)];
      header.updateState(header.state.reconfigure({ plugins }));
    }
    this.#unnumberedBefore = this.#unnumbered();
    this.#opened = await this.#write();
    this.styles = offeredStyles(this.#styles).map(({ styleId, name }) => ({
      id: styleId,
      name: name ?? styleId
    }));
    const { state, dispatch } = this.#view;
    const place = firstTextPlace(state.doc);
    if (place !== undefined && isInTextBox(state.doc, state.selection.from))
      dispatch(state.tr.setSelection(TextSelection.create(state.doc, place)));
    this.isReady = true;
    this.#read(this.#view);
    this.#readHeaders();
  }

  #hasTold = false;
  /** Once is enough; people notice themselves that nothing appears. */
  readonly #tellOfTextBox = () => {
    if (this.#hasTold || !this.isReady) return;
    this.#hasTold = true;
    reportError('officeEditor.textBoxKept');
  };

  get #styles() {
    return createStyleResolver(this.#editor?.getDocument()?.package.styles);
  }

  get #layout() {
    return this.#editor?.getEditorRef()?.getLayout();
  }

  get #view() {
    return this.#editor!.getEditorRef()!.getView()!;
  }

  #read({ state }: EditorView) {
    this.look = readLook(state, this.#styles);
  }

  async #write() {
    const docx = await this.#editor?.save({ selective: false });
    if (!docx) throw new Error('Document editor is not ready');
    return new Uint8Array(docx);
  }

  /** The document with all edits so far, and all that the library can't show. */
  write = () => this.#bringIn('saveWord');
  /** What is to be seen, also where `write` refuses to save it. */
  writeCopy = () => this.#bringIn('copyWord');

  async #bringIn(engine: 'saveWord' | 'copyWord') {
    const { original } = this.#prepared!;
    // Of the same moment as the document: the user may go on while it is written.
    const added = this.#newRelations;
    const unnumbered = { opened: this.#unnumberedBefore, edited: this.#unnumbered() };
    const edited = await this.#write();
    return runEngine(engine, original, this.#opened!, edited, this.#lists.added, added, unnumbered);
  }

  /** How a paragraph begins and on which page it stands; those of headers and footers stand on many. */
  placeOf(paragraph: string) {
    const { text, at } = this.#find(paragraph, this.#view) ?? {};
    const page = this.#layout?.pages.find(({ fragments }) =>
      fragments.some(({ pmStart = Infinity, pmEnd = 0 }) => pmStart <= at! && at! < pmEnd)
    );
    const inHeader = this.#headerViews.map((view) => this.#find(paragraph, view)?.text).find(Boolean);
    return { text: text ?? inHeader ?? '', page: page?.number };
  }

  #find(paragraph: string, { state }: EditorView) {
    let text = '';
    let found: number | undefined;
    state.doc.descendants((node, at) => {
      if (found !== undefined && text) return false;
      // An empty one is named by the words before it, or else behind it.
      if (node.isTextblock) text = withoutBoxLines(node.textContent).trim() || text;
      if (node.attrs.paraId === paragraph) found = at;
      return true;
    });
    return found === undefined ? undefined : { text: firstWords(text), at: found };
  }

  #unnumbered = () => unnumberedIn(this.#view.state.doc, this.#readStyles());

  get #newRelations() {
    const added: NewRelation[] = [];
    for (const { state } of [this.#view, ...this.#headerViews])
      state.doc.descendants((node) => {
        for (const { attrs } of [node, ...node.marks])
          if (String(attrs.rId).startsWith(newRelation))
            added.push({ id: attrs.rId, address: attrs.src ?? attrs.href });
      });
    return added;
  }

  // ---- What the toolbar does

  /** The text, or the header or footer in which the user was last. */
  get #current() {
    return this.#headerViews.find((header) => header === this.#lastFocused) ?? this.#view;
  }

  run = (command: Command) => {
    const view = this.#current;
    command(view.state, view.dispatch);
    this.#readHeaders();
    void this.focus(view);
  };

  focus = async (view?: EditorView) => {
    if (await menusGone()) (view ?? this.#current).focus();
  };

  /** A right click is about what lies there, so the cursor goes along, unless that is selected. */
  goTo({ target, clientX, clientY }: MouseEvent) {
    if (!(target instanceof Element)) return;
    const { pmStart, pmEnd } = target.closest<HTMLElement>('[data-pm-start]')?.dataset ?? {};
    const { ranges, empty } = this.#current.state.selection;
    // Of selected cells each is a range.
    if (!empty && ranges.some(({ $from, $to }) => Number(pmStart) < $to.pos && Number(pmEnd) > $from.pos))
      return;
    const click = { clientX, clientY, bubbles: true, cancelable: true };
    for (const kind of ['mousedown', 'mouseup']) target.dispatchEvent(new MouseEvent(kind, click));
  }

  get selectedText() {
    const { doc, selection } = this.#view.state;
    return doc.textBetween(selection.from, selection.to, ' ');
  }

  /** The browser lets a page copy, but wants to be asked before it pastes. */
  cut = () => this.#copyBy('cut');
  copy = () => this.#copyBy('copy');
  async #copyBy(command: 'cut' | 'copy') {
    await this.focus();
    document.execCommand(command);
    this.#readHeaders();
  }
  async paste() {
    const view = this.#current;
    const [item] = await navigator.clipboard.read();
    const isHtml = item?.types.includes('text/html');
    const text = await (await item?.getType(isHtml ? 'text/html' : 'text/plain'))?.text();
    if (!text) return;
    if (isHtml) view.pasteHTML(text);
    else view.pasteText(text);
    this.#readHeaders();
    await this.focus(view);
  }

  undo = () => void this.#editor?.getEditorRef()?.undo();
  redo = () => void this.#editor?.getEditorRef()?.redo();

  setStyle(id: string) {
    const { numbering } = this.#editor!.getDocument()!.package;
    this.run(
      applyStyle(id, {
        ...this.#styles.resolveParagraphStyle(id),
        numbering: numbering ? getCachedNumberingMap(numbering) : null
      })
    );
  }

  setFont = (name: string) => this.run(setFontFamily(name));
  setSize = (points: number) => this.run(setFontSize(points * 2));
  setColor = (color: string) =>
    this.run(color === '#000000' ? clearTextColor : setTextColor({ rgb: color.slice(1) }));
  setHighlight = (name: string) => this.run(setHighlight(name));

  insertTable = (rows: number, columns: number) => this.run(insertTable(rows, columns));

  get margins(): Margins {
    return marginsAt(this.#editor!, this.#view.state);
  }

  /** Answers whether the text still has room between them. */
  setMargins(margins: Margins) {
    const fits = setMargins(this.#editor!, margins);
    if (fits) void this.focus();
    return fits;
  }

  async placePicture(file: File) {
    const room = roomAt(this.#editor!, this.#view.state);
    const { data, mimeType, width, height } = await readPicture(file, {
      width: room.width / twipsPerPixel,
      height: room.height / twipsPerPixel
    });
    const { toBase64 } = await import('#documents/base64.ts');
    const attributes = {
      src: `data:${mimeType};base64,${toBase64(new Uint8Array(data))}`,
      alt: file.name,
      width,
      height,
      rId: newRelation + crypto.randomUUID(),
      wrapType: 'inline',
      displayMode: 'inline'
    };
    this.run((state, dispatch) => {
      const picture = state.schema.nodes.image!.create(attributes);
      dispatch?.(state.tr.replaceSelectionWith(picture, false).scrollIntoView());
      return true;
    });
  }

  zoomTo = (zoom: number) => {
    this.zoom = Math.min(3, Math.max(0.25, zoom));
    this.#editor?.setZoom(this.zoom);
    void this.focus();
  };

  // ---- Finding

  find = (text: string) => {
    this.searched = text;
    this.matches = findText(this.#view.state.doc, text);
    if (this.matches.length > 0) this.showMatch(0);
  };

  showMatch = (index: number) => {
    const count = this.matches.length;
    if (!count) return;
    this.currentMatch = (index + count) % count;
    const { from, to } = this.matches[this.currentMatch]!;
    this.#editor!.highlightRange(from, to);
  };

  endSearch = () => {
    this.matches = [];
    this.searched = '';
    const { state, dispatch } = this.#view;
    dispatch(state.tr.setSelection(TextSelection.create(state.doc, state.selection.from)));
  };
}
