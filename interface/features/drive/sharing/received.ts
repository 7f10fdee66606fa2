import { fileKind, iconOfKind } from '#components/file-look.ts';
import type { IconName } from '#components/icons.ts';
import type { ReceivedShare } from '#contract/share-received.ts';

type Document = Pick<ReceivedShare, 'document'>;
const typeOf = ({ document }: Document) => document.mime_type.toLowerCase().split(';')[0]!.trim();

/** The record that the document panel opens; its content comes by `received_share_id`. */
export function toReceivedDocument(share: ReceivedShare) {
  const { type, name, ...document } = share.document;
  return {
    ...document,
    id: share.id,
    received_share_id: share.id,
    name,
    file_type: type,
    has_file: share.has_file,
    allow_download: document.can_save,
    safe_fiscal_preview: type === 'fiscal_receipt' && typeOf(share) === 'application/json',
    source_company: share.source_company,
    shared_by: share.shared_by,
    message: share.message,
    shared_at: share.shared_at
  };
}

const labels: Record<string, string> = {
  'application/pdf': 'PDF',
  'application/msword': 'DOC',
  'application/vnd.openxmlformats-officedocument.wordprocessingml.document': 'DOCX',
  'application/vnd.ms-excel': 'XLS',
  'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet': 'XLSX',
  'text/csv': 'CSV',
  'application/json': 'JSON',
  'image/jpeg': 'JPG',
  'image/png': 'PNG',
  'image/gif': 'GIF',
  'image/webp': 'WEBP',
  'image/svg+xml': 'SVG'
};

/** "PDF", by the name's ending where it has one. */
export const receivedDocumentTypeLabel = (share: Document) =>
  /\.([^.]+)$/.exec(share.document.name)?.[1]?.toUpperCase() ?? labels[typeOf(share)] ?? '';

export function receivedDocumentIcon(share: Document): IconName {
  const type = share.document.type.toLowerCase();
  const kind = fileKind(receivedDocumentTypeLabel(share));
  if (kind !== 'other') return iconOfKind(kind);
  if (type === 'invoice' || type === 'fiscal_receipt') return 'lucide:receipt';
  return type === 'dispatch_advice' ? 'lucide:truck' : 'lucide:file';
}
