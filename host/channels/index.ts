import type { CallName, NoticeName, RequestName } from '#contract/bridge.ts';
import type { Served } from '../serve.ts';
import { getDeviceInfo } from './device-info.ts';
import * as office from './office.ts';
import { openBiznisoftImport, readBiznisoftDocument } from './open-biznisoft-import.ts';
import { pageListens } from './page-listens.ts';
import { checkPdfAssociation, setPdfAssociation } from './pdf-association.ts';
import { printFile } from './print-file.ts';
import { reTimestamp, reTimestampBatch } from './re-timestamp.ts';
import { readContextFilesChannel } from './read-context-files.ts';
import { saveFile, saveFilePart, savedPlace } from './save-file.ts';
import { saveViewerFile } from './save-viewer-file.ts';
import { saveScannedPdf, scan } from './scan.ts';
import { duplicateForSigning, readSignedFile, saveForSigning, writeTempImage } from './signing-files.ts';
import {
  getCertificates,
  listPdfCertificates,
  listPdfDetails,
  signFile,
  unlockCertificate
} from './signing.ts';
import { quitApp, restartApp, startApp } from './updater.ts';
import { closeWindow, maximiseWindow, minimiseWindow } from './window.ts';

/** All that a page can ask of the host. A channel of the contract that is missing here doesn't compile. */
const served: { [Name in RequestName | CallName | NoticeName]: Served<Name> } = {
  'read-context-files': readContextFilesChannel,

  'save-file': saveFile,
  'save-file-part': saveFilePart,
  'saved-place': savedPlace,
  'save-viewer-file': saveViewerFile,
  'print-file': printFile,
  'pdf-association-check': checkPdfAssociation,
  'pdf-association-set': setPdfAssociation,
  scan,
  'save-scanned-pdf': saveScannedPdf,
  'open-biznisoft-import': openBiznisoftImport,
  'read-biznisoft-document': readBiznisoftDocument,

  'get-certificates': getCertificates,
  'unlock-certificate': unlockCertificate,
  'save-for-signing': saveForSigning,
  'duplicate-for-signing': duplicateForSigning,
  'write-temp-image': writeTempImage,
  'sign-file': signFile,
  'read-signed-file': readSignedFile,
  'list-pdf-certificates': listPdfCertificates,
  'list-pdf-details': listPdfDetails,
  're-timestamp': reTimestamp,
  're-timestamp-batch': reTimestampBatch,

  'docx-to-sfdt': office.docxToSfdt,
  'sfdt-to-docx': office.sfdtToDocx,
  'docx-info': office.docxInfo,
  'docx-to-pdf': office.docxToPdf,
  'sfdt-to-pdf': office.sfdtToPdf,
  'xlsx-to-sfjson': office.xlsxToSfjson,
  'sfjson-to-xlsx': office.sfjsonToXlsx,
  'xlsx-info': office.xlsxInfo,
  'xlsx-to-pdf': office.xlsxToPdf,
  'pptx-to-pdf': office.pptxToPdf,
  'pptx-to-images': office.pptxToImages,
  'pptx-info': office.pptxInfo,

  'device:get-info': getDeviceInfo,
  'window:minimise': minimiseWindow,
  'window:maximise': maximiseWindow,
  'window:close': closeWindow,
  'page-listens': pageListens,

  start_app: startApp,
  restart_app: restartApp,
  quit_app: quitApp
};

export function openChannels(): void {
  for (const channel of Object.values(served)) channel.open();
}
