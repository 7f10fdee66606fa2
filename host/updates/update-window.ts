import { join } from 'node:path';
import type { EventName, PayloadOf } from '#contract/bridge.ts';
import { updateWindowAddress } from '../addresses.ts';
import { BrowserWindow, type IpcMainEvent } from '../electron.ts';
import { builtFolder } from '../folders.ts';

type UpdateEvent = Extract<
  EventName,
  'update_available' | 'update_not_available' | 'update_downloaded' | 'download_progress' | 'error'
>;

let window: BrowserWindow | undefined;
let loaded: Promise<void> | undefined;

export function openUpdateWindow(): void {
  if (window && !window.isDestroyed()) return;
  window = new BrowserWindow({
    title: 'Velmora',
    width: 560,
    height: 240,
    resizable: false,
    autoHideMenuBar: true,
    webPreferences: {
      preload: join(builtFolder, 'velmora-updater.cjs'),
      contextIsolation: true,
      sandbox: true,
      nodeIntegration: false,
      devTools: false
    }
  });
  loaded = window.loadURL(updateWindowAddress);
}

export function closeUpdateWindow(): void {
  if (window && !window.isDestroyed()) window.close();
}

/** The window's page hears everything since it was opened, also what came while it loaded. */
export async function tellUpdateWindow<Name extends UpdateEvent>(
  event: Name,
  payload: PayloadOf<Name>
): Promise<void> {
  await loaded?.catch((error) => console.error('The update window could not be loaded:', error));
  if (window && !window.isDestroyed()) window.webContents.send(event, payload);
}

export function isFromUpdateWindow({ sender }: Pick<IpcMainEvent, 'sender'>): boolean {
  return window !== undefined && !window.isDestroyed() && sender === window.webContents;
}
