import type { Language } from './shapes.ts';
import type {
  PdfCertificateEntry,
  PdfSignatureDetails,
  RetimestampBatchResult,
  RetimestampResult,
  SignFileRequest,
  SignFileResult,
  SigningCertificate
} from './signer.ts';

/**
 * Everything that passes between the page and the desktop host. The preload scripts and the host are
 * both built from this list, so a channel that one of them forgets doesn't compile.
 */
export const channels = {
  'read-context-files': request<{ items?: ContextFileItem[]; ids?: ContextFileItem[] }, ContextFiles>(
    'read-context-files-response'
  ),

  /** A large file comes in parts: the first one names the id by which the others follow. */
  'save-file': request<NamedBytes & { continuedBy?: string }, SaveFileResult>('save-file-response'),
  'save-file-part': request<{ id: string; buffer: Uint8Array; isLast: boolean }, SaveFileResult>(
    'save-file-part-response'
  ),
  /** Where the last file was saved; empty before the first one. */
  'saved-place': call<void, string>(),
  /** Puts an edited PDF of the user's own back in its place. */
  'save-viewer-file': request<{ id: string; buffer: Uint8Array }, SaveViewerFileResult>(
    'save-viewer-file-response'
  ),
  'print-file': call<NamedBytes, PrintResult>(),
  'pdf-association-check': call<void, { isDefault: boolean }>(),
  'pdf-association-set': call<void, { success: boolean; error?: string }>(),
  scan: request<ScanRequest, string>('scan'),
  'save-scanned-pdf': request<Uint8Array[], string>('save-scanned-pdf'),
  'open-biznisoft-import': request<void, AccountingExport | 'cancelled' | 'failed' | 'invalid-json'>(
    'biznisoft-import'
  ),
  /** A PDF that lies beside the export; null where it isn't there. */
  'read-biznisoft-document': request<{ fileName: string }, Uint8Array | null>(
    'read-biznisoft-document-response'
  ),

  'get-certificates': request<void, SigningCertificate[] | 'failed'>('get-certificates-response'),
  'unlock-certificate': call<{ file: string; password: string }, boolean>(),
  'save-for-signing': request<{ fileBuffer: Uint8Array }, string>('save-for-signing-response'),
  'duplicate-for-signing': request<{ fileName: string }, string>('duplicate-for-signing-response'),
  'write-temp-image': request<{ buffer: Uint8Array; extension?: string }, WrittenImage>(
    'write-temp-image-response'
  ),
  'sign-file': request<SignFileRequest, SignFileResult>('sign-file-response'),
  'read-signed-file': request<{ path: string }, Uint8Array | null>('read-signed-file-response'),
  'list-pdf-certificates': request<{ path: string }, PdfCertificateEntry[] | 'failed'>(
    'list-pdf-certificates-response'
  ),
  'list-pdf-details': request<{ path: string }, PdfSignatureDetails | 'failed'>('list-pdf-details-response'),
  're-timestamp': request<{ inputPath: string; outputPath?: string | null }, RetimestampResult>(
    're-timestamp-response'
  ),
  're-timestamp-batch': request<{ filePaths: string[] }, RetimestampBatchResult>(
    're-timestamp-batch-response'
  ),

  'docx-to-sfdt': call<OfficeFile, OfficeConversionResult>(),
  'sfdt-to-docx': call<{ sfdt: string }, OfficeConversionResult>(),
  'docx-info': call<OfficeFile, OfficeConversionResult>(),
  'docx-to-pdf': call<OfficeFile, OfficeConversionResult>(),
  'sfdt-to-pdf': call<{ sfdt: string }, OfficeConversionResult>(),
  'xlsx-to-sfjson': call<OfficeFile, OfficeConversionResult>(),
  'sfjson-to-xlsx': call<{ json: string }, OfficeConversionResult>(),
  'xlsx-info': call<OfficeFile, OfficeConversionResult>(),
  'xlsx-to-pdf': call<OfficeFile, OfficeConversionResult>(),
  'pptx-to-pdf': call<OfficeFile, OfficeConversionResult>(),
  'pptx-to-images': call<OfficeFile, OfficeConversionResult>(),
  'pptx-info': call<OfficeFile, OfficeConversionResult>(),

  'device:get-info': call<void, DeviceInfo>(),

  'window:minimise': call<void, void>(),
  'window:maximise': call<void, { isMaximised: boolean }>(),
  'window:close': call<void, void>(),

  'viewer-open-file': event<{ files: [ViewerFile] }>(),
  'context-menu-files': event<{ items: HandedOverItem[] }>(),
  'deep-link': event<{ link: string }>(),
  'page-listens': notice<{ event: HeldEventName; listening: boolean }>(),

  start_app: notice<void>(),
  restart_app: notice<void>(),
  quit_app: notice<void>(),
  update_available: event<UpdateVersion>(),
  update_not_available: event<UpdateVersion>(),
  update_downloaded: event<UpdateVersion>(),
  download_progress: event<DownloadProgress>(),
  error: event<{ message: string }>()
};

