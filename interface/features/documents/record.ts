/** Any record that a feature shows as a document. Each kind has fields of its own; these are the ones read here. */
export type DocumentRecord = {
  id?: string | number;
  name?: string;
  file_type?: string | null;
  mime_type?: string | null;
  content_type?: string | null;
  type?: string | null;
  kind?: string | null;
  e_invoice_id?: string | number | null;
  /** Set where another company shares the document. */
  received_share_id?: string | null;
  /** Of a PDF on the user's own computer, by which the host puts an edited one back in its place. */
  viewer_id?: string;
  workspace?: { provider?: string | null } | null;
  [field: string]: unknown;
};

type Maybe = DocumentRecord | null;

const normalise = (value: unknown) => (typeof value === 'string' ? value.trim().toLowerCase() : '');
const extensionOf = (record: Maybe) =>
  String(record?.name ?? '')
    .split('.')
    .pop()!
    .toLowerCase();
const mediaTypeOf = (record: Maybe) => String(record?.mime_type || record?.content_type || '').toLowerCase();

/** What only the exchange, the tax office or the system itself may write. */
const protectedTypes = new Set([
  'internal_act',
  'sales_invoice',
  'purchase_invoice',
  'despatch_advice',
  'despatch_advice_out',
  'receipt_advice'
]);

/** Such a document can be read but not edited. */
export function isProtectedDocument(record: Maybe = {}, panelType: string | null = null) {
  const kind = normalise(record?.kind).replaceAll('_', '-');
  return (
    record?.is_generated === true ||
    record?.is_fiscal === true ||
    String(record?.e_invoice_id ?? '').trim() !== '' ||
    kind === 'fiscal-receipt' ||
    kind === 'eotpremnica' ||
    protectedTypes.has(normalise(panelType)) ||
    protectedTypes.has(normalise(record?.type))
  );
}

export const isPdfItem = (record: Maybe = {}) =>
  extensionOf(record) === 'pdf' ||
  normalise(record?.file_type).replace(/^\./, '') === 'pdf' ||
  mediaTypeOf(record).includes('pdf');

export type OfficeKind = 'xlsx' | 'docx' | 'pptx';

const officeKinds: [OfficeKind, extensions: string[], mediaTypes: string[]][] = [
  ['xlsx', ['xlsx', 'xls'], ['spreadsheet', 'ms-excel']],
  ['docx', ['docx', 'doc'], ['wordprocessing', 'msword']],
  ['pptx', ['pptx', 'pptm', 'potx', 'potm', 'ppsx', 'ppsm'], ['presentationml', 'ms-powerpoint']]
];

export function officeKindOf(record: Maybe): OfficeKind | null {
  const endings = [extensionOf(record), String(record?.file_type ?? '').toLowerCase()];
  const mediaType = mediaTypeOf(record);
  const found = officeKinds.find(
    ([, extensions, mediaTypes]) =>
      extensions.some((extension) => endings.includes(extension)) ||
      mediaTypes.some((part) => mediaType.includes(part))
  );
  return found?.[0] ?? null;
}

/** A file that lies in the company's own drive alone: neither received nor kept by another provider. */
export function isLocalOnlyItem(record: Maybe = {}) {
  if (!record || record.received_share_id || record.is_google_native === true) return false;
  if (record.google_drive_id || record.google_drive_web_link || record.google_drive_mime) return false;
  if (normalise(record.mime_type ?? record.content_type).startsWith('application/vnd.google-apps.'))
    return false;
  return [
    record.provider,
    record.workspace_provider,
    record.storage_provider,
    record.workspace?.provider
  ].every((provider) => ['', 'local'].includes(normalise(provider)));
}
