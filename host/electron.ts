// The host takes Electron from here alone, so that this list is all that a window of another kind must offer.
export { app, BrowserWindow, dialog, ipcMain, Menu, protocol, screen, session, shell } from 'electron';
export type { BrowserWindowConstructorOptions, IpcMainEvent, IpcMainInvokeEvent } from 'electron';