/** Events that wait in the host until the page listens, since nobody repeats them. */
export type HeldEventName = 'viewer-open-file' | 'context-menu-files' | 'deep-link';

type Channels = typeof channels;
type NamesOf<Kind> = {
  [Name in keyof Channels]: Channels[Name] extends { kind: Kind } ? Name : never;
}[keyof Channels];

/** Sent with an id, answered on the reply channel with the same id, so that overlapping ones can't swap answers. */
export type RequestName = NamesOf<'request'>;
/** Answered as the result of the call itself; a failure rejects it. */
export type CallName = NamesOf<'call'>;
/** From the page, without an answer. */
export type NoticeName = NamesOf<'notice'>;
/** From the host. */
export type EventName = NamesOf<'event'>;

export type PayloadOf<Name extends keyof Channels> = NonNullable<Channels[Name]['carries']>['payload'];
export type AnswerOf<Name extends RequestName | CallName> = NonNullable<Channels[Name]['carries']>['answer'];

/** How the result of a call travels. */
export type CallOutcome<Answer> = { answer: Answer } | { failure: string };

type Operation<Name extends RequestName | CallName> = (payload: PayloadOf<Name>) => Promise<AnswerOf<Name>>;
type Subscription<Name extends EventName> = (callback: (payload: PayloadOf<Name>) => void) => () => void;

/** The object `velmora` of the main window. */
export type VelmoraBridge = {
  readonly window: {
    minimise: Operation<'window:minimise'>;
    /** Maximises, or restores a maximised window. */
    maximise: Operation<'window:maximise'>;
    close: Operation<'window:close'>;
  };
  readonly platform: { os: string; deviceInfo: Operation<'device:get-info'> };
  readonly fs: {
    readContextFiles: (items: ContextFileItem[]) => Promise<ContextFiles>;
    onViewerOpenFile: Subscription<'viewer-open-file'>;
    saveViewerFile: Operation<'save-viewer-file'>;
    onContextMenuFiles: Subscription<'context-menu-files'>;
  };
  readonly files: {
    saveFile: Operation<'save-file'>;
    saveFilePart: Operation<'save-file-part'>;
    savedPlace: Operation<'saved-place'>;
    printFile: Operation<'print-file'>;
  };
  readonly signing: {
    getCertificates: Operation<'get-certificates'>;
    unlockCertificate: Operation<'unlock-certificate'>;
    saveForSigning: Operation<'save-for-signing'>;
    duplicateForSigning: Operation<'duplicate-for-signing'>;
    writeTempImage: Operation<'write-temp-image'>;
    signFile: Operation<'sign-file'>;
    readSignedFile: Operation<'read-signed-file'>;
    listPdfCertificates: Operation<'list-pdf-certificates'>;
    listPdfDetails: Operation<'list-pdf-details'>;
    reTimestamp: Operation<'re-timestamp'>;
    reTimestampBatch: Operation<'re-timestamp-batch'>;
  };
  readonly office: {
    docxToSfdt: Operation<'docx-to-sfdt'>;
    sfdtToDocx: Operation<'sfdt-to-docx'>;
    docxInfo: Operation<'docx-info'>;
    docxToPdf: Operation<'docx-to-pdf'>;
    sfdtToPdf: Operation<'sfdt-to-pdf'>;
    xlsxToSfjson: Operation<'xlsx-to-sfjson'>;
    sfjsonToXlsx: Operation<'sfjson-to-xlsx'>;
    xlsxInfo: Operation<'xlsx-info'>;
    xlsxToPdf: Operation<'xlsx-to-pdf'>;
    pptxToPdf: Operation<'pptx-to-pdf'>;
    pptxToImages: Operation<'pptx-to-images'>;
    pptxInfo: Operation<'pptx-info'>;
  };
  readonly scanner: { scan: Operation<'scan'>; savePdf: Operation<'save-scanned-pdf'> };
  readonly pdfAssociation: {
    check: Operation<'pdf-association-check'>;
    set: Operation<'pdf-association-set'>;
  };
  readonly accounting: {
    openBiznisoftImport: Operation<'open-biznisoft-import'>;
    readBiznisoftDocument: Operation<'read-biznisoft-document'>;
  };
  readonly links: { onDeepLink: Subscription<'deep-link'> };
};

