/*
 * Decides from a record's fields alone, before anything is fetched, whether its document is shown
 * at once, only after a question, or not at all. The kind is worked out first, from fiscal marks,
 * the PDF check, the name's extension and the media types, and then weighed together with the size
 * and the limit. A document of unknown size normally needs a question; certain received shares and
 * internal acts with one exact form of path are excepted. The functions share only constant tables
 * and change nothing.
 */
import { isPdfItem, type DocumentRecord } from '../record.ts';

/** What a document holds, which picks the view for it. */
export type PreviewKind = 'fiscal' | 'pdf' | 'image' | 'word' | 'excel' | 'presentation' | 'text' | 'xml';

export type PreviewDecision = {
  /** Show it, ask before it is fetched, or fetch nothing. */
  action: 'preview' | 'confirm' | 'metadata';
  /**
   * Goes with the action: "allowed" with a preview, "large" and "unknown-size" with a question,
   * the other two with metadata.
   */
  reason: 'allowed' | 'large' | 'unknown-size' | 'missing-content' | 'unsupported-type';
  /**
   * Null where no view fits. It is filled in for missing content, too, if the record names a kind.
   */
  kind: PreviewKind | null;
  /**
   * Null means unknown; zero is a known size.
   */
  sizeBytes: number | null;
  limitBytes: number;
};

/**
 * 50 MiB, or 52,428,800 bytes.
 */
const defaultLimit = 50 * 1024 * 1024;

/**
 * Written in lower case and without the dot, as the lookups compare them. The order of the keys is
 * also the order in which kinds are tried.
 */
const extensions: Record<Exclude<PreviewKind, 'fiscal'>, string[]> = {
  pdf: ['pdf'],
  image: ['jpg', 'jpeg', 'png', 'gif', 'webp', 'bmp', 'svg', 'avif', 'tif', 'tiff', 'heic', 'heif'],
  word: ['docx', 'doc', 'docm', 'dotx', 'odt', 'rtf'],
  excel: ['xlsx', 'xls', 'xlsm', 'xltx', 'ods'],
  presentation: ['pptx', 'ppt', 'pptm', 'potx', 'potm', 'ppsx', 'ppsm', 'odp'],
  text: ['txt', 'csv', 'tsv', 'md', 'log', 'json', 'html', 'htm', 'ini', 'yaml', 'yml', 'eml', 'ics', 'vcf'],
  xml: ['xml', 'xsd', 'xsl']
};

const openXml = 'application/vnd.openxmlformats-officedocument';
const openDocument = 'application/vnd.oasis.opendocument';
/**
 * Entries must be in lower case, because they are compared with normalised types; hence
 * "macroenabled". Images need no list: whatever starts with "image/" fits them.
 */
const mediaTypes: Record<Exclude<PreviewKind, 'fiscal' | 'image'>, string[]> = {
  pdf: ['application/pdf', 'application/x-pdf'],
  word: [
    'application/msword',
    `${openXml}.wordprocessingml.document`,
    'application/vnd.ms-word.document.macroenabled.12',
    `${openXml}.wordprocessingml.template`,
    `${openDocument}.text`,
    'application/rtf',
    'text/rtf'
  ],
  excel: [
    'application/vnd.ms-excel',
    `${openXml}.spreadsheetml.sheet`,
    'application/vnd.ms-excel.sheet.macroenabled.12',
    `${openXml}.spreadsheetml.template`,
    `${openDocument}.spreadsheet`
  ],
  presentation: [
    'application/vnd.ms-powerpoint',
    `${openXml}.presentationml.presentation`,
    `${openXml}.presentationml.slideshow`,
    `${openXml}.presentationml.template`,
    'application/vnd.ms-powerpoint.presentation.macroenabled.12',
    'application/vnd.ms-powerpoint.slideshow.macroenabled.12',
    'application/vnd.ms-powerpoint.template.macroenabled.12',
    `${openDocument}.presentation`
  ],
  text: [
    'text/plain',
    'text/csv',
    'text/tab-separated-values',
    'text/markdown',
    'text/html',
    'text/calendar',
    'text/vcard',
    'text/x-log',
    'text/yaml',
    'application/json',
    'application/yaml',
    'message/rfc822'
  ],
  xml: ['application/xml', 'text/xml']
};
/** Office files are ZIP archives, and some systems call them so. */
const zipped: PreviewKind[] = ['word', 'excel', 'presentation'];
/**
 * Types that say nothing about the content. They fit whatever kind an extension gives, but never
 * name a kind themselves.
 */
const generic = new Set(['', 'application/octet-stream', 'binary/octet-stream', 'application/download']);

/**
 * Drops parameters and case, so "Application/ZIP; charset=binary" is compared as
 * "application/zip".
 */
const normalise = (mediaType: unknown) =>
  String(mediaType ?? '')
    .split(';')[0]!
    .trim()
    .toLowerCase();

