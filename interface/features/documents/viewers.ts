import type { Component } from 'svelte';
import { fetchPdfEngineFile } from '#core/pdf-engine-file.ts';
import type { DocumentPanel, DocumentPanelType } from './panel.ts';

/** What a viewer is given: its panel, and whether it is the one that is shown. */
export type ViewerProps = { state: DocumentPanel & { readonly isOpen: boolean }; active: boolean };

/** What a viewer may offer to the dock, each as an exported function. */
export type ViewerHandle = {
  /** Whether edits would be lost with the viewer; asked without a word to the user. */
  hasUnsavedEdits?: () => boolean;
  /** May the panel close now? The viewer itself asks the user about unsaved edits. */
  requestClose?: () => boolean | Promise<boolean>;
  /** Prints the document as it stands. Without it the panel offers no printing. */
  printPreview?: () => unknown;
};

type Viewer = Component<ViewerProps, ViewerHandle>;

/** The kinds of panels; one that compares two documents has a viewer of its own. */
type ViewerKind = DocumentPanelType | 'comparison';
export type Viewers = Partial<Record<ViewerKind, () => Promise<Viewer>>>;

export const loadDocumentPreview = () =>
  import('./preview/DocumentPreview.svelte').then((module) => module.default);
export const loadComparison = () =>
  import('./comparison/ComparisonViewer.svelte').then((module) => module.default);
/** What shows the open documents; it comes with the first of them. */
export const loadPreviewDock = () => import('./PreviewDock.svelte').then((module) => module.default);

/** On a slow line a PDF would wait longer for all that draws it than for itself: that comes before the first is opened. */
export async function fetchViewers() {
  await Promise.all([loadPreviewDock(), loadDocumentPreview()]);
  await Promise.all([fetchPdfEngineFile('low'), import('#core/pdf-engine.ts')]);
}

const viewers: Viewers = {};

/** Says how to load a kind's viewer. Its code comes with the first document of that kind. */
export const registerViewers = (more: Viewers) => void Object.assign(viewers, more);

export function viewerOf({
  type,
  compareWith,
  newDocumentFile
}: Pick<DocumentPanel, 'type' | 'compareWith' | 'newDocumentFile'>) {
  // A file of the user's own, that lies nowhere here.
  if (newDocumentFile) return loadDocumentPreview;
  return viewers[compareWith ? 'comparison' : type];
}