/** The object `velmoraUpdater` of the update window. */
export type VelmoraUpdaterBridge = {
  readonly startApp: () => void;
  readonly restartApp: () => void;
  readonly quitApp: () => void;
  readonly onUpdateAvailable: Subscription<'update_available'>;
  readonly onUpdateNotAvailable: Subscription<'update_not_available'>;
  readonly onUpdateDownloaded: Subscription<'update_downloaded'>;
  readonly onDownloadProgress: Subscription<'download_progress'>;
  readonly onError: Subscription<'error'>;
};

type NamedBytes = { buffer: Uint8Array; fileName: string };
export type SaveFileResult = 'success' | 'cancelled' | 'failed';
export type PrintResult = { ok: true } | { ok: false; cancelled: true };
type WrittenImage = { Success: true; Path: string } | { Success: false; Message: string };

export type ScanRequest = { deviceName: string; dpi: number; format: string; mode: string };
type AccountingExport = { data: unknown; folderPath: string };

/** What the page gets of a file before it reads it. */
export type HandedOverItem = { id: string; name: string };
type ContextFileItem = string | { id: string };
type ReadFile = { name: string; path: string; buffer: Uint8Array<ArrayBuffer>; size: number };
/** `modified` as files in a browser say it, in milliseconds. */
export type ContextFile = ReadFile & { modified: number };
/** A PDF that the user opened with the application; `id` names it to the host for as long as it may be saved. */
export type ViewerFile = ReadFile & { id: string; canWrite: boolean };
/**
 * `savedAs`: the name under which the file lies in another place from now on, since it can't be written where it lay.
 * "cancelled": that was so, and the user named no other place. "changed": another program has
 * written it since it was opened. "full": the disk has no room for it.
 */
export type SaveViewerFileResult =
  { savedAs: string } | 'success' | 'cancelled' | 'changed' | 'full' | 'failed';
export type ContextFileSkipReason =
  'SYMLINK' | 'UNSUPPORTED' | 'UNREADABLE' | 'EMPTY' | 'TOO_LARGE' | 'TOTAL_LIMIT';
export type ContextFiles = {
  results: ContextFile[];
  skipped: { name: string; path: string; reason: ContextFileSkipReason }[];
};

/** In the user's language figures and days are written that the file itself leaves open. */
type OfficeFile = { buffer: Uint8Array; language?: Language };
export type OfficeConversionResult = {
  Success: boolean;
  Sfdt?: string;
  Json?: string;
  Buffer?: Uint8Array;
  Metadata?: unknown;
  Slides?: Uint8Array[];
  SlideCount?: number;
  Cached?: true;
  Message?: string;
  ErrorCode?: string | null;
};

export type DeviceInfo = {
  platform: string | null;
  platformVersion: string | null;
  arch: string | null;
  cpuModel: string | null;
  cpuCores: number | null;
  ramTotalMB: number | null;
  deviceModel: string | null;
  manufacturer: string | null;
  appVersion: string | null;
  electronVersion: string | null;
  chromeVersion: string | null;
  nodeVersion: string | null;
  screenWidth: number | null;
  screenHeight: number | null;
  screenScale: number | null;
};

type UpdateVersion = { version: string };
type DownloadProgress = { percent: number; transferred: number; total: number };

// The records exist for the type checker alone; what runs is the kind and the reply channel.
type Carried<Payload, Answer> = { carries?: { payload: Payload; answer: Answer } };

function request<Payload, Answer>(
  replyChannel: string
): { kind: 'request'; replyChannel: string } & Carried<Payload, Answer> {
  return { kind: 'request', replyChannel };
}

function call<Payload, Answer>(): { kind: 'call' } & Carried<Payload, Answer> {
  return { kind: 'call' };
}

function notice<Payload>(): { kind: 'notice' } & Carried<Payload, never> {
  return { kind: 'notice' };
}

function event<Payload>(): { kind: 'event' } & Carried<Payload, never> {
  return { kind: 'event' };
}
