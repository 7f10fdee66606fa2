import { toHandedOverItem } from './context-files.ts';
import { isListening, sendHeldToPage, showMainWindow } from './main-window.ts';
import { isReplaceable, openViewerSession } from './viewer-session.ts';

/** What came while the page couldn't take it. Each hand-over stays for itself: two single PDFs are no set. */
const pending: string[][] = [];

/** Hands files of the operating system to the page: a single PDF to its viewer, everything else to its intake. */
export async function dispatchOpenedFiles(paths: string[]): Promise<void> {
  if (!paths.length) return;
  const isSinglePdf = paths.length === 1 && /\.pdf$/i.test(paths[0]!);
  if (!isListening(isSinglePdf ? 'viewer-open-file' : 'context-menu-files')) {
    pending.push(paths);
    return;
  }
  try {
    const pdf = isSinglePdf && (await readForViewer(paths[0]!));
    if (pdf) sendHeldToPage('viewer-open-file', { files: [pdf] });
    else sendHeldToPage('context-menu-files', { items: paths.map(toHandedOverItem) });
    showMainWindow();
  } catch (error) {
    console.warn(`[open-file] dispatch failed: ${(error as Error).message}`);
    pending.push(paths);
  }
}

export async function dispatchPendingFiles(): Promise<void> {
  for (const paths of pending.splice(0)) await dispatchOpenedFiles(paths);
}

/** A PDF that can't be read goes to the intake instead, which tells the user why. */
async function readForViewer(path: string) {
  try {
    return await openViewerSession(path, { canWrite: await isReplaceable(path) });
  } catch (error) {
    console.warn(`[open-file] not shown: ${(error as Error).message}`);
  }
}
