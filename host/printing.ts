import { setTimeout as wait } from 'node:timers/promises';
import type { PrintResult } from '#contract/bridge.ts';
import { BrowserWindow } from './electron.ts';
import { mainWindow } from './main-window.ts';

/** Chromium's PDF view prints the file; the system's dialog lets the user choose how. */
export async function printPdfInWindow(path: string): Promise<PrintResult> {
  const window = new BrowserWindow({
    show: false,
    skipTaskbar: true,
    parent: mainWindow(),
    webPreferences: { sandbox: true, devTools: false, plugins: true, backgroundThrottling: false }
  });
  try {
    window.webContents.setWindowOpenHandler(() => ({ action: 'deny' }));
    await window.loadFile(path);
    // The view reads the file after its own page has loaded, and tells nobody when it has. Too early, it prints nothing.
    await wait(500);
    const failure = await print(window);
    if (failure === undefined) return { ok: true };
    if (/cancel/i.test(failure)) return { ok: false, cancelled: true };
    throw new Error(failure || 'The print job failed');
  } finally {
    window.destroy();
  }
}

/** Answers why the job failed, or nothing after a printed one. */
function print(window: BrowserWindow): Promise<string | undefined> {
  return new Promise((resolve) =>
    window.webContents.print(
      { silent: false, printBackground: true, usePrinterDefaultPageSize: true },
      (success, failureReason) => resolve(success ? undefined : failureReason)
    )
  );
}
