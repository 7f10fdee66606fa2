import type { Component } from 'svelte';
import { loadDraftInvoiceViewer, loadInvoiceViewer } from '#features/invoices/index.ts';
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

/** Which viewer shows a panel, by the panel's type. Its code loads with the first document of that kind. */
const viewers: Partial<Record<DocumentPanelType | 'comparison' | 'file', () => Promise<Viewer>>> = {
  file: () => import('./FileViewer.svelte').then((module) => module.default),
  sales_invoice: openInvoiceViewer,
  purchase_invoice: openInvoiceViewer,
  draft_invoice: () => loadDraftInvoiceViewer()
};

/** Looks the loader up when it is called: the features import each other, and either may come first. */
function openInvoiceViewer() {
  return loadInvoiceViewer();
}

export function viewerOf({
  type,
  compareWith,
  newDocumentFile
}: Pick<DocumentPanel, 'type' | 'compareWith' | 'newDocumentFile'>) {
  if (newDocumentFile) return viewers.file;
  return viewers[compareWith ? 'comparison' : type];
}
