import type { VelmoraBridge } from '#contract/bridge.ts';
import { expose } from './expose.ts';
import { ask, call, subscribeToHeld } from './messages.ts';

const velmora: VelmoraBridge = {
  window: {
    minimise: () => call('window:minimise', undefined),
    maximise: () => call('window:maximise', undefined),
    close: () => call('window:close', undefined)
  },
  platform: {
    os: process.platform,
    deviceInfo: () => call('device:get-info', undefined)
  },
  fs: {
    readContextFiles: (items) => ask('read-context-files', { items }),
    onViewerOpenFile: (callback) => subscribeToHeld('viewer-open-file', callback),
    saveViewerFile: (file) => ask('save-viewer-file', file),
    onContextMenuFiles: (callback) => subscribeToHeld('context-menu-files', callback)
  },
  files: {
    saveFile: (file) => ask('save-file', file),
    saveFilePart: (part) => ask('save-file-part', part),
    savedPlace: () => call('saved-place', undefined),
    printFile: (file) => call('print-file', file)
  },
  signing: {
    // A certificate store may wait for a card or a password that never comes.
    getCertificates: () => ask('get-certificates', undefined, 30_000),
    unlockCertificate: (file) => call('unlock-certificate', file),
    saveForSigning: (file) => ask('save-for-signing', file),
    duplicateForSigning: (file) => ask('duplicate-for-signing', file),
    writeTempImage: (image) => ask('write-temp-image', image),
    signFile: (request) => ask('sign-file', request),
    readSignedFile: (file) => ask('read-signed-file', file),
    listPdfCertificates: (file) => ask('list-pdf-certificates', file),
    listPdfDetails: (file) => ask('list-pdf-details', file),
    reTimestamp: (file) => ask('re-timestamp', file),
    reTimestampBatch: (files) => ask('re-timestamp-batch', files)
  },
  office: {
    docxToSfdt: (file) => call('docx-to-sfdt', file),
    sfdtToDocx: (document) => call('sfdt-to-docx', document),
    docxInfo: (file) => call('docx-info', file),
    docxToPdf: (file) => call('docx-to-pdf', file),
    sfdtToPdf: (document) => call('sfdt-to-pdf', document),
    xlsxToSfjson: (file) => call('xlsx-to-sfjson', file),
    sfjsonToXlsx: (workbook) => call('sfjson-to-xlsx', workbook),
    xlsxInfo: (file) => call('xlsx-info', file),
    xlsxToPdf: (file) => call('xlsx-to-pdf', file),
    pptxToPdf: (file) => call('pptx-to-pdf', file),
    pptxToImages: (file) => call('pptx-to-images', file),
    pptxInfo: (file) => call('pptx-info', file)
  },
  scanner: {
    scan: (request) => ask('scan', request),
    savePdf: (images) => ask('save-scanned-pdf', images)
  },
  pdfAssociation: {
    check: () => call('pdf-association-check', undefined),
    set: () => call('pdf-association-set', undefined)
  },
  accounting: {
    openBiznisoftImport: () => ask('open-biznisoft-import', undefined),
    readBiznisoftDocument: (document) => ask('read-biznisoft-document', document)
  },
  links: { onDeepLink: (callback) => subscribeToHeld('deep-link', callback) }
};

expose('velmora', velmora);
