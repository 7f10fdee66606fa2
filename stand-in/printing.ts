import { copyFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { chromium } from './chromium.ts';
import type { DevTools } from './devtools.ts';

/** The host prints PDFs alone, so one printed to a file is the same document. */
export async function printPdf(address: string, showPage: () => Promise<DevTools>): Promise<void> {
  const file = process.env.VELMORA_PRINT_TO;
  if (file) {
    await copyFile(fileURLToPath(address), file);
    return;
  }
  const page = await showPage();
  const dialog = await openPrintDialog(page);
  await closingOf(dialog);
}

/** Whether the user prints or cancels stays between Chromium's dialog and the user. */
function openPrintDialog(page: DevTools) {
  return new Promise<string>((resolve, reject) => {
    chromium.on('Target.targetInfoChanged', function meet({ targetInfo: { targetId, url } }) {
      if (url !== 'chrome://print/') return;
      chromium.off('Target.targetInfoChanged', meet);
      resolve(targetId);
    });
    page.send('Runtime.evaluate', { expression: 'print()', userGesture: true }).catch(reject);
  });
}

function closingOf(dialog: string) {
  return new Promise<void>((resolve) => {
    chromium.on('Target.targetDestroyed', function meet({ targetId }) {
      if (targetId !== dialog) return;
      chromium.off('Target.targetDestroyed', meet);
      resolve();
    });
  });
}
