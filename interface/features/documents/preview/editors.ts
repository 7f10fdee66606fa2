import type { Component } from 'svelte';
import type { DocumentRecord } from '../record.ts';
import type { ViewerHandle, ViewerProps } from '../viewers.ts';

/**
 * The door for editors. One is a component that gets these properties; the preview loads it when the user first
 * edits a document of its kind, mounts it in place of everything else in the panel, and stores what it hands over.
 * While the panel fills the window (`state.fullscreen`) the editor draws its header, too: `PanelHeader` has the window
 * buttons and takes further ones as content. Beside a list the dock draws it.
 */
export type EditorProps = {
  state: ViewerProps['state'];
  active: boolean;
  /**
   * The content on which the edit session begins. It stays the same for as long as the editor lives: not a save,
   * not a rename and not a change of the panel's size loads anything anew.
   */
  file: File;
  /** Hands over bytes to be stored. May be called again at once: the preview refuses a second save meanwhile. */
  onsave: (request: EditorSaveRequest) => void;
  /** Back to the preview, which then shows what was saved last. The editor has asked about unsaved edits by then. */
  onleave: () => void;
};

export type EditorSaveRequest = {
  buffer?: Uint8Array | ArrayBuffer;
  /** The editor's current name for it; the record's own where it is empty. */
  fileName?: string;
  /** The document is stored. The first call of either counts. */
  resolve?: () => void;
  /**
   * It isn't. With the code "REVISION_CONFLICT" somebody else saved meanwhile: this editor can't save any more,
   * and leaves downloading and copying to the user. After any other failure the user may save again.
   */
  reject?: (error: Error & { code?: string }) => void;
};

/** What an editor exports: see `ViewerHandle`. `hasUnsavedEdits` and `requestClose` are asked before a panel closes. */
export type EditorHandle = ViewerHandle;

/** What takes the place of the preview: an editor for one kind of content, or signing on the page of a PDF. */
export type EditingMode = 'pdf' | 'word' | 'excel' | 'signing';
export type Unavailable = 'permission' | 'format' | 'service' | 'session';

export type Editor = {
  load: () => Promise<Component<EditorProps, EditorHandle>>;
  /** Asked before an edit session begins: why this document can't be edited now, or nothing when it can. */
  findObstacle?: (record: DocumentRecord, file: Blob) => Promise<Unavailable | undefined>;
};

/**
 * An editor is offered once it stands here, such as `pdf: { load: async () => (await import('…')).default }`.
 * "signing" gets PDFs that lie outside the drive, too: their signed copy goes to the panel's `onDocumentSigned`.
 */
export const editors: Partial<Record<EditingMode, Editor>> = {
  pdf: { load: async () => (await import('../pdf-editor/PdfEditor.svelte')).default },
  word: {
    load: async () => (await import('../office/word/WordEditor.svelte')).default,
    findObstacle: async (record, file) =>
      (await import('../office/modern-file.ts')).findObstacle('word', record, file)
  },
  excel: {
    load: async () => (await import('../office/sheet/SheetEditor.svelte')).default,
    findObstacle: async (record, file) =>
      (await import('../office/modern-file.ts')).findObstacle('excel', record, file)
  },
  signing: { load: async () => (await import('../signing/SigningEditor.svelte')).default }
};
