import { pageOrigin } from './addresses.ts';
import { app, shell, type BrowserWindowConstructorOptions } from './electron.ts';
import { mainWindow } from './main-window.ts';

const outsideSchemes = ['https:', 'http:', 'mailto:', 'tel:'];

/** Reaches neither the host nor anything but its page. */
const secondWindow: BrowserWindowConstructorOptions = {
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

/** Shows the drive beside the main window. It prints by a frame, in which Chromium's own view shows the PDF. */
const driveWindow: BrowserWindowConstructorOptions = {
  ...secondWindow,
  width: 700,
  height: 700,
  webPreferences: { ...secondWindow.webPreferences, plugins: true }
};

const signInWindow: BrowserWindowConstructorOptions = { ...secondWindow, width: 520, height: 680 };

/** Whatever a page opens stays in the application when it is the drive or a sign-in; the system gets the rest. */
export function keepLinksInPlace(): void {
  app.on('web-contents-created', (_event, contents) => {
    contents.setWindowOpenHandler(({ url }) => {
      const options = isDriveAddress(url) ? driveWindow : isSignInAddress(url) ? signInWindow : undefined;
      if (options) {
        const overrideBrowserWindowOptions = { ...options, parent: mainWindow() };
        return { action: 'allow', outlivesOpener: false, overrideBrowserWindowOptions };
      }
      openOutside(url);
      return { action: 'deny' };
    });
    contents.on('will-navigate', (navigation) => {
      if (mayLeadTo(contents.getURL(), navigation.url)) return;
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

/**
 * The windows in which providers sign a user in; they answer the page that has opened them. The consent to a connection
 * asks for a code: it belongs to the system's browser, which gives it back by a link.
 */
const signInAddresses = [
  /^https:\/\/accounts\.google\.com\/gsi\//,
  /^https:\/\/appleid\.apple\.com\/auth\/authorize\?/,
  /^https:\/\/login\.microsoftonline\.com\/[^?#]*\/authorize\?([^#]*&)?response_type=id_token(&|$)/
];

export const isSignInAddress = (address: string) => signInAddresses.some((known) => known.test(address));

/** Only sign-in windows show other pages than ours, and a provider may lead on to that of the user's organisation. */
export const mayLeadTo = (from: string, to: string) =>
  to.startsWith(`${pageOrigin}/`) || (from.startsWith('https:') && to.startsWith('https:'));

function openOutside(address: string) {
  const scheme = URL.parse(address)?.protocol;
  if (!scheme || !outsideSchemes.includes(scheme)) return;
  shell.openExternal(address).catch((error) => console.warn(`[links] not opened: ${error.message}`));
}