export function decidePreview(
  record: DocumentRecord = {},
  options: { limitBytes?: number } = {}
): PreviewDecision {
  // A missing, NaN or infinite limit gives the default, and a negative one becomes 0, which lets
  // only empty files through without a question.
  const limitBytes = Number.isFinite(options.limitBytes) ? Math.max(0, options.limitBytes!) : defaultLimit;
  const kind = previewKindOf(record);
  const sizeBytes = sizeOf(record);
  const decide = (action: PreviewDecision['action'], reason: PreviewDecision['reason']) => ({
    action,
    reason,
    kind,
    sizeBytes,
    limitBytes
  });

  // As text, false, "false", 0 and "0" all match, while an absent field becomes "undefined" and
  // passes: only an explicit denial counts.
  if (['false', '0'].includes(String(record.has_file))) return decide('metadata', 'missing-content');
  if (!kind) return decide('metadata', 'unsupported-type');
  if (sizeBytes === null) {
    // Without a size the limit can't be applied, so only two cases skip the question: received
    // shares that are fiscal or PDF and also generated or recognised as a PDF item, and internal
    // acts.
    const isReceived = record.received_share_id && (record.is_generated === true || isPdfItem(record));
    const isTrusted =
      (isReceived && (kind === 'fiscal' || kind === 'pdf')) || isInternalActPreview(record, kind);
    return isTrusted ? decide('preview', 'allowed') : decide('confirm', 'unknown-size');
  }
  return sizeBytes > limitBytes ? decide('confirm', 'large') : decide('preview', 'allowed');
}

/**
 * Null and empty values are sorted out before Number, which would turn them into a known size of
 * 0. Numeric text such as "10" counts; negative or unreadable values are unknown.
 */
function sizeOf({ size_bytes: size }: DocumentRecord) {
  if (size === null || size === undefined || size === '') return null;
  const bytes = Number(size);
  return Number.isFinite(bytes) && bytes >= 0 ? bytes : null;
}

export function previewKindOf(record: DocumentRecord = {}): PreviewKind | null {
  if (isFiscalReceipt(record)) return 'fiscal';
  if (isPdfItem(record)) return 'pdf';
  // Takes what follows the last dot, unless it contains a blank: "Ugovor br. 7" has no extension,
  // while "Dopis 12.03" has "03", which no kind knows.
  const extension = /\.([^.\s]+)$/.exec(record.name ?? '')?.[1]?.toLowerCase();
  const said = [record.mime_type, record.content_type].filter(Boolean) as string[];
  if (extension) {
    const kind = kindOfExtension(extension);
    // An unknown extension ends the search with null, without asking the media types. Where none
    // are given, the extension is enough.
    return kind && said.every((mediaType) => mimeFitsKind(mediaType, kind)) ? kind : null;
  }
  const fileType = String(record.file_type ?? '')
    .trim()
    .replace(/^\./, '')
    .toLowerCase();
  // The first source that names a kind wins: file_type, then mime_type, then content_type.
  return kindOfExtension(fileType) ?? said.map(kindOfMediaType).find((kind) => kind !== null) ?? null;
}

const isFiscalReceipt = ({ safe_fiscal_preview: isSafe, kind }: DocumentRecord) =>
  isSafe === true || /^\s*fiscal[-_]receipt\s*$/i.test(String(kind ?? ''));

const kinds = Object.keys(extensions) as Exclude<PreviewKind, 'fiscal'>[];
const kindOfExtension = (extension: string) =>
  kinds.find((kind) => extensions[kind].includes(extension)) ?? null;
/**
 * A bare ZIP type would fit all three Office kinds and come out as "word", the first one tried, so
 * it names none here.
 */
const kindOfMediaType = (mediaType: string) =>
  generic.has(normalise(mediaType))
    ? null
    : (kinds.find((kind) => normalise(mediaType) !== 'application/zip' && mimeFitsKind(mediaType, kind)) ??
      null);

/**
 * Tells whether a type is compatible with a kind, not whether it proves it: generic types fit each
 * kind, and ZIP fits the Office ones.
 */
export function mimeFitsKind(mediaType: string, kind: PreviewKind): boolean {
  const type = normalise(mediaType);
  if (generic.has(type)) return true;
  if (kind === 'image') return type.startsWith('image/');
  if (kind === 'fiscal') return false;
  return mediaTypes[kind].includes(type) || (type === 'application/zip' && zipped.includes(kind));
}

/** Content that a record's own path names is fetched with the user's token, so only this one form of path is trusted. */
export function isInternalActPreview(record: DocumentRecord = {}, kind: PreviewKind | null = null) {
  if (record.is_generated !== true || kind !== 'pdf') return false;
  const path = typeof record.preview_content_path === 'string' ? record.preview_content_path.trim() : '';
  // A URL parser reads two leading slashes as a host and turns backslashes into slashes, so both
  // are refused in the raw text.
  if (!path.startsWith('/') || path.startsWith('//') || path.includes('\\')) return false;
  // Serves only as a base for parsing relative paths; nothing is requested from it.
  const origin = 'https://documents.velmora.invalid';
  if (!URL.canParse(path, origin)) return false;
  // Parsing resolves ".." first, so the pattern below judges the path that would really be
  // requested.
  const address = new URL(path, origin);
  return (
    address.origin === origin &&
    // Also "?" and "#" with nothing behind them.
    !/[?#]/.test(path) &&
    /^\/company\/interni-akt\/[^/]+\/pdf$/.test(address.pathname)
  );
}
