export { documentPanels, documentTabs } from './panels.svelte.ts';
export { default as PreviewDock } from './PreviewDock.svelte';
export { default as PanelHeader } from './PanelHeader.svelte';
export { default as PanelWaiting } from './PanelWaiting.svelte';
export { default as PdfSignatures } from './signatures/PdfSignatures.svelte';
export { inspectPdfSignatures, mayBeSigned } from './signatures/inspect.ts';
export { default as TabbedViewer } from './TabbedViewer.svelte';
export { default as PdfDocument } from './PdfDocument.svelte';
export { default as FileView } from './preview/FileView.svelte';
export { PdfView, type EvidenceBox } from './pdf/view.svelte.ts';
export { readEnvelope } from './preview/envelope.ts';
export { drive } from './folder-picker.ts';
export { default as CertificateChoice } from './signing/CertificateChoice.svelte';
export { default as SignaturePicture } from './signing/SignaturePicture.svelte';
export { signPdf } from './signing/sign-pdf.ts';
export { isUsable } from './signing/certificates.ts';
export {
  acquireContentEditSession,
  isRevisionConflict,
  makeContentOperationId,
  readSessionContent,
  saveNodeContent
} from './preview/saves.ts';
export { default as AiExtractedFieldsCard } from './insights/AiExtractedFieldsCard.svelte';
export { toInsights } from './insights/extracted-fields.ts';
export { default as XmlViewer } from './xml/XmlViewer.svelte';
export {
  advicePanelType,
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
export {
  fetchViewers,
  loadComparison,
  loadDocumentPreview,
  loadPreviewDock,
  registerViewers,
  type ViewerHandle,
  type ViewerProps,
  type Viewers
} from './viewers.ts';
