import type { SaveFileResult, VelmoraBridge } from '#contract/bridge.ts';
import type { Language } from '#contract/shapes.ts';
import { nameOf, openFilePicker, saveViaDownloadLink, toBlob, type SavedFile } from './browser-files.ts';
import { printInBrowser } from './browser-print.ts';
import { desktopBridge, runtime } from './desktop-bridge.ts';
import { webDeviceInfo } from './device-info.ts';
import { cleanFileName } from './file-name.ts';

export const PlatformCapability = {
  /** Certificate store, signing, and reading signatures. */
  NATIVE_SIGNING: 'NATIVE_SIGNING',
  /** Conversions of Word, spreadsheet and presentation files. */
  OFFICE_CONVERSION: 'OFFICE_CONVERSION'
} as const;
export type PlatformCapability = (typeof PlatformCapability)[keyof typeof PlatformCapability];

type Bytes = Uint8Array | ArrayBuffer;

/** The signer asks for time-stamps with the session's tokens as they are when it starts. Set by the session. */
export const timestampSession = { renew: async (): Promise<unknown> => undefined };

/** The one way from the page to what lies outside it: the desktop host, or what a browser offers instead. */
export const platformProvider = {
  runtime,

  supports: (capability: PlatformCapability): boolean =>
    desktopBridge !== undefined && capability in PlatformCapability,

  deviceInfo: async () => desktopBridge?.platform.deviceInfo() ?? webDeviceInfo(),

  /** For the title bar that the page draws itself. */
  window: {
    minimise: async () => desktop().window.minimise(),
    maximise: async () => desktop().window.maximise(),
    close: async () => desktop().window.close()
  },

  files: {
    async saveFile(file: Blob | SavedFile): Promise<SaveFileResult> {
      if (!desktopBridge) return saveViaDownloadLink(file);
      return saveInParts(desktopBridge.files, toBlob(file), cleanFileName(nameOf(file)));
    },
    /** A browser doesn't tell, and shows its downloads itself. */
    savedPlace: async () => desktopBridge?.files.savedPlace() ?? '',
    openFilePicker
  },

  /** Files and links that the operating system hands to the application; a browser never gets any. */
  handedOver: {
    onViewerFile: desktopBridge?.fs.onViewerOpenFile ?? neverCalled,
    saveViewerFile: forward((bridge) => bridge.fs.saveViewerFile),
    onFiles: desktopBridge?.fs.onContextMenuFiles ?? neverCalled,
    onDeepLink: desktopBridge?.links.onDeepLink ?? neverCalled,
    /** Missing in a browser. */
    readContextFiles: desktopBridge?.fs.readContextFiles
  },

  async printPdf({ buffer, fileName }: { buffer: Bytes; fileName: string }) {
    const bytes = toBytes(buffer);
    if (!desktopBridge) return printInBrowser(new Blob([bytes], { type: 'application/pdf' }));
    return desktopBridge.files.printFile({ buffer: bytes, fileName: cleanFileName(fileName) });
  },

  signing: {
    getCertificates: async () => {
      const certificates = await desktop().signing.getCertificates();
      if (certificates === 'failed') throw new Error('The certificates of this computer could not be read.');
      return certificates;
    },
    unlockCertificate: forward((bridge) => bridge.signing.unlockCertificate),
    saveForSigning: async ({ fileBuffer }: { fileBuffer: Bytes }) =>
      desktop().signing.saveForSigning({ fileBuffer: toBytes(fileBuffer) }),
    writeTempImage: async ({ buffer, extension }: { buffer: Bytes; extension?: string }) =>
      desktop().signing.writeTempImage({ buffer: toBytes(buffer), extension }),
    duplicateForSigning: forward((bridge) => bridge.signing.duplicateForSigning),
    signFile: async (request: Parameters<VelmoraBridge['signing']['signFile']>[0]) => {
      if (request.longTerm) await timestampSession.renew();
      return desktop().signing.signFile(request);
    },
    listPdfCertificates: forward((bridge) => bridge.signing.listPdfCertificates),
    listPdfDetails: forward((bridge) => bridge.signing.listPdfDetails),
    reTimestamp: withNewTokens(forward((bridge) => bridge.signing.reTimestamp)),
    reTimestampBatch: withNewTokens(forward((bridge) => bridge.signing.reTimestampBatch))
  },
  readSignedFile: forward((bridge) => bridge.signing.readSignedFile),

  // The session and company service offers these three under the same names.
  getCertificates: () => platformProvider.signing.getCertificates(),
  listPdfCertficates: (path: string) => platformProvider.signing.listPdfCertificates({ path }),
  saveFileObject: async (file: Blob) =>
    platformProvider.signing.saveForSigning({ fileBuffer: await readBytes(file) }),

  office: {
    docxToSfdt: convertFile((office) => office.docxToSfdt),
    sfdtToDocx: forward((bridge) => bridge.office.sfdtToDocx),
    docxInfo: convertFile((office) => office.docxInfo),
    docxToPdf: convertFile((office) => office.docxToPdf),
    sfdtToPdf: forward((bridge) => bridge.office.sfdtToPdf),
    xlsxToSfjson: convertFile((office) => office.xlsxToSfjson),
    sfjsonToXlsx: forward((bridge) => bridge.office.sfjsonToXlsx),
    xlsxInfo: convertFile((office) => office.xlsxInfo),
    xlsxToPdf: convertFile((office) => office.xlsxToPdf),
    pptxToPdf: convertFile((office) => office.pptxToPdf),
    pptxToImages: convertFile((office) => office.pptxToImages),
    pptxInfo: convertFile((office) => office.pptxInfo)
  },

  scanner: {
    scan: forward((bridge) => bridge.scanner.scan),
    savePdf: forward((bridge) => bridge.scanner.savePdf)
  },
  pdfAssociation: {
    check: forward((bridge) => bridge.pdfAssociation.check),
    set: forward((bridge) => bridge.pdfAssociation.set)
  },
  openBiznisoftImport: forward((bridge) => bridge.accounting.openBiznisoftImport),
  readBiznisoftDocument: forward((bridge) => bridge.accounting.readBiznisoftDocument)
};

