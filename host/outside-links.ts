import { pageOrigin } from './addresses.ts';
import { app, shell, type BrowserWindowConstructorOptions } from './electron.ts';
import { mainWindow } from './main-window.ts';

const outsideSchemes = ['https:', 'http:', 'mailto:', 'tel:'];

/** A second window shows the drive beside the main one; it reaches neither the host nor anything but the page. */
const driveWindow: BrowserWindowConstructorOptions = {
  width: 700,
  height: 700,
  minWidth: 520,
  minHeight: 620,
  resizable: true,
  minimizable: false,
  maximizable: false,
  fullscreenable: false,
  autoHideMenuBar: true,
  webPreferences: {
    contextIsolation: true,
    sandbox: true,
    nodeIntegration: false,
    devTools: false,
    webviewTag: false,
    webSecurity: true,
    allowRunningInsecureContent: false,
    safeDialogs: true
  }
};

/** Whatever a page opens stays in the application only when it is the drive; the system gets the rest. */
export function keepLinksInPlace(): void {
  app.on('web-contents-created', (_event, contents) => {
    contents.setWindowOpenHandler(({ url }) => {
      if (isDriveAddress(url)) {
        const overrideBrowserWindowOptions = { ...driveWindow, parent: mainWindow() };
        return { action: 'allow', outlivesOpener: false, overrideBrowserWindowOptions };
      }
      openOutside(url);
      return { action: 'deny' };
    });
    contents.on('will-navigate', (navigation) => {
      if (navigation.url.startsWith(`${pageOrigin}/`)) return;
      navigation.preventDefault();
      openOutside(navigation.url);
    });
  });
}

export function isDriveAddress(address: string): boolean {
  const url = URL.parse(address);
  return (
    url !== null &&
    `${url.protocol}//${url.host}` === pageOrigin &&
    /^\/((rs|eu)\/)?company\/drive(\/|$)/.test(url.pathname)
  );
}

function openOutside(address: string) {
  const scheme = URL.parse(address)?.protocol;
  if (!scheme || !outsideSchemes.includes(scheme)) return;
  shell.openExternal(address).catch((error) => console.warn(`[links] not opened: ${error.message}`));
}
