export { documentPanels, documentTabs } from './panels.svelte.ts';
export { default as PreviewDock } from './PreviewDock.svelte';
export { default as PanelHeader } from './PanelHeader.svelte';
export { default as PanelWaiting } from './PanelWaiting.svelte';
export { default as PdfDocument } from './PdfDocument.svelte';
export { default as XmlViewer } from './XmlViewer.svelte';
export {
  createDocumentPanel,
  type DocumentPanel,
  type DocumentPanelOptions,
  type DocumentPanelType,
  type EvidenceTarget
} from './panel.ts';
export {
  isLocalOnlyItem,
  isPdfItem,
  isProtectedDocument,
  officeKindOf,
  type DocumentRecord
} from './record.ts';
export type { ViewerHandle, ViewerProps } from './viewers.ts';
