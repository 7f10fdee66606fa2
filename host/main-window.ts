import { join } from 'node:path';
import type { HeldEventName, PayloadOf } from '#contract/bridge.ts';
import { pageOrigin } from './addresses.ts';
import { reviveDeadPage } from './dead-page.ts';
import { app, BrowserWindow, type IpcMainEvent, type IpcMainInvokeEvent } from './electron.ts';
import { builtFolder } from './folders.ts';
import { askBeforeWorkIsLost } from './unsaved-work.ts';

let window: BrowserWindow | undefined;

/** Events that somebody in the page waits for right now. */
const listenedEvents = new Set<HeldEventName>();

export function mainWindow(): BrowserWindow | undefined {
  return window && !window.isDestroyed() ? window : undefined;
}

/** Brings the application before the user, opening its window where there is none. */
export function showMainWindow(): void {
  const open = mainWindow();
  if (!open) {
    openMainWindow();
    return;
  }
  if (open.isMinimized()) open.restore();
  open.show();
  open.focus();
}

/** Answers whether it has closed: the user may stay for work that isn't saved. */
export function closeMainWindow(): Promise<boolean> {
  const open = mainWindow();
  if (!open) return Promise.resolve(true);
  return new Promise((resolve) => {
    open.once('closed', () => resolve(true));
    // Whoever asks the user has listened since the window was opened, so his answer is known here.
    open.webContents.once('will-prevent-unload', ({ defaultPrevented }) => {
      if (!defaultPrevented) resolve(false);
    });
    open.close();
  });
}

function openMainWindow() {
  const opened = new BrowserWindow({
    title: 'Velmora',
    width: 1360,
    height: 860,
    minWidth: 940,
    minHeight: 600,
    show: false,
    // Only macOS draws the title bar itself; elsewhere the page does.
    frame: process.platform === 'darwin',
    webPreferences: {
      preload: join(builtFolder, 'velmora.cjs'),
      contextIsolation: true,
      sandbox: true,
      nodeIntegration: false,
      devTools: !app.isPackaged
    }
  });
  window = opened;
  listenedEvents.clear();

  opened.once('ready-to-show', () => opened.show());
  opened.on('closed', () => {
    if (window === opened) window = undefined;
  });
  opened.webContents.on('did-start-navigation', ({ isMainFrame, isSameDocument }) => {
    if (isMainFrame && !isSameDocument) listenedEvents.clear();
  });
  askBeforeWorkIsLost(opened);
  reviveDeadPage(opened);
  opened.loadURL(`${pageOrigin}/`).catch((error) => console.error('The page could not be loaded:', error));
}

/** Whether a message comes from the main window's own page, not from a frame in it or from another window. */
export function isFromMainWindow({ sender, senderFrame }: IpcMainEvent | IpcMainInvokeEvent): boolean {
  return (
    sender === mainWindow()?.webContents &&
    senderFrame !== null &&
    !senderFrame.parent &&
    senderFrame.url.startsWith(`${pageOrigin}/`)
  );
}

export function noteListening(event: HeldEventName, listening: boolean): void {
  if (listening) listenedEvents.add(event);
  else listenedEvents.delete(event);
}

export function isListening(event: HeldEventName): boolean {
  return mainWindow() !== undefined && listenedEvents.has(event);
}

/** Fails when nobody in the page would hear it. */
export function sendHeldToPage<Name extends HeldEventName>(event: Name, payload: PayloadOf<Name>): void {
  if (!isListening(event)) throw new Error('the page is not listening');
  mainWindow()?.webContents.send(event, payload);
}