function desktop(): VelmoraBridge {
  if (!desktopBridge) throw new Error('This needs the desktop application.');
  return desktopBridge;
}

type Operation<Payload, Answer> = (payload: Payload) => Promise<Answer>;

/** Fails when it is called, not before: a browser loads this module too. */
function forward<Payload, Answer>(
  member: (bridge: VelmoraBridge) => Operation<Payload, Answer>
): Operation<Payload, Answer> {
  return async (payload) => member(desktop())(payload);
}

function withNewTokens<Payload, Answer>(ask: Operation<Payload, Answer>): Operation<Payload, Answer> {
  return async (payload) => {
    await timestampSession.renew();
    return ask(payload);
  };
}

function convertFile<Answer>(
  member: (office: VelmoraBridge['office']) => Operation<{ buffer: Uint8Array; language?: Language }, Answer>
): Operation<{ buffer: Bytes; language?: Language }, Answer> {
  return async ({ buffer, language }) => member(desktop().office)({ buffer: toBytes(buffer), language });
}

function neverCalled() {
  return () => {};
}

function toBytes(buffer: Bytes): Uint8Array<ArrayBuffer> {
  return buffer instanceof ArrayBuffer ? new Uint8Array(buffer) : (buffer as Uint8Array<ArrayBuffer>);
}

/** The host gets no message larger than this: each is copied several times on its way. */
const partBytes = 64 * 1024 ** 2;

async function saveInParts({ saveFile, saveFilePart }: VelmoraBridge['files'], blob: Blob, fileName: string) {
  const first = await readBytes(blob.slice(0, partBytes));
  if (blob.size <= partBytes) return saveFile({ buffer: first, fileName });

  const id = crypto.randomUUID();
  let result = await saveFile({ buffer: first, fileName, continuedBy: id });
  for (let from = partBytes; from < blob.size && result === 'success'; from += partBytes) {
    const buffer = await readBytes(blob.slice(from, from + partBytes));
    result = await saveFilePart({ id, buffer, isLast: from + partBytes >= blob.size });
  }
  return result;
}

async function readBytes(blob: Blob): Promise<Uint8Array<ArrayBuffer>> {
  return new Uint8Array(await blob.arrayBuffer());
}
