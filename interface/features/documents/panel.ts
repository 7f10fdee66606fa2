import type { DocumentPing } from '#core/document-ping.ts';
import { platformProvider } from '#platform/provider.ts';
import { officeKindOf, type DocumentRecord } from './record.ts';
import { titleOf } from './title.ts';

export type DocumentPanelType =
  | 'document'
  | 'drive'
  | 'internal_act'
  | 'sales_invoice'
  | 'purchase_invoice'
  | 'draft_invoice'
  | 'despatch_advice'
  | 'despatch_advice_out'
  | 'receipt_advice'
  | 'fiscal_receipt';

/** Where a reviewed value stands in its document; the boxes are measured from the page's top-left corner, 0 to 1. */
export type EvidenceTarget = { page: number; boxes: unknown[] };

export type DocumentPanelOptions = {
  readOnly?: boolean;
  fullscreen?: boolean;
  canShare?: boolean;
  allowSigning?: boolean;
  onDocumentSigned?: ((...details: unknown[]) => unknown) | null;
  onDeleteCallback?: ((...details: unknown[]) => unknown) | null;
  onEditCallback?: ((...details: unknown[]) => unknown) | null;
  /** Signatures made in this panel carry what proves them for years. */
  longTerm?: boolean;
  pingContext?: DocumentPing | null;
  evidenceTarget?: EvidenceTarget | null;
  /** The version of the file in which the value was read; a newer one may not have it there. */
  assuranceContentTarget?: { content_version_id: string } | null;
  /** A second record, shown beside the first. */
  compareWith?: DocumentRecord | null;
};

export type DocumentPanel = Required<DocumentPanelOptions> & {
  id: string;
  item: DocumentRecord;
  type: DocumentPanelType;
  /** The opener asked for a framed panel, also for what would open fullscreen by itself. */
  fullscreenExplicitlyDisabled: boolean;
  /** An office document that wants to open in its editor. */
  officeFullscreenRequested: boolean;
  isNewDocument: boolean;
  newDocumentFile: File | null;
  /** The panel's record is being loaded for it. */
  loading: boolean;
  error: string | null;
  minimized: boolean;
  openedAt: number;
  lastActiveAt: number;
  title: string;
  /** Equal for panels that show the same; a second one isn't opened. */
  dedupKey: string | null;
};

type NewPanel = {
  item: DocumentRecord;
  type?: DocumentPanelType;
  options?: DocumentPanelOptions;
  isNewDocument?: boolean;
  newDocumentFile?: File | null;
  runtimePlatform?: string;
  viewportWidth?: number;
};

export function createDocumentPanel({
  item,
  type = 'document',
  options = {},
  isNewDocument = false,
  newDocumentFile = null,
  runtimePlatform = platformProvider.runtime,
  viewportWidth = globalThis.innerWidth
}: NewPanel): DocumentPanel {
  const openedAt = Date.now();
  const readOnly = Boolean(options.readOnly);
  const compareWith = options.compareWith ?? null;
  const isOffice = officeKindOf(item) !== null;
  // A phone has no room for an office editor; a window of the desktop can be made larger.
  const isCompactWindow = runtimePlatform === 'web' && viewportWidth < 720;
  return {
    id: crypto.randomUUID(),
    item,
    type,
    compareWith,
    // Two documents side by side need the whole width. An office document fills the window only to be edited.
    fullscreen: !(readOnly && isOffice) && (options.fullscreen ?? compareWith !== null),
    fullscreenExplicitlyDisabled: options.fullscreen === false,
    officeFullscreenRequested: !readOnly && !isCompactWindow && isOffice && options.fullscreen !== false,
    readOnly,
    canShare: options.canShare !== false,
    isNewDocument,
    newDocumentFile,
    allowSigning: Boolean(options.allowSigning),
    onDocumentSigned: options.onDocumentSigned ?? null,
    onDeleteCallback: options.onDeleteCallback ?? null,
    onEditCallback: options.onEditCallback ?? null,
    longTerm: Boolean(options.longTerm),
    pingContext: options.pingContext ?? null,
    evidenceTarget: options.evidenceTarget ?? null,
    assuranceContentTarget: options.assuranceContentTarget ?? null,
    loading: false,
    error: null,
    minimized: false,
    openedAt,
    lastActiveAt: openedAt,
    title: titleOf(item, type),
    dedupKey: isNewDocument ? null : dedupKeyOf(item, type, compareWith)
  };
}

/** Records of one family share their ids; those of different families may meet by chance. */
const families: Record<DocumentPanelType, string> = {
  document: 'file',
  drive: 'file',
  internal_act: 'file',
  sales_invoice: 'invoice',
  purchase_invoice: 'invoice',
  draft_invoice: 'invoice',
  despatch_advice: 'despatch',
  despatch_advice_out: 'despatch',
  receipt_advice: 'receipt',
  fiscal_receipt: 'fiscal-receipt'
};

/** What other companies share lies in their stores, where ids are given anew. */
const sourceOf = (item: DocumentRecord, type: DocumentPanelType) =>
  item.received_share_id ? `received-${families[type]}` : families[type];

export const isSameRecord = (
  panel: Pick<DocumentPanel, 'item' | 'type'>,
  item: DocumentRecord,
  type: DocumentPanelType
) =>
  item.id !== undefined &&
  panel.item.id === item.id &&
  sourceOf(panel.item, panel.type) === sourceOf(item, type);

export function dedupKeyOf(
  item: DocumentRecord,
  type: DocumentPanelType,
  compareWith: DocumentRecord | null
) {
  // Two panels of one file on the user's computer would refuse each other's edits.
  if (item.viewer_id) return `viewer:${item.viewer_id}`;
  if (item.id === undefined) return null;
  const compared = compareWith ? [sourceOf(compareWith, type), compareWith.id] : [];
  return [sourceOf(item, type), item.id, ...compared].join(':');
}

/** The panel that shows a dispatch or receipt advice; which it is says its record, not who opens it. */
export const advicePanelType = (advice: { doc_kind?: string; direction?: string }): DocumentPanelType =>
  advice.doc_kind === 'RECEIPT'
    ? 'receipt_advice'
    : advice.direction === 'OUT'
      ? 'despatch_advice_out'
      : 'despatch_advice';
