import { pageOrigin } from './addresses.ts';
import { dialog, type BrowserWindow } from './electron.ts';
import { inSystemLanguage } from './language.ts';

const words: { [language: string]: { message: string; detail: string; reload: string } } = {
  sr: {
    message: 'Prozor je prestao da radi',
    detail:
      'Verovatno mu je ponestalo memorije, na primer zbog vrlo velike datoteke. Nesačuvane izmene su izgubljene.',
    reload: 'Učitaj ponovo'
  },
  de: {
    message: 'Das Fenster funktioniert nicht mehr',
    detail:
      'Wahrscheinlich reichte der Speicher nicht, zum Beispiel für eine sehr große Datei. Nicht gespeicherte Änderungen sind verloren.',
    reload: 'Neu laden'
  },
  sl: {
    message: 'Okno je prenehalo delovati',
    detail:
      'Verjetno mu je zmanjkalo pomnilnika, na primer zaradi zelo velike datoteke. Neshranjene spremembe so izgubljene.',
    reload: 'Znova naloži'
  }
};
const english = {
  message: 'The window has stopped working',
  detail: 'It probably ran out of memory, for example over a very large file. Unsaved changes are lost.',
  reload: 'Load again'
};

const soon = 60_000;

/** The page's process can die, and would leave an empty window. The user learns of it before the page comes again. */
export function reviveDeadPage(window: BrowserWindow): void {
  let lastEnd = -Infinity;
  window.webContents.on('render-process-gone', (_event, { reason }) => {
    if (reason === 'clean-exit' || window.isDestroyed()) return;
    console.error(`The page's process has ended: ${reason}`);
    const { message, detail, reload } = inSystemLanguage(words, english);
    dialog.showMessageBoxSync(window, { type: 'error', message, detail, buttons: [reload] });
    // What has ended the page twice in a row may be the very place where the user was.
    const isSafePlace = Date.now() - lastEnd < soon;
    lastEnd = Date.now();
    if (isSafePlace) window.loadURL(`${pageOrigin}/`).catch((error) => console.error(error));
    else window.webContents.reload();
  });
}
